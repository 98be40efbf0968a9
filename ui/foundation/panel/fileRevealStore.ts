// Lines to show when a file is next rendered. A request waits until enough of the file's text has loaded.
import { create } from 'zustand';
import { withoutKeys } from '../stores/storeUpdates';

/** Line numbers start at 1. A range of a single line has no `end`. */
export interface LineRange {
  start: number;
  end?: number;
}

export interface PendingReveal {
  range: LineRange;
  /** Distinguishes a new request from an earlier one for the same lines. */
  nonce: number;
}

interface FileRevealState {
  /** Keyed by `revealKey`. */
  pending: Readonly<Record<string, PendingReveal>>;
  request(sessionId: string, path: string, range: LineRange): void;
  consume(sessionId: string, path: string): PendingReveal | undefined;
}

/** Includes the session, because two sessions may have a file with the same path. */
export const revealKey = (sessionId: string, path: string): string => `${sessionId}:${path}`;

let revealNonce = 0;

export const useFileRevealStore = create<FileRevealState>()((set, get) => ({
  pending: {},
  request: (sessionId, path, range) =>
    set(({ pending }) => ({
      pending: { ...pending, [revealKey(sessionId, path)]: { range, nonce: ++revealNonce } },
    })),
  consume(sessionId, path) {
    const key = revealKey(sessionId, path);
    const entry = get().pending[key];
    if (entry) set(({ pending }) => ({ pending: withoutKeys(pending, [key]) }));
    return entry;
  },
}));
