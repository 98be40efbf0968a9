// Takes the place of the main process for what the user has typed but not sent. It outlives `vi.resetModules`, like the
// real one outlives a reload.
import type { VexelApi } from '@/bridge/operations';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';

const shared = globalThis as { unsentPrompts?: Map<string, UnsentPrompt> };
export const unsentPrompts = (shared.unsentPrompts ??= new Map());

export const unsentOperations = {
  keepUnsent(prompt: UnsentPrompt): void {
    const { id, composer, isSubmitted, text, attachments, choices } = prompt;
    for (const other of unsentPrompts.values())
      if (!isSubmitted && !other.isSubmitted && other.composer === composer) unsentPrompts.delete(other.id);
    if (text !== '' || attachments.length > 0 || choices) unsentPrompts.set(id, prompt);
    else unsentPrompts.delete(id);
  },
  // Only the real main process can have other text for the same composer.
  addStoredDraft: (draft: UnsentPrompt): void => unsentOperations.keepUnsent(draft),
  // No session has a record here, so no submitted prompt has arrived.
  readUnsent: async () => ({ ok: true as const, data: [...unsentPrompts.values()] }),
};

// For tests that need no other operation.
(globalThis as { vexel?: VexelApi }).vexel ??= unsentOperations as unknown as VexelApi;
