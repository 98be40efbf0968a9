// Lines that a file is to show when it is next drawn. A request waits until the file's text reaches that far.
import { create } from 'zustand';
import { withoutKeys } from '../stores/storeUpdates';

/** The first and, where there are several, the last line, counted from 1. */
export interface LineRange {
  start: number;
  end?: number;
}

export interface PendingReveal {
  range: LineRange;
  /** Tells a new request from an earlier one for the same lines. */
  nonce: number;
}

interface FileRevealState {
  /** By `revealKey`. */
  pending: Readonly<Record<string, PendingReveal>>;
  request(sessionId: string, path: string, range: LineRange): void;
  consume(sessionId: string, path: string): PendingReveal | undefined;
}

/** Two sessions may each have such a file. */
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
