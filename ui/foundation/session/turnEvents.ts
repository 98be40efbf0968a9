// How a turn's events change the session's record: its start, the text and thoughts of the reply, and its end. Adding a
// word costs the same however long the reply and the conversation are.
import type { MainEventOf } from '@/bridge/events';
import { BACKGROUND_TASK_COMPLETE_REASON, TURN_CONTINUED_REASON } from '@/shared/constants/app';
import { withoutThoughtHeading } from '@/shared/tools/toolContent';
import { isDraining } from './drainWindows';
import { withoutPrompts } from './prompts';
import { artifactTimelineId, placeRow, turnStart } from './timelineRows';
import { endUnfinished, keepBackgroundWork } from './toolCallEvents';
import type { AssistantTimelineMessage, SessionViewState, TimelineItem } from './types';

const withoutWakeMarker = { backgroundWakeCommands: undefined, backgroundWakeStartIndex: undefined };
const withoutBackgroundWake = { ...withoutWakeMarker, pendingBackgroundSettles: undefined };

export const streamStart = (session: SessionViewState): SessionViewState => ({
  ...session,
  // Keeps the commands that have just finished: if they have started this turn, its marker names them.
  ...withoutWakeMarker,
  streamPhase: 'streaming',
  streamStartedAt: Date.now(),
  streamingMessageId: undefined,
  isDrainDue: undefined,
  turnStartIndex: turnStart(session.timeline),
  turnReplied: false,
  turnActivity: undefined,
  pendingCompaction: undefined,
  error: undefined,
  errorDismissed: undefined,
  authRequired: undefined,
  isQueueDueAfterSignIn: undefined,
  startupProgress: undefined,
  startupFailed: undefined,
  ratableMessageId: undefined,
});

/**
 * The page ignores the start of a turn if the session isn't in its lists yet. This shows such a turn as running, so that
 * the user can stop it. If the page has already seen a turn of this session, it ignores the list of running turns, which
 * may be slightly outdated.
 */
export function followRunningTurn(session: SessionViewState, isRunning: boolean): SessionViewState {
  const { streamPhase, turnReplied, awaitingResponse, timeline, sessionId } = session;
  const isShown = streamPhase !== 'idle';
  if (isShown === isRunning || turnReplied !== undefined || awaitingResponse || isDraining(sessionId)) return session;
  if (!isRunning) return { ...session, streamPhase: 'idle', streamStartedAt: undefined };
  return {
    ...session,
    streamPhase: 'streaming',
    streamStartedAt: Date.now(),
    turnStartIndex: lastTurnStart(timeline),
  };
}

function lastTurnStart(timeline: readonly TimelineItem[]): number {
  const prompt = timeline.findLastIndex(({ kind }) => kind === 'user-message');
  return prompt < 0 ? timeline.length : prompt;
}

export function streamToken(
  session: SessionViewState,
  { messageId, token, attribution }: MainEventOf<'streamToken'>,
): SessionViewState {
  const before = session.messages.get(messageId);
  const message: AssistantTimelineMessage = {
    ...(before?.role === 'assistant' ? before : { id: messageId, role: 'assistant', createdAt: Date.now() }),
    text: (before?.text ?? '') + token,
    ...attribution,
  };
  // A reply gets its row with its first visible character. The row is near the end, so this search is short.
  const needsRow =
    token.trim() !== '' &&
    !session.timeline.findLast((row) => row.kind === 'assistant-message' && row.id === messageId);
  return {
    ...session,
    ...(needsRow && placeRow(session, { kind: 'assistant-message', id: messageId })),
    messages: session.messages.with(messageId, message),
    streamingMessageId: messageId,
    turnReplied: true,
    scrollSignal: session.scrollSignal + 1,
  };
}

export const streamEnd = (session: SessionViewState): SessionViewState => ({
  ...session,
  streamingMessageId: undefined,
});

export function thinkToken(
  session: SessionViewState,
  { messageId, token }: MainEventOf<'thinkToken'>,
): SessionViewState {
  const before = session.thoughts.get(messageId);
  const thought = before ?? { messageId, text: '', done: false, createdAt: Date.now() };
  const text = thought.text + token;
  return {
    ...session,
    ...(!before && placeRow(session, { kind: 'thought', id: messageId })),
    thoughts: session.thoughts.with(messageId, {
      ...thought,
      // Only look for a heading while the thought is short. Otherwise each word would cost more than the one before it.
      text: thought.text.length < 100 ? withoutThoughtHeading(text) : text,
    }),
    scrollSignal: session.scrollSignal + 1,
  };
}

export function thinkDone(
  session: SessionViewState,
  { messageId, durationMs }: MainEventOf<'thinkDone'>,
): SessionViewState {
  const thought = session.thoughts.get(messageId);
  if (!thought) return session;
  return {
    ...session,
    thoughts: session.thoughts.with(messageId, { ...thought, done: true, durationMs }),
    scrollSignal: session.scrollSignal + 1,
  };
}

export function artifact(session: SessionViewState, { artifact: made }: MainEventOf<'artifact'>): SessionViewState {
  const id = artifactTimelineId(made.uri);
  if (session.artifacts.has(id)) return session;
  return {
    ...session,
    artifacts: session.artifacts.with(id, made),
    timeline: [...session.timeline, { kind: 'artifact', id }],
    scrollSignal: session.scrollSignal + 1,
  };
}

export const routedModel = (
  session: SessionViewState,
  { requestedModelId, routedModelId }: MainEventOf<'routedModel'>,
): SessionViewState => ({
  ...session,
  timeline: [
    ...session.timeline,
    { kind: 'routing-decision', id: `routing-${crypto.randomUUID()}`, decision: { requestedModelId, routedModelId } },
  ],
});

export function backgroundRunStarted(
  session: SessionViewState,
  { reason }: MainEventOf<'backgroundRunStarted'>,
): SessionViewState {
  if (reason === TURN_CONTINUED_REASON) return { ...session, turnStartIndex: lastTurnStart(session.timeline) };
  if (reason !== BACKGROUND_TASK_COMPLETE_REASON) return { ...session, ...withoutBackgroundWake };
  return {
    ...session,
    pendingBackgroundSettles: undefined,
    backgroundWakeCommands: session.pendingBackgroundSettles ?? [],
    backgroundWakeStartIndex: session.backgroundWakeStartIndex ?? session.timeline.length,
  };
}

export function agentDone(session: SessionViewState, event: MainEventOf<'agentDone'>): SessionViewState {
  const { compaction } = session.turnActivity ?? {};
  // Unprompted turns end without a stop reason.
  const endedWell = !event.aborted && (event.stopReason ?? 'end_turn') === 'end_turn';
  return {
    ...(event.aborted ? withoutPrompts(session) : session),
    ...withoutBackgroundWake,
    streamPhase: 'idle',
    streamStartedAt: undefined,
    awaitingResponse: false,
    needsInput: false,
    turnReplied: session.turnReplied ?? false,
    // A compaction has its own end event.
    turnActivity: compaction && { compaction: { ...compaction, turnEndedAt: Date.now() } },
    pendingCompaction: undefined,
    toolCalls: keepBackgroundWork(endUnfinished(session.toolCalls, endedWell ? 'done' : 'error')),
    ratableMessageId: ratableAfter(session, event),
  };
}

function ratableAfter(
  session: SessionViewState,
  { aborted, stopReason }: MainEventOf<'agentDone'>,
): string | undefined {
  const { streamPhase, turnReplied, sessionId, timeline } = session;
  if (streamPhase === 'idle') return session.ratableMessageId;
  const isComplete = streamPhase === 'streaming' && turnReplied && !aborted && stopReason === 'end_turn';
  return isComplete && !isDraining(sessionId)
    ? timeline.findLast(({ kind }) => kind === 'assistant-message')?.id
    : undefined;
}

export function agentStatus(session: SessionViewState, { status }: MainEventOf<'agentStatus'>): SessionViewState {
  switch (status.type) {
    case 'agent_running': {
      const begins = session.streamPhase === 'idle' && !session.needsInput;
      return {
        ...session,
        streamPhase: 'streaming',
        needsInput: false,
        turnReplied: false,
        turnStartIndex: begins ? session.timeline.length : session.turnStartIndex,
        ratableMessageId: undefined,
      };
    }
    case 'agent_done':
      return { ...session, streamPhase: 'idle', needsInput: false, awaitingResponse: false };
    case 'agent_needs_input':
      return { ...session, streamPhase: 'idle', needsInput: true };
    case 'session_start':
    case 'session_title':
      return session;
  }
}

export const usageUpdate = (
  session: SessionViewState,
  { used, size }: MainEventOf<'usageUpdate'>,
): SessionViewState => ({
  ...session,
  usage: { used, size },
});

export const todosUpdate = (session: SessionViewState, { todos }: MainEventOf<'todosUpdate'>): SessionViewState => ({
  ...session,
  todos,
});
