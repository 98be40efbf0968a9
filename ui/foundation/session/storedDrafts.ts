// Earlier versions kept unsent text in the page's own storage.
import { z } from 'zod';
import { APP_MODES } from '@/shared/types/session';
import { newSessionDraftId, type UnsentPrompt, unsentPromptSchema } from '@/shared/types/unsentPrompt';
import { ipc } from '../ipc';
import { readStored } from '../storedRecord';

const { attachments: attachmentsSchema, choices: choicesSchema } = unsentPromptSchema.shape;

/** A prompt that had left its composer, but was perhaps not on the disk yet. */
const leftoverSchema = z.array(
  z.object({ id: z.string(), prompt: z.string(), attachments: attachmentsSchema, queuedAt: z.number() }),
);
const LEFTOVERS = /^vexel-(sent|queue|steered):/;
const DRAFTS = /^vexel-draft(-attachments|-choices)?:/;
const FIRST_DRAFTS = /^vexel-new-session-(drafts:|attachments$)/;

const idIn = (key: string): string => key.slice(key.indexOf(':') + 1);

/** Passes the text to the main process. Call the returned function once that has stored it. */
export async function moveStoredDrafts(): Promise<() => void> {
  const keys = Object.keys(localStorage).filter((key) =>
    [LEFTOVERS, DRAFTS, FIRST_DRAFTS].some((old) => old.test(key)),
  );
  if (keys.length === 0) return () => {};
  const leftovers = await readLeftovers(keys.filter((key) => LEFTOVERS.test(key)));
  for (const prompt of [...readFirstDrafts(), ...readDrafts(keys), ...leftovers]) {
    if (prompt.isSubmitted) ipc.keepUnsent(prompt);
    else ipc.addStoredDraft(prompt);
  }
  return () => keys.forEach((key) => localStorage.removeItem(key));
}

/** Empty drafts are moved too: the main process may have a first prompt that the user has deleted from the composer. */
function readDrafts(keys: readonly string[]): UnsentPrompt[] {
  const ids = new Set(keys.filter((key) => DRAFTS.test(key)).map(idIn));
  return [...ids].map((id) => ({
    id: crypto.randomUUID(),
    // The prompt of a session that was being created had this prefix.
    composer: id.replace(/^sent-/, ''),
    ...(id.startsWith('sent-') && { isSubmitted: true }),
    text: localStorage.getItem(`vexel-draft:${id}`) ?? '',
    attachments: readStored(`vexel-draft-attachments:${id}`, attachmentsSchema) ?? [],
    choices: readStored(`vexel-draft-choices:${id}`, choicesSchema),
  }));
}

/** The first versions had one record for each mode, keyed by project. */
function readFirstDrafts(): UnsentPrompt[] {
  const files = readStored('vexel-new-session-attachments', z.record(z.string(), attachmentsSchema)) ?? {};
  return APP_MODES.flatMap((scope) => {
    const texts = readStored(`vexel-new-session-drafts:${scope}`, z.record(z.string(), z.string())) ?? {};
    return Object.entries(texts).map(([projectId, text]) => {
      const attachments = files[`${scope}:${projectId}`] ?? [];
      return { id: crypto.randomUUID(), composer: newSessionDraftId(scope, projectId), text, attachments };
    });
  });
}

async function readLeftovers(keys: readonly string[]): Promise<UnsentPrompt[]> {
  if (keys.length === 0) return [];
  const sessions = (await ipc.listAllSessionsMetas()).flatMap((project) => project.sessions);
  return keys.flatMap((key) => {
    const composer = idIn(key);
    const session = sessions.find(({ id }) => id === composer);
    // A session sends one prompt at a time, so a later one means that this one has arrived.
    const sentAt = key.startsWith('vexel-sent:') ? Date.parse(session?.lastUserPromptAt ?? '') : NaN;
    const prompts = (session && readStored(key, leftoverSchema)) ?? [];
    return prompts
      .filter(({ queuedAt }) => !(sentAt >= queuedAt))
      .map(({ id, prompt: text, attachments }) => ({ id, composer, isSubmitted: true, text, attachments }));
  });
}
