// What the user typed and has not sent, also before a reload or a restart: the latest draft that the page itself set for
// each session, and the texts for new ones. When a session is opened, its draft goes to the main process, whose own copy
// is older and never replaces it.
import { z } from 'zod';
import type { MainEventOf } from '@/bridge/events';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import type { SessionScope } from '@/shared/types/session';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { keepStored, readStored } from '../storedRecord';

const STORAGE_PREFIX = 'vexel-draft:';
const NEW_SESSIONS_PREFIX = 'vexel-new-session-drafts:';
const ATTACHMENTS_PREFIX = 'vexel-draft-attachments:';
const FIRST_PROMPTS_KEY = 'vexel-first-prompts';

/** When the drafts were last known to be as they are stored. What was sent before then did not come from them. */
const CHANGED_KEY = 'vexel-drafts-changed';

const newSessionDraftsSchema = z.record(z.string(), z.string());
const firstPromptsSchema = z.array(
  z.object({ text: z.string(), attachments: z.array(fileAttachmentSchema).readonly() }),
);

const drafts = new Map<string, string>();

/** The sessions, and the modes for new ones, whose drafts are this page's own. */
const changedHere = new Set<string>();
const pageBegan = Date.now();
const lastChange = Number(localStorage.getItem(CHANGED_KEY) ?? NaN);

/** Also to be called after a turn: its prompt may have waited in the queue while the next one was typed. */
export const confirmDrafts = (): void => keepStored(CHANGED_KEY, Date.now());
// A reload loses nothing of the storage.
addEventListener('pagehide', confirmDrafts);

function noteChange(owner: string): void {
  changedHere.add(owner);
  confirmDrafts();
}

/**
 * The browser writes the storage to the disk seconds later. When everything ends in between, a draft comes back that was
 * sent or queued meanwhile, or its beginning. `owner` is its session, or the mode for a new one.
 */
export function isSentDraft(
  owner: string,
  draft: string,
  { messages, context: { queuedMessages = [] } }: MainEventOf<'loadMessages'>,
): boolean {
  const beginning = imageReferenceWireText(draft.trim());
  if (beginning === '' || changedHere.has(owner)) return false;
  const isLater = (text: string, time = 0) =>
    time >= lastChange && time < pageBegan && imageReferenceWireText(text).startsWith(beginning);
  return (
    messages.some((item) => item.type === 'user' && isLater(item.content, item.timestamp)) ||
    queuedMessages.some(({ prompt, queuedAt }) => isLater(prompt, queuedAt))
  );
}

export function markDraftAuthoritative(sessionId: string, text: string): void {
  drafts.set(sessionId, text);
  noteChange(sessionId);
  try {
    localStorage.setItem(STORAGE_PREFIX + sessionId, text);
  } catch {
    // There is no room: this draft lasts as long as the page.
    forgetStoredDraft(sessionId);
  }
}

export const authoritativeDraft = (sessionId: string): string | undefined =>
  drafts.get(sessionId) ?? localStorage.getItem(STORAGE_PREFIX + sessionId) ?? undefined;

/** The next page knows nothing of it. */
export const forgetStoredDraft = (sessionId: string): void => localStorage.removeItem(STORAGE_PREFIX + sessionId);

/** Of a session's draft, which may name its pictures. */
export const storedAttachments = (sessionId: string): readonly FileAttachment[] =>
  readStored(ATTACHMENTS_PREFIX + sessionId, z.array(fileAttachmentSchema)) ?? [];

export const storeAttachments = (sessionId: string, attachments: readonly FileAttachment[]): void =>
  keepStored(ATTACHMENTS_PREFIX + sessionId, attachments.length > 0 ? attachments : undefined);

/** By the key that the mode's store has for them. */
export const storedComposeDrafts = (scope: SessionScope): Readonly<Record<string, string>> =>
  readStored(NEW_SESSIONS_PREFIX + scope, newSessionDraftsSchema) ?? {};

export function storeComposeDrafts(scope: SessionScope, drafts: Readonly<Record<string, string>>): void {
  noteChange(scope);
  keepStored(NEW_SESSIONS_PREFIX + scope, drafts);
}

/** The earlier page ended while their sessions were being made. The records of those sessions hold only the texts. */
const leftFirstPrompts = readStored(FIRST_PROMPTS_KEY, firstPromptsSchema) ?? [];

export const storeFirstPrompts = (prompts: z.input<typeof firstPromptsSchema>): void =>
  keepStored(FIRST_PROMPTS_KEY, prompts.length > 0 ? prompts : undefined);

export const attachmentsOfFirstPrompt = (text: string): readonly FileAttachment[] =>
  leftFirstPrompts.find((prompt) => prompt.text === text)?.attachments ?? [];
