// Converts a stored conversation to the rows and records of a session, and drops the conversations that aren't on
// screen.
import type { MainEventOf } from '@/bridge/events';
import type { GeneratedArtifact } from '@/shared/acp/content';
import type { LoadMessagesContext } from '@/shared/types/session';
import { toolCallFields } from '@/shared/types/toolCall';
import type {
  AssistantTranscriptItem,
  SubagentRecord,
  ToolTranscriptItem,
  TranscriptItem,
  UserTranscriptItem,
} from '@/shared/types/transcript';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import { wasDismissed } from './dismissedErrors';
import { withLiveRows } from './liveRows';
import { RowMap } from './rowMap';
import { isTurnLive } from './sessionRecord';
import { artifactTimelineId, isMessageItem, nextUserId, subagentTimelineId } from './timelineRows';
import { isInBackground, withReason } from './toolCallEvents';
import type {
  LoadedCollections,
  SessionStoreValues,
  SessionViewState,
  ThoughtState,
  TimelineItem,
  TimelineMessage,
  ToolCallState,
  ToolStateStatus,
} from './types';

const createdAt = ({ timestamp }: { timestamp?: number }) => (timestamp === undefined ? {} : { createdAt: timestamp });

/**
 * Tool calls and thoughts are stored with the time at which they ended. Their rows need the time at which they started.
 */
const startedAt = ({ timestamp, durationMs = 0 }: ToolTranscriptItem) =>
  timestamp === undefined ? {} : { createdAt: timestamp - durationMs };

const userMessage = (id: string, item: UserTranscriptItem): TimelineMessage => ({
  id,
  role: 'user',
  text: item.content,
  ...(item.attachments?.length && { attachments: item.attachments }),
  ...createdAt(item),
});

const assistantMessage = (id: string, item: AssistantTranscriptItem): TimelineMessage => ({
  id,
  role: 'assistant',
  text: item.content,
  requestedModelId: item.requestedModelId,
  responseModelId: item.responseModelId,
  ...(item.stopReason && { stopReason: item.stopReason }),
  ...(item.feedback && { ratedSentiment: item.feedback.sentiment }),
  ...createdAt(item),
});

const thought = (item: ToolTranscriptItem): ThoughtState => ({
  messageId: item.id,
  text: item.result,
  done: true,
  durationMs: item.durationMs,
  ...startedAt(item),
});

function restoredToolStatus(success: boolean | undefined, keepBackgroundRunning: boolean): ToolStateStatus {
  if (keepBackgroundRunning) return 'running';
  return success === false ? 'error' : 'done';
}

/** A background command that this page has seen keeps its live id, because the agent reports its end under that id. */
function toolCall(item: ToolTranscriptItem, previous: RowMap<ToolCallState>): ToolCallState {
  const known = previous.get(item.id) ?? previous.get(bareToolCallId(item.id));
  const stillRuns = item.backgroundRunning && known && isInBackground(known);
  return withReason({
    ...toolCallFields(item),
    id: stillRuns ? known.id : item.id,
    content: item.result,
    status: restoredToolStatus(item.success, !!stillRuns),
    ...(stillRuns && { backgrounded: true }),
    ...startedAt(item),
  });
}

export function projectLoadedTranscript(
  items: readonly TranscriptItem[],
  previous: RowMap<ToolCallState>,
  routingDecisionsBelow = 0,
): LoadedCollections {
  const messages = new Map<string, TimelineMessage>();
  const thoughts = new Map<string, ThoughtState>();
  const toolCalls = new Map<string, ToolCallState>();
  const artifacts = new Map<string, GeneratedArtifact>();
  const subagents = new Map<string, SubagentRecord>();
  const timeline: TimelineItem[] = [];
  let routingDecisions = routingDecisionsBelow;

  for (const item of items) {
    switch (item.type) {
      case 'artifact': {
        const id = artifactTimelineId(item.artifact.uri);
        if (artifacts.has(id)) break;
        artifacts.set(id, item.artifact);
        timeline.push({ kind: 'artifact', id });
        break;
      }
      case 'subagent': {
        // A subagent's record is repeated when it changes: keep the first position and the last record.
        const id = subagentTimelineId(item.subagent.id);
        if (!subagents.has(id)) timeline.push({ kind: 'subagent', id });
        subagents.set(id, item.subagent);
        break;
      }
      case 'routing-decision': {
        const decision = { requestedModelId: item.requestedModelId, routedModelId: item.routedModelId };
        timeline.push({ kind: 'routing-decision', id: `routing-${++routingDecisions}`, decision });
        break;
      }
      case 'compaction': {
        const { id, tokensBefore } = item;
        timeline.push({ kind: 'compaction', id, ...(tokensBefore !== undefined && { tokensBefore }) });
        break;
      }
      case 'user': {
        const id = item.messageId ?? nextUserId();
        messages.set(id, userMessage(id, item));
        timeline.push({ kind: 'user-message', id, steerPending: false });
        break;
      }
      case 'assistant': {
        const id = item.messageId ?? nextUserId();
        messages.set(id, assistantMessage(id, item));
        if (item.content.trim() !== '') timeline.push({ kind: 'assistant-message', id });
        break;
      }
      case 'tool': {
        if (item.name === 'think') {
          thoughts.set(item.id, thought(item));
          timeline.push({ kind: 'thought', id: item.id });
          break;
        }
        const call = toolCall(item, previous);
        toolCalls.set(call.id, call);
        timeline.push({ kind: 'tool', id: call.id });
      }
    }
  }
  return withPlacedSubagents({
    messages: RowMap.of(messages),
    thoughts: RowMap.of(thoughts),
    toolCalls: RowMap.of(toolCalls),
    artifacts: RowMap.of(artifacts),
    subagents: RowMap.of(subagents),
    timeline,
  });
}

/**
 * Connects subagents with the tool calls that run them, as in a live conversation: the call contains the subagent's id,
 * and both share the call's row.
 */
function withPlacedSubagents<T extends LoadedCollections>(loaded: T): T {
  const placed = new Set<string>();
  let { toolCalls } = loaded;
  for (const { id, toolCallId = '' } of loaded.subagents.values()) {
    const call = toolCalls.get(toolCallId);
    if (!call) continue;
    toolCalls = toolCalls.with(toolCallId, { ...call, subagentSessionId: id });
    placed.add(subagentTimelineId(id));
  }
  const timeline = loaded.timeline.filter(({ kind, id }) => kind !== 'subagent' || !placed.has(id));
  return { ...loaded, toolCalls, timeline };
}

/**
 * Messages that are already on screen keep their rows when the log of a remote session arrives, so that nothing moves
 * and the user's text selection survives. The session's record and its log use different ids for the same message.
 */
function withShownIds(items: readonly TranscriptItem[], { timeline, messages }: SessionViewState): TranscriptItem[] {
  const loaded = new Set(items.map((item) => ('messageId' in item ? item.messageId : undefined)));
  const shown = timeline.flatMap((row) =>
    isMessageItem(row) && !loaded.has(row.id) ? (messages.get(row.id) ?? []) : [],
  );
  let next = 0;
  return items.map((item) => {
    if (item.type !== 'user' && item.type !== 'assistant') return item;
    if (item.messageId !== undefined && messages.has(item.messageId)) return item;
    const index = shown.findIndex(({ role, text }, at) => at >= next && role === item.type && text === item.content);
    if (index < 0) return item;
    next = index + 1;
    return { ...item, messageId: shown[index]!.id };
  });
}

/** The remaining fields of a loaded session. Fields missing from the context keep their current values. */
export const loadedContext = (session: SessionViewState, context: Partial<LoadMessagesContext>) => ({
  timelineHydrated: true,
  scrollSignal: 0,
  cwd: context.cwd ?? session.cwd,
  usage: context.usage ?? session.usage,
  todos: context.todos ?? session.todos,
  // The page may know more than the log, because an agent that died has not logged its failure.
  error:
    session.error ??
    (session.errorDismissed || wasDismissed(session.sessionId, context.turnError) ? undefined : context.turnError),
});

const backgroundCalls = (toolCalls: RowMap<ToolCallState>): RowMap<ToolCallState> =>
  RowMap.of([...toolCalls.entries()].filter(([, call]) => isInBackground(call)));

/** Marks these calls as running in the background, as if the page had seen the agent hand them off. */
function withBackgroundCalls(toolCalls: RowMap<ToolCallState>, ids: readonly string[] = []): RowMap<ToolCallState> {
  const inBackground = { status: 'running', handoff: true, backgrounded: true } as const;
  return ids.reduce((calls, id) => {
    const known = calls.get(id) ?? { name: 'other', args: {}, content: '' };
    return calls.with(id, { ...known, id, ...inBackground });
  }, toolCalls);
}

const joined = <T>(first: RowMap<T>, last: RowMap<T>): RowMap<T> => RowMap.of([...first.entries(), ...last.entries()]);

export function buildLoadedCollections(
  session: SessionViewState,
  { messages: items, context, source, earlierId, backgroundCallIds }: MainEventOf<'loadMessages'>,
): SessionViewState {
  if (items.length === 0 && session.awaitingResponse) {
    // This is the first prompt of a new session: its bubble is the whole conversation.
    return {
      ...session,
      timelineHydrated: true,
      cwd: context.cwd ?? session.cwd,
      usage: context.usage ?? session.usage,
    };
  }
  const known = withBackgroundCalls(session.toolCalls, backgroundCallIds);
  const loaded = projectLoadedTranscript(source === 'workspace' ? withShownIds(items, session) : items, known);
  // The rows of these calls may arrive with the earlier messages.
  if (earlierId) loaded.toolCalls = joined(backgroundCalls(known), loaded.toolCalls);
  const isLive = isTurnLive(session);
  const built: SessionViewState = {
    ...session,
    ...(isLive ? withLiveRows(loaded, session) : loaded),
    ...loadedContext(session, context),
    earlierId,
    ...(isLive && { error: session.error, todos: session.todos ?? context.todos }),
  };
  return { ...built, ratableMessageId: restoredRatable(built) };
}

/** Adds the beginning of a long conversation above its end. */
export function withEarlierMessages(session: SessionViewState, items: readonly TranscriptItem[]): SessionViewState {
  const { timeline } = session;
  const routingDecisions = timeline.filter(({ kind }) => kind === 'routing-decision').length;
  const earlier = projectLoadedTranscript(items, session.toolCalls, routingDecisions);
  const ids = new Set(earlier.timeline.map(({ id }) => id));
  const whole = withPlacedSubagents({
    messages: joined(earlier.messages, session.messages),
    thoughts: joined(earlier.thoughts, session.thoughts),
    toolCalls: joined(earlier.toolCalls, session.toolCalls),
    // Artifacts keep their first record, subagents their last one.
    artifacts: joined(session.artifacts, earlier.artifacts),
    subagents: joined(earlier.subagents, session.subagents),
    timeline: [...earlier.timeline, ...timeline.filter(({ id }) => !ids.has(id))],
  });
  const moved = (index: number | undefined) =>
    index === undefined ? undefined : index + whole.timeline.length - timeline.length;
  return {
    ...session,
    ...whole,
    turnStartIndex: moved(session.turnStartIndex),
    backgroundWakeStartIndex: moved(session.backgroundWakeStartIndex),
    earlierId: undefined,
  };
}

/**
 * Once a session has settled, its last reply can be rated. In the agent's log, a complete reply has the stop reason
 * "stop".
 */
function restoredRatable(session: SessionViewState): string | undefined {
  const id = session.timeline.findLast(isMessageItem)?.id;
  const message = id === undefined ? undefined : session.messages.get(id);
  const isComplete = message?.role === 'assistant' && message.stopReason === 'stop';
  return isComplete && !isWaiting(session) && !session.error ? id : undefined;
}

/** Whether a turn is running, or something waits for the user or the agent. */
const isWaiting = (session: SessionViewState): boolean =>
  isTurnLive(session) ||
  !!session.authRequired ||
  session.needsInput ||
  session.pendingApprovals.length > 0 ||
  session.pendingElicitations.length > 0;

/**
 * Drops the conversations of all other sessions in which nothing is happening; opening such a session loads it again.
 * Background commands are kept. Returns undefined if there was nothing to drop.
 */
export function pruneInactiveSessionTranscripts(
  sessions: SessionStoreValues['sessions'],
  keep: string,
): SessionStoreValues['sessions'] | undefined {
  const pruned = Object.values(sessions)
    .filter((session) => session.sessionId !== keep && !isWaiting(session))
    .flatMap((session) => {
      const toolCalls = backgroundCalls(session.toolCalls);
      const { messages, thoughts, artifacts, subagents, timeline } = session;
      const rows =
        timeline.length + messages.size + thoughts.size + session.toolCalls.size + artifacts.size + subagents.size;
      return rows > toolCalls.size ? [[session.sessionId, { ...session, ...unloaded, toolCalls }]] : [];
    });
  return pruned.length > 0 ? { ...sessions, ...Object.fromEntries(pruned) } : undefined;
}

export const withoutConversation = (session: SessionViewState): SessionViewState => ({
  ...session,
  ...unloaded,
  toolCalls: RowMap.of(),
});

const unloaded = {
  messages: RowMap.of<never>(),
  thoughts: RowMap.of<never>(),
  artifacts: RowMap.of<never>(),
  subagents: RowMap.of<never>(),
  timeline: [],
  timelineHydrated: false,
  earlierId: undefined,
  scrollSignal: 0,
  streamingMessageId: undefined,
  ratableMessageId: undefined,
};
