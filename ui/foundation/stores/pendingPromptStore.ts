// The prompt with which a new session was made, until its conversation begins. Whatever begins it takes the prompt: the
// first message, or the agent's own interface in a terminal.
import { create } from 'zustand';
import type { FileAttachment } from '@/shared/types/attachment';
import { changesOf, withEntry, withoutKeys } from './storeUpdates';

export interface PendingPrompt {
  text: string;
  /** Never empty. */
  attachments: readonly FileAttachment[] | null;
}

interface PendingPromptState {
  /** By session id. */
  pendingPrompts: Readonly<Record<string, PendingPrompt>>;
  /** Null takes it away. */
  setPendingSessionPrompt(prompt: PendingPrompt | null, sessionId: string): void;
  getPendingSessionPrompt(sessionId: string): PendingPrompt | null;
  /** Gives it and takes it away. */
  consumePendingSessionPrompt(sessionId: string): PendingPrompt | null;
}

export const usePendingPromptStore = create<PendingPromptState>()((set, get) => ({
  pendingPrompts: {},
  setPendingSessionPrompt: (prompt, sessionId) =>
    set((state) => {
      const { pendingPrompts } = state;
      return changesOf(state, {
        pendingPrompts: prompt
          ? withEntry(pendingPrompts, sessionId, prompt)
          : withoutKeys(pendingPrompts, [sessionId]),
      });
    }),
  getPendingSessionPrompt: (sessionId) => get().pendingPrompts[sessionId] ?? null,
  consumePendingSessionPrompt(sessionId) {
    const prompt = get().getPendingSessionPrompt(sessionId);
    get().setPendingSessionPrompt(null, sessionId);
    return prompt;
  },
}));
