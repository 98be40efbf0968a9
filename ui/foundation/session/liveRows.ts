// Joins a stored conversation with a turn that the page is showing already.
import { sameSteerText } from '@/shared/utils/imageReferences';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import type { RowMap } from './rowMap';
import type { LoadedCollections, SessionViewState, TimelineItem } from './types';

/**
 * A turn runs whose beginning the loaded conversation may hold too: the history comes from the load, the turn from what
 * the page has seen of it.
 */
export function withLiveRows(loaded: LoadedCollections, session: SessionViewState) {
  const liveStart = session.timelineHydrated ? (session.turnStartIndex ?? session.timeline.length) : 0;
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

/** The loaded rows up to where the live turn begins. */
function historyBefore(
  liveRows: readonly TimelineItem[],
  loaded: LoadedCollections,
  session: SessionViewState,
): readonly TimelineItem[] {
  const rows = loaded.timeline;
  const live = new Set(liveRows.map(({ id }) => id));
  const firstLive = rows.findIndex(({ id }) => live.has(id) || live.has(bareToolCallId(id)));
  let end = firstLive < 0 ? rows.length : firstLive;
  // Thoughts have other ids once they are stored.
  while (firstLive >= 0 && rows[end - 1]?.kind === 'thought') end--;
  const prompt = session.messages.get(liveRows[0]?.id ?? '');
  const stored = loaded.messages.get(rows[end - 1]?.id ?? '');
  const isSamePrompt =
    prompt?.role === 'user' && stored?.role === 'user' && (firstLive >= 0 || sameSteerText(prompt.text, stored.text));
  return rows.slice(0, isSamePrompt ? end - 1 : end);
}
