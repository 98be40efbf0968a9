// Prompts that have left the composer but may not be on disk yet, because a slow disk or a busy main process can take
// seconds. The page keeps them in its own storage until then, so that a crash doesn't lose them.
import { z } from 'zod';
import type { MainEventOf } from '@/bridge/events';
import { fileAttachmentSchema } from '@/shared/types/attachment';
import { sameSteerText } from '@/shared/utils/imageReferences';
import { keepStored, readStored } from '../storedRecord';

const promptSchema = z.object({
  id: z.string(),
  prompt: z.string(),
  attachments: z.array(fileAttachmentSchema),
  queuedAt: z.number(),
});

export type UnwrittenPrompt = z.output<typeof promptSchema>;

/**
 * `sent` is for the one prompt that is being sent, `queue` for waiting prompts, and `steered` for those that left the
 * queue to join the running turn.
 */
const PREFIXES = { sent: 'vexel-sent:', queue: 'vexel-queue:', steered: 'vexel-steered:' };

/** Prompts left over from before a reload, by session. */
const leftover = new Map<string, readonly UnwrittenPrompt[]>();

function readLeftover(sessionId: string): readonly UnwrittenPrompt[] {
  const prompts =
    leftover.get(sessionId) ??
    Object.values(PREFIXES).flatMap((prefix) => readStored(prefix + sessionId, z.array(promptSchema)) ?? []);
  leftover.set(sessionId, prompts);
  return prompts;
}

/** Replaces the prompts that were kept in the same place. */
export function keepUnwritten(
  place: keyof typeof PREFIXES,
  sessionId: string,
  prompts: readonly UnwrittenPrompt[],
): void {
  readLeftover(sessionId);
  keepStored(PREFIXES[place] + sessionId, prompts.length > 0 ? prompts : undefined);
}

/**
 * Returns the prompts that were sent or queued before a reload but are missing from the stored conversation. Each is
 * returned only once.
 */
export function takeLostPrompts({
  sessionId,
  messages,
  context,
}: MainEventOf<'loadMessages'>): readonly UnwrittenPrompt[] {
  const prompts = readLeftover(sessionId);
  if (prompts.length === 0) return prompts;
  leftover.set(sessionId, []);
  for (const prefix of Object.values(PREFIXES)) keepStored(prefix + sessionId, undefined);
  const written = new Set(context.queuedMessages?.map(({ id }) => id));
  return prompts.filter(({ id, prompt, queuedAt }) => {
    const isWritten =
      written.has(id) ||
      messages.some(
        (item) =>
          item.type === 'user' && (item.timestamp ?? Infinity) >= queuedAt && sameSteerText(item.content, prompt),
      );
    // The same prompt may have been kept in two places.
    written.add(id);
    return !isWritten;
  });
}
