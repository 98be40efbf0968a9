// A session's tool calls: announced, updated, finished, or still running in the background.
import type { MainEventOf } from '@/bridge/events';
import type { ToolCallStatus } from '@/shared/acp/protocol';
import { withoutDiffMentions } from '@/shared/tools/toolContent';
import { mergeToolCall } from '@/shared/types/toolCall';
import type { RowMap } from './rowMap';
import { placeRow, subagentTimelineId } from './timelineRows';
import type { BackgroundSettle, SessionStoreValues, SessionViewState, ToolCallState, ToolStateStatus } from './types';

type ToolCalls = RowMap<ToolCallState>;

/** A tool call's command, or the tool's name if it has none. */
const commandOf = ({ args, name }: ToolCallState): string => (typeof args.command === 'string' ? args.command : name);

const withToolCall = (session: SessionViewState, call: ToolCallState): SessionViewState => ({
  ...session,
  toolCalls: session.toolCalls.with(call.id, call),
  scrollSignal: session.scrollSignal + 1,
});

/**
 * Adds a row for the call. If a log that was read during the turn has already added a row for the subagent that the
 * call runs, the call takes over that row.
 */
function placeCall(session: SessionViewState, id: string, subagentSessionId = ''): SessionViewState {
  const { timeline } = session;
  const recorded = session.subagents.get(subagentTimelineId(subagentSessionId))
    ? timeline.findLastIndex((row) => row.kind === 'subagent' && row.id === subagentTimelineId(subagentSessionId))
    : -1;
  const row = { kind: 'tool', id } as const;
  return { ...session, ...(recorded < 0 ? placeRow(session, row) : { timeline: timeline.with(recorded, row) }) };
}

/**
 * The agent may reuse the id of a call in a later turn, or after it has reported the call's end. The earlier call then
 * keeps its row under a new id.
 */
function withFreeId(session: SessionViewState, id: string): SessionViewState {
  const { toolCalls, timeline, turnStartIndex = 0 } = session;
  const earlier = toolCalls.get(id);
  if (!earlier || isInBackground(earlier)) return session;
  const index = timeline.findLastIndex((row) => row.kind === 'tool' && row.id === id);
  const hasEnded = earlier.durationMs !== undefined;
  if (index < 0 || (index >= turnStartIndex && !hasEnded)) return session;
  const moved = { ...earlier, id: `earlier-${crypto.randomUUID()}` };
  return {
    ...session,
    toolCalls: toolCalls.without([id]).with(moved.id, moved),
    timeline: timeline.with(index, { kind: 'tool', id: moved.id }),
  };
}

export function toolCall(current: SessionViewState, event: MainEventOf<'toolCall'>): SessionViewState {
  const { toolCallId: id, status, content = '' } = event;
  if (event.name === 'think') return current;
  const session = withFreeId(current, id);
  const before = session.toolCalls.get(id);
  const call: ToolCallState = {
    createdAt: Date.now(),
    ...mergeToolCall(before ?? { name: 'other', args: {} }, event),
    id,
    content,
    status: status === 'pending' ? 'pending' : 'running',
  };
  // A call that is announced again keeps its existing row.
  return withToolCall(before ? session : placeCall(session, id, event.subagentSessionId), call);
}

const STATUSES: Partial<Record<string, ToolStateStatus>> = {
  pending: 'pending',
  in_progress: 'running',
  completed: 'done',
  failed: 'error',
} satisfies Record<ToolCallStatus, ToolStateStatus>;

/** Converts the agent's status, or returns undefined if it is unknown. */
export const toolStateStatus = (status: string | null | undefined): ToolStateStatus | undefined =>
  STATUSES[status ?? ''];

/**
 * Applies the updates of restored calls that arrived before their conversation. Call this whenever more of it has
 * loaded.
 */
export const settleRestoredCalls = (session: SessionViewState): SessionViewState =>
  session.pendingRestoredToolCallUpdates.reduce(toolCallUpdate, { ...session, pendingRestoredToolCallUpdates: [] });

export function toolCallUpdate(session: SessionViewState, event: MainEventOf<'toolCallUpdate'>): SessionViewState {
  const call = session.toolCalls.get(event.toolCallId);
  if (!call) {
    if (!event.restored) return session;
    return { ...session, pendingRestoredToolCallUpdates: [...session.pendingRestoredToolCallUpdates, event] };
  }
  const status = toolStateStatus(event.status) ?? call.status;
  const isOver = status === 'done' || status === 'error';
  const settles: BackgroundSettle[] =
    isOver && isInBackground(call) && !event.restored ? [{ command: commandOf(call), status }] : [];
  return {
    ...withToolCall(session, { ...mergeToolCall(call, event), status }),
    ...(settles.length > 0 && { pendingBackgroundSettles: [...(session.pendingBackgroundSettles ?? []), ...settles] }),
  };
}

export function toolCallResult(session: SessionViewState, event: MainEventOf<'toolCallResult'>): SessionViewState {
  const call = session.toolCalls.get(event.toolCallId);
  if (!call) return session;
  return withToolCall(session, { ...mergeToolCall(call, event), status: event.success ? 'done' : 'error' });
}

function changeEach(
  calls: ToolCalls,
  matches: (call: ToolCallState) => boolean,
  change: (call: ToolCallState) => ToolCallState,
): ToolCalls {
  let changed = calls;
  for (const call of calls.values()) if (matches(call)) changed = changed.with(call.id, change(call));
  return changed;
}

/** Calls that the agent handed off count as background work once its turn is over. */
export const keepBackgroundWork = (calls: ToolCalls): ToolCalls =>
  changeEach(
    calls,
    ({ status, handoff, backgrounded }) => status === 'running' && !!handoff && !backgrounded,
    (call) => ({ ...call, backgrounded: true }),
  );

/** A failed call without an output gets a reason if the agent never reported its end. */
export function withReason(call: ToolCallState): ToolCallState {
  const { status, durationMs, handoff, content, diffs = [] } = call;
  const isUnfinished = status === 'error' && durationMs === undefined && !handoff;
  if (!isUnfinished || withoutDiffMentions(content, diffs).trim() !== '') return call;
  return { ...call, content: 'This was interrupted before it had finished.' };
}

/**
 * When a turn ends, its calls end too if the agent hasn't reported their end, except those that run in the background.
 */
export const endUnfinished = (calls: ToolCalls, status: 'done' | 'error'): ToolCalls =>
  changeEach(
    calls,
    (call) => !call.handoff && (call.status === 'pending' || call.status === 'running'),
    (call) => withReason({ ...call, status }),
  );

export const isInBackground = ({ status, handoff, backgrounded }: ToolCallState): boolean =>
  status === 'running' && !!handoff && !!backgrounded;

export interface BackgroundTask {
  toolCallId: string;
  command: string;
  createdAt?: number;
}

/** A session's background commands, oldest first. Each call returns a new list, so don't use this inside a selector. */
export function runningBackgroundTasks(
  state: Pick<SessionStoreValues, 'sessions'>,
  sessionId: string,
): BackgroundTask[] {
  const calls = [...(state.sessions[sessionId]?.toolCalls.values() ?? [])].filter(isInBackground);
  return calls
    .map((call) => ({ toolCallId: call.id, command: commandOf(call), createdAt: call.createdAt }))
    .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0));
}
