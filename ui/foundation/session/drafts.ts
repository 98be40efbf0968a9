// What the user typed and has not sent, also before a reload or a restart: the latest draft that the page itself set for
// each session. When a session is opened, its draft goes to the main process, whose own copy is older and never replaces
// it. What is typed for a new session is a draft like any other, under an id that no session can have.
import { z } from 'zod';
import type { MainEventOf } from '@/bridge/events';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import { APP_MODES, isSessionId, permissionModeSchema, type SessionScope } from '@/shared/types/session';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { keepStored, readStored } from '../storedRecord';

const STORAGE_PREFIX = 'vexel-draft:';
const ATTACHMENTS_PREFIX = 'vexel-draft-attachments:';
const CHOICES_PREFIX = 'vexel-draft-choices:';

/** When the drafts were last known to be as they are stored. What was sent before then did not come from them. */
const CHANGED_KEY = 'vexel-drafts-changed';

const choicesSchema = z
  .object({
    model: z.string(),
    permissionMode: permissionModeSchema,
    isWorktree: z.boolean(),
    /** The ref that the session starts from. */
    branch: z.string(),
    /** "remote" holds for as long as a remote workspace is bound in the settings. */
    environment: z.enum(['local', 'remote']),
  })
  .partial();

/** What the user picked for a new session in place of the defaults. */
export type LaunchChoices = z.output<typeof choicesSchema>;

/** The id of the draft for a new session. Each mode has one draft per project; all chats share one. */
export const newSessionDraftId = (scope: SessionScope, projectId: string = scope): string =>
  `new:${scope}:${projectId}`;

/** The id under which a first prompt is kept while its session is being created. */
export const firstPromptId = (draftId: string): string => `sent-${draftId}`;

const drafts = new Map<string, string>();

/** The sessions whose drafts are this page's own. */
const changedHere = new Set<string>();
const pageBegan = Date.now();
const lastChange = Number(localStorage.getItem(CHANGED_KEY) ?? NaN);

/** Also to be called after a turn: its prompt may have waited in the queue while the next one was typed. */
export const confirmDrafts = (): void => keepStored(CHANGED_KEY, Date.now());
// A reload loses nothing of the storage.
addEventListener('pagehide', confirmDrafts);

/** Whether something may have been sent of which the stored drafts know nothing yet. */
export const isSinceLastChange = (time: number): boolean => time >= lastChange;

/**
 * The browser writes the storage to the disk seconds later. When everything ends in between, a draft comes back that was
 * sent or queued meanwhile, or its beginning.
 */
export function isSentDraft(
  sessionId: string,
  draft: string,
  { messages, context: { queuedMessages = [] } }: MainEventOf<'loadMessages'>,
): boolean {
  const beginning = imageReferenceWireText(draft.trim());
  if (beginning === '' || changedHere.has(sessionId)) return false;
  const isLater = (text: string, time = 0) =>
    isSinceLastChange(time) && time < pageBegan && imageReferenceWireText(text).startsWith(beginning);
  return (
    messages.some((item) => item.type === 'user' && isLater(item.content, item.timestamp)) ||
    queuedMessages.some(({ prompt, queuedAt }) => isLater(prompt, queuedAt))
  );
}

export function markDraftAuthoritative(sessionId: string, text: string): void {
  drafts.set(sessionId, text);
  changedHere.add(sessionId);
  confirmDrafts();
  // An empty draft is stored only for a session, of which the main process may still have an older draft.
  if (text === '' && !isSessionId(sessionId)) return forgetStoredDraft(sessionId);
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

export const storedChoices = (draftId: string): LaunchChoices | undefined =>
  readStored(CHOICES_PREFIX + draftId, choicesSchema);

export const storeChoices = (draftId: string, choices: LaunchChoices | undefined): void =>
  keepStored(CHOICES_PREFIX + draftId, choices);

// Earlier versions stored the drafts for new sessions together, by mode and project.
for (const scope of APP_MODES) {
  const key = `vexel-new-session-drafts:${scope}`;
  const texts = readStored(key, z.record(z.string(), z.string())) ?? {};
  localStorage.removeItem(key);
  for (const [projectId, text] of Object.entries(texts))
    markDraftAuthoritative(newSessionDraftId(scope, projectId), text);
}
const EARLIER_ATTACHMENTS_KEY = 'vexel-new-session-attachments';
const earlierAttachments = readStored(EARLIER_ATTACHMENTS_KEY, z.record(z.string(), z.array(fileAttachmentSchema)));
localStorage.removeItem(EARLIER_ATTACHMENTS_KEY);
for (const [slot, files] of Object.entries(earlierAttachments ?? {})) storeAttachments(`new:${slot}`, files);
