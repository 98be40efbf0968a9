// Adds rows to a session's timeline and removes them, and adjusts the indices that refer to it.
import type { SessionViewState, TimelineItem } from './types';

let localIds = 0;

/** An id for a message that arrives without one. The whole page shares one counter. */
export const nextUserId = (): string => `user-${++localIds}`;

export const artifactTimelineId = (uri: string): string => `artifact:${uri}`;
export const subagentTimelineId = (subagentId: string): string => `subagent:${subagentId}`;

export const isMessageItem = ({ kind }: TimelineItem): boolean =>
  kind === 'user-message' || kind === 'assistant-message';

export const isPendingSteer = (row: TimelineItem | undefined): boolean =>
  row?.kind === 'user-message' && row.steerPending;

/** Where a turn that starts now begins: at the prompt that waits for it, or at the first of several waiting steers. */
export function turnStart(timeline: readonly TimelineItem[]): number {
  if (timeline.at(-1)?.kind !== 'user-message') return timeline.length;
  let start = timeline.length - 1;
  while (isPendingSteer(timeline[start]) && isPendingSteer(timeline[start - 1])) start--;
  return start;
}

type Placement = Pick<SessionViewState, 'timeline' | 'turnStartIndex' | 'backgroundWakeStartIndex'>;

/**
 * Inserts a row from the agent above the steers that it has not picked up yet. Only steers of the running turn count.
 * Otherwise the replies of all later turns would appear above a steer that was never acknowledged.
 */
export function placeRow(
  { timeline, turnStartIndex, backgroundWakeStartIndex }: Placement,
  row: TimelineItem,
): Placement {
  let index = turnStartIndex ?? 0;
  while (index < timeline.length && !isPendingSteer(timeline[index])) index++;
  const notBelow = (start: number | undefined) => (start === undefined ? undefined : Math.min(start, index));
  return {
    timeline: timeline.toSpliced(index, 0, row),
    turnStartIndex: notBelow(turnStartIndex),
    backgroundWakeStartIndex: notBelow(backgroundWakeStartIndex),
  };
}

/** Removes messages and their rows from the conversation. */
export function withoutMessages(session: SessionViewState, ids: readonly string[]): SessionViewState {
  const removed = new Set(ids.filter((id) => session.messages.has(id)));
  if (removed.size === 0) return session;
  const isRemoved = (row: TimelineItem) => isMessageItem(row) && removed.has(row.id);
  const movedBack = (start: number | undefined) =>
    start === undefined ? undefined : start - session.timeline.slice(0, start).filter(isRemoved).length;
  return {
    ...session,
    messages: session.messages.without(removed),
    timeline: session.timeline.filter((row) => !isRemoved(row)),
    turnStartIndex: movedBack(session.turnStartIndex),
    backgroundWakeStartIndex: movedBack(session.backgroundWakeStartIndex),
  };
}
