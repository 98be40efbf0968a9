// Prompts that have left the composer and may not be on the disk yet: a slow disk or a busy main process takes seconds.
// The page's storage holds them until then, so that a sudden end of everything takes none along.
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

/** One prompt is on its way to its turn. Others wait in the queue, or have left it to join the running turn. */
const PREFIXES = { sent: 'vexel-sent:', queue: 'vexel-queue:', steered: 'vexel-steered:' };

/** By session, what an earlier page has left. */
const left = new Map<string, readonly UnwrittenPrompt[]>();

function readLeft(sessionId: string): readonly UnwrittenPrompt[] {
  const prompts =
    left.get(sessionId) ??
    Object.values(PREFIXES).flatMap((prefix) => readStored(prefix + sessionId, z.array(promptSchema)) ?? []);
  left.set(sessionId, prompts);
  return prompts;
}

/** In place of what was kept there. */
export function keepUnwritten(
  place: keyof typeof PREFIXES,
  sessionId: string,
  prompts: readonly UnwrittenPrompt[],
): void {
  readLeft(sessionId);
  keepStored(PREFIXES[place] + sessionId, prompts.length > 0 ? prompts : undefined);
}

/** What an earlier page has sent or queued and the conversation, as it was stored, does not have. Given once. */
export function takeLostPrompts({
  sessionId,
  messages,
  context,
}: MainEventOf<'loadMessages'>): readonly UnwrittenPrompt[] {
  const prompts = readLeft(sessionId);
  if (prompts.length === 0) return prompts;
  left.set(sessionId, []);
  for (const prefix of Object.values(PREFIXES)) keepStored(prefix + sessionId, undefined);
  const written = new Set(context.queuedMessages?.map(({ id }) => id));
  return prompts.filter(({ id, prompt, queuedAt }) => {
    const isWritten =
      written.has(id) ||
      messages.some(
        (item) =>
          item.type === 'user' && (item.timestamp ?? Infinity) >= queuedAt && sameSteerText(item.content, prompt),
      );
    // It may stand in both places.
    written.add(id);
    return !isWritten;
  });
}
