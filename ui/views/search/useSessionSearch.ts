// Asks the main process for the conversations that match, once the typing pauses.
import { useEffect, useState } from 'react';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { ipc } from '@/ui/foundation/ipc';

const MIN_QUERY_CHARS = 2;
const TYPING_PAUSE_MS = 250;

interface SearchState {
  status: 'idle' | 'loading' | 'done' | 'error';
  /** What was asked for last. */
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

/** `isAnswered`: the hits are those of what is typed now. */
export function useSessionSearch(typed: string): SearchState & { isAnswered: boolean } {
  const query = typed.trim();
  // As the main process counts them: an emoji is one.
  const isTooShort = [...query].length < MIN_QUERY_CHARS;
  const [state, setState] = useState(IDLE);
  if (isTooShort && state !== IDLE) setState(IDLE);

  useEffect(() => {
    if (isTooShort) return undefined;
    let isCurrent = true;
    const pause = setTimeout(async () => {
      // What was found before stays until there is something better.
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
