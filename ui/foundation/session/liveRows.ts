// Merges a stored conversation with a running turn that is already on screen.
import { sameSteerText } from '@/shared/utils/imageReferences';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import type { RowMap } from './rowMap';
import type { LoadedCollections, SessionViewState, TimelineItem } from './types';

/** Rows that get different ids when they are stored. */
const RENAMED_ROWS: readonly TimelineItem['kind'][] = ['thought', 'routing-decision', 'compaction'];

/**
 * The beginning of the running turn may be in the loaded conversation too. Rows before the turn come from the load; the
 * turn's own rows come from what is already on screen.
 */
export function withLiveRows(loaded: LoadedCollections, session: SessionViewState) {
  const liveStart = session.turnStartIndex ?? session.timeline.length;
  const liveRows = session.timeline.slice(liveStart);
  const history = historyBefore(liveRows, loaded, session);
  const moved = (index: number | undefined) => (index === undefined ? undefined : index - liveStart + history.length);
  const merged = <T>(into: RowMap<T>, from: RowMap<T>, isLive: (id: string) => boolean) =>
    [...from.entries()].reduce((rows, [id, row]) => (isLive(id) ? rows.with(id, row) : rows), into);
  const liveIds = new Set(liveRows.map(({ id }) => id));
  const isLive = (id: string) => liveIds.has(id);
  const prompt = history.findLastIndex(({ kind }) => kind === 'user-message');
  return {
    messages: merged(loaded.messages, session.messages, (id) => isLive(id) || id === session.streamingMessageId),
    thoughts: merged(loaded.thoughts, session.thoughts, isLive),
    toolCalls: merged(loaded.toolCalls, session.toolCalls, isLive),
    artifacts: merged(loaded.artifacts, session.artifacts, isLive),
    subagents: merged(loaded.subagents, session.subagents, isLive),
    timeline: [...history, ...liveRows],
    turnStartIndex: liveRows.length > 0 || prompt < 0 ? moved(session.turnStartIndex) : prompt,
    backgroundWakeStartIndex: moved(session.backgroundWakeStartIndex),
  };
}

/** The loaded rows before the live turn. */
function historyBefore(
  liveRows: readonly TimelineItem[],
  loaded: LoadedCollections,
  session: SessionViewState,
): readonly TimelineItem[] {
  const rows = loaded.timeline;
  const live = new Set(liveRows.map(({ id }) => id));
  // Earlier turns may contain calls with the same ids, so only as many prompts are compared as the live rows contain.
  const prompts = rows.flatMap(({ kind }, index) => (kind === 'user-message' ? [index] : []));
  const livePrompts = liveRows.filter((row) => row.kind === 'user-message' && !row.steerPending).length;
  const start = prompts.at(-Math.max(1, livePrompts)) ?? 0;
  const firstLive = rows.findIndex(({ id }, index) => index >= start && (live.has(id) || live.has(bareToolCallId(id))));
  let end = firstLive < 0 ? rows.length : firstLive;
  const prompt = session.messages.get(liveRows[0]?.id ?? '');
  const promptIndex = rows.findLastIndex(({ kind }, index) => index < end && !RENAMED_ROWS.includes(kind));
  const stored = loaded.messages.get(rows[promptIndex]?.id ?? '');
  const isSamePrompt =
    prompt?.role === 'user' && stored?.role === 'user' && (firstLive >= 0 || sameSteerText(prompt.text, stored.text));
  if (isSamePrompt) return rows.slice(0, promptIndex);
  // Without a prompt, the thoughts right before the first live row belong to the turn too.
  while (firstLive >= 0 && rows[end - 1]?.kind === 'thought') end--;
  return rows.slice(0, end);
}
