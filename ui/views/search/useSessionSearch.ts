// Requests the matching conversations from the main process once the user stops typing.
import { useEffect, useState } from 'react';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { ipc } from '@/ui/foundation/ipc';

const MIN_QUERY_CHARS = 2;
const TYPING_PAUSE_MS = 250;

interface SearchState {
  status: 'idle' | 'loading' | 'done' | 'error';
  /** The latest query that was requested. */
  query: string;
  hits: readonly SessionSearchHit[];
  error?: string;
}

const IDLE: SearchState = { status: 'idle', query: '', hits: [] };

async function search(query: string): Promise<SearchState> {
  try {
    return { status: 'done', query, hits: (await ipc.searchSessions(query)).hits };
  } catch (error) {
    return { status: 'error', query, hits: [], error: (error instanceof Error && error.message) || 'search failed' };
  }
}

/** `isAnswered` means that the hits belong to the current text. */
export function useSessionSearch(typed: string): SearchState & { isAnswered: boolean } {
  const query = typed.trim();
  // Count code points, like the main process, so that an emoji is one character.
  const isTooShort = [...query].length < MIN_QUERY_CHARS;
  const [state, setState] = useState(IDLE);
  if (isTooShort && state !== IDLE) setState(IDLE);

  useEffect(() => {
    if (isTooShort) return undefined;
    let isCurrent = true;
    const pause = setTimeout(async () => {
      // Keep showing the previous hits until the new ones arrive.
      setState(({ hits }) => ({ status: 'loading', query, hits }));
      const found = await search(query);
      if (isCurrent) setState(found);
    }, TYPING_PAUSE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(pause);
    };
  }, [query, isTooShort]);
  return { ...state, isAnswered: state.status === 'done' && state.query === query };
}
