// Groups the rows of a conversation: into a block for each prompt and, within a block, into runs of work that collapse
// together.
import { isSameList } from '@/ui/foundation/isSameList';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { SessionViewState, TimelineItem, ToolCallState } from '@/ui/foundation/session/types';

type Timeline = readonly TimelineItem[];

/** Tool calls by id, with the only field that grouping needs. */
export interface ToolCallLookup {
  get(id: string): Pick<ToolCallState, 'subagentSessionId'> | undefined;
}

export interface TimelineBlock {
  /** The prompt that begins the block; null only for rows before the first prompt. */
  userItem: TimelineItem | null;
  /** Every row of the block, including the prompt. */
  items: Timeline;
  /** Index of the block's first row in the timeline. */
  start: number;
}

export type TimelineSegment = { type: 'item'; item: TimelineItem } | { type: 'run'; items: Timeline };

/** The key includes the kind because rows of different kinds may share an id. */
export const itemKey = ({ kind, id }: TimelineItem): string => `${kind}-${id}`;

export const isWorkItem = ({ kind }: TimelineItem): boolean => kind === 'thought' || kind === 'tool';

export const hasNativeSubagent = (toolCalls: ToolCallLookup, { kind, id }: TimelineItem): boolean =>
  kind === 'tool' && Boolean(toolCalls.get(id)?.subagentSessionId);

export function groupIntoBlocks(timeline: Timeline): TimelineBlock[] {
  const blocks: (TimelineBlock & { items: TimelineItem[] })[] = [];
  for (const [start, item] of timeline.entries()) {
    const userItem = item.kind === 'user-message' ? item : null;
    const open = blocks.at(-1);
    if (open && !userItem) open.items.push(item);
    else blocks.push({ userItem, items: [item], start });
  }
  return blocks;
}

/** Groups a timeline each time it changes. Unchanged blocks keep their object, so they aren't rendered again. */
export class GrowingBlocks {
  #blocks: readonly TimelineBlock[] = [];

  of(timeline: Timeline): readonly TimelineBlock[] {
    this.#blocks = groupIntoBlocks(timeline).map((block, index) => {
      const old = this.#blocks[index];
      const isSame = old?.start === block.start && isSameList(old.items, block.items);
      return isSame ? old : block;
    });
    return this.#blocks;
  }
}

/** Joins consecutive work rows into runs. A single row stays alone, as does a tool call that starts a subagent. */
export function groupIntoRuns(
  items: Timeline,
  isInvocation: (item: TimelineItem) => boolean = () => false,
): TimelineSegment[] {
  const runs: TimelineItem[][] = [];
  let isOpen = false;
  for (const item of items) {
    const joins = isWorkItem(item) && !isInvocation(item);
    if (joins && isOpen) runs.at(-1)!.push(item);
    else runs.push([item]);
    isOpen = joins;
  }
  return runs.map((run) => (run.length === 1 ? { type: 'item', item: run[0]! } : { type: 'run', items: run }));
}

/** What is rendered for a block, from top to bottom. */
export type BlockPart =
  | { type: 'row'; item: TimelineItem }
  /** `end` is the index in the block of the row after the run. */
  | { type: 'run'; items: Timeline; end: number }
  | { type: 'artifacts'; items: Timeline }
  /** The agent resumed here by itself. */
  | { type: 'wake' };

/**
 * `wakeAt` is the index in the block of the row before which the agent resumed. A run that spans it is split in two.
 */
export function partsOfBlock({ items }: TimelineBlock, toolCalls: ToolCallLookup, wakeAt?: number): BlockPart[] {
  const isInvocation = (item: TimelineItem) => hasNativeSubagent(toolCalls, item);
  const parts: BlockPart[] = [];
  let end = 0;

  const add = (rows: Timeline) => {
    for (const segment of groupIntoRuns(rows, isInvocation)) {
      const run = segment.type === 'run' ? segment.items : [segment.item];
      const [first] = run as [TimelineItem];
      const before = parts.at(-1);
      end += run.length;
      if (isWorkItem(first) && !isInvocation(first)) parts.push({ type: 'run', items: run, end });
      else if (first.kind !== 'artifact') parts.push({ type: 'row', item: first });
      else if (before?.type === 'artifacts') before.items = [...before.items, first];
      else parts.push({ type: 'artifacts', items: run });
    }
  };

  add(items.slice(0, wakeAt));
  if (wakeAt !== undefined) {
    parts.push({ type: 'wake' });
    add(items.slice(wakeAt));
  }
  return parts;
}

/** Whether a run has ended, judging by the row after it. Only then may it collapse. */
export function isWorkRunSealed(next: TimelineItem | undefined, turnLive: boolean, toolCalls: ToolCallLookup): boolean {
  if (!turnLive) return true;
  if (!next) return false;
  switch (next.kind) {
    case 'routing-decision':
    case 'compaction':
    case 'assistant-message':
      return true;
    case 'user-message':
      return !next.steerPending;
    case 'tool':
      return hasNativeSubagent(toolCalls, next);
    case 'thought':
    case 'artifact':
    case 'subagent':
      return false;
  }
}

/** The index of the prompt that the running reply answers, or -1. */
export function currentTurnStartIndex({ timeline, streamingMessageId }: SessionViewState): number {
  const reply = streamingMessageId
    ? timeline.findLastIndex(({ kind, id }) => kind === 'assistant-message' && id === streamingMessageId)
    : -1;
  return (reply < 0 ? timeline : timeline.slice(0, reply)).findLastIndex(({ kind }) => kind === 'user-message');
}

/** Whether a later tool call of the running turn is still working. The run before it then still counts as active. */
export function resolveActiveFollowup(session: SessionViewState, lastRunItem: TimelineItem): boolean {
  const { timeline, toolCalls, turnStartIndex, backgroundWakeStartIndex = -1 } = session;
  if (!isTurnLive(session)) return false;
  const end = timeline.findLastIndex(({ kind, id }) => kind === lastRunItem.kind && id === lastRunItem.id);
  if (end < 0 || end < (turnStartIndex ?? currentTurnStartIndex(session)) || end < backgroundWakeStartIndex)
    return false;
  for (let index = end + 1; index < timeline.length; index++) {
    const { kind, id } = timeline[index]!;
    if (kind === 'assistant-message') return false;
    const call = kind === 'tool' ? toolCalls.get(id) : undefined;
    if (call && !call.backgrounded && call.status !== 'done' && call.status !== 'error') return true;
  }
  return false;
}
