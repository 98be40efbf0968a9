// A session's tool calls: announced, updated, finished, or left running in the background.
import type { MainEventOf } from '@/bridge/events';
import type { ToolCallStatus } from '@/shared/acp/protocol';
import { mergeToolCall } from '@/shared/types/toolCall';
import type { RowMap } from './rowMap';
import { placeRow, subagentTimelineId } from './timelineRows';
import type { BackgroundSettle, SessionStoreValues, SessionViewState, ToolCallState, ToolStateStatus } from './types';

type ToolCalls = RowMap<ToolCallState>;

/** What a tool call is about: its command, else the tool's name. */
const commandOf = ({ args, name }: ToolCallState): string => (typeof args.command === 'string' ? args.command : name);

const withToolCall = (session: SessionViewState, call: ToolCallState): SessionViewState => ({
  ...session,
  toolCalls: session.toolCalls.with(call.id, call),
  scrollSignal: session.scrollSignal + 1,
});

/** The row of the subagent that the call runs becomes the call's, where a log that was read in mid-turn has placed it. */
function placeCall(session: SessionViewState, id: string, subagentSessionId = ''): SessionViewState {
  const { timeline } = session;
  const recorded = session.subagents.get(subagentTimelineId(subagentSessionId))
    ? timeline.findLastIndex((row) => row.kind === 'subagent' && row.id === subagentTimelineId(subagentSessionId))
    : -1;
  const row = { kind: 'tool', id } as const;
  return { ...session, ...(recorded < 0 ? placeRow(session, row) : { timeline: timeline.with(recorded, row) }) };
}

/**
 * The harness may use the id of a call again, in a later turn or once it has told the call's end. The call that had it
 * keeps its row, under another id.
 */
function withFreeId(session: SessionViewState, id: string): SessionViewState {
  const { toolCalls, timeline, turnStartIndex = 0 } = session;
  const earlier = toolCalls.get(id);
  if (!earlier || isInBackground(earlier)) return session;
  const index = timeline.findLastIndex((row) => row.kind === 'tool' && row.id === id);
  const hasToldEnd = earlier.durationMs !== undefined;
  if (index < 0 || (index >= turnStartIndex && !hasToldEnd)) return session;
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
  // A call that is announced again keeps its one row.
  return withToolCall(before ? session : placeCall(session, id, event.subagentSessionId), call);
}

const STATUSES: Partial<Record<string, ToolStateStatus>> = {
  pending: 'pending',
  in_progress: 'running',
  completed: 'done',
  failed: 'error',
} satisfies Record<ToolCallStatus, ToolStateStatus>;

/** From the harness's word; nothing for one that isn't known. */
export const toolStateStatus = (status: string | null | undefined): ToolStateStatus | undefined =>
  STATUSES[status ?? ''];

/** Once more conversation is there, for updates of restored calls that came before it. */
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
  isMeant: (call: ToolCallState) => boolean,
  change: Partial<ToolCallState>,
): ToolCalls {
  let changed = calls;
  for (const call of calls.values()) if (isMeant(call)) changed = changed.with(call.id, { ...call, ...change });
  return changed;
}

/** What the agent handed off is background work once its turn is over. */
export const keepBackgroundWork = (calls: ToolCalls): ToolCalls =>
  changeEach(calls, ({ status, handoff, backgrounded }) => status === 'running' && !!handoff && !backgrounded, {
    backgrounded: true,
  });

/** A turn takes the calls with it whose end the agent has not told, but not what runs in the background. */
export const endUnfinished = (calls: ToolCalls, status: 'done' | 'error'): ToolCalls =>
  changeEach(calls, (call) => !call.handoff && (call.status === 'pending' || call.status === 'running'), { status });

export const isInBackground = ({ status, handoff, backgrounded }: ToolCallState): boolean =>
  status === 'running' && !!handoff && !!backgrounded;

export interface BackgroundTask {
  toolCallId: string;
  command: string;
  createdAt?: number;
}

/** A session's background commands, oldest first. A new list with each call: keep it outside of selectors. */
export function runningBackgroundTasks(
  state: Pick<SessionStoreValues, 'sessions'>,
  sessionId: string,
): BackgroundTask[] {
  const calls = [...(state.sessions[sessionId]?.toolCalls.values() ?? [])].filter(isInBackground);
  return calls
    .map((call) => ({ toolCallId: call.id, command: commandOf(call), createdAt: call.createdAt }))
    .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0));
}
