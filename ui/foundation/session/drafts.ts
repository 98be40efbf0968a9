// Unsent text of each session, kept across a reload or a restart. When a session is opened, the page sends its draft to
// the main process, whose own copy is older and never replaces the page's. Text for a session that doesn't exist yet is
// a draft too, under an id that no session can have.
import { z } from 'zod';
import type { MainEventOf } from '@/bridge/events';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import { APP_MODES, isSessionId, permissionModeSchema, type SessionScope } from '@/shared/types/session';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { keepStored, readStored } from '../storedRecord';

const STORAGE_PREFIX = 'vexel-draft:';
const ATTACHMENTS_PREFIX = 'vexel-draft-attachments:';
const CHOICES_PREFIX = 'vexel-draft-choices:';

/** When the stored drafts were last known to be up to date. They don't contain prompts that were sent before that. */
const CHANGED_KEY = 'vexel-drafts-changed';

const choicesSchema = z
  .object({
    model: z.string(),
    permissionMode: permissionModeSchema,
    isWorktree: z.boolean(),
    /** The git ref that the session starts from. */
    branch: z.string(),
    /** "remote" applies only while a remote workspace is selected in the settings. */
    environment: z.enum(['local', 'remote']),
  })
  .partial();

/** The user's choices for a new session that replace the defaults. */
export type LaunchChoices = z.output<typeof choicesSchema>;

/** The id of the draft for a new session. Each mode has one draft per project; all chats share one. */
export const newSessionDraftId = (scope: SessionScope, projectId: string = scope): string =>
  `new:${scope}:${projectId}`;

/** The id under which a first prompt is kept while its session is being created. */
export const firstPromptId = (draftId: string): string => `sent-${draftId}`;

const drafts = new Map<string, string>();

/** The sessions whose drafts this page has set since it loaded. */
const changedByThisPage = new Set<string>();
const pageLoadedAt = Date.now();
const lastChange = Number(localStorage.getItem(CHANGED_KEY) ?? NaN);

/**
 * Marks the stored drafts as up to date. Also call this after a turn: its prompt may have waited in the queue while the
 * user typed the next one.
 */
export const confirmDrafts = (): void => keepStored(CHANGED_KEY, Date.now());
// Everything written to the storage survives a reload.
addEventListener('pagehide', confirmDrafts);

/** Whether the stored drafts may still contain a prompt that was sent at `time`. */
export const isSinceLastChange = (time: number): boolean => time >= lastChange;

/**
 * The browser writes the storage to disk with a delay of a few seconds. If the application ends in between, a draft may
 * return although it, or a longer prompt that begins with it, has already been sent or queued.
 */
export function isSentDraft(
  sessionId: string,
  draft: string,
  { messages, context: { queuedMessages = [] } }: MainEventOf<'loadMessages'>,
): boolean {
  const beginning = imageReferenceWireText(draft.trim());
  if (beginning === '' || changedByThisPage.has(sessionId)) return false;
  const isLater = (text: string, time = 0) =>
    isSinceLastChange(time) && time < pageLoadedAt && imageReferenceWireText(text).startsWith(beginning);
  return (
    messages.some((item) => item.type === 'user' && isLater(item.content, item.timestamp)) ||
    queuedMessages.some(({ prompt, queuedAt }) => isLater(prompt, queuedAt))
  );
}

export function markDraftAuthoritative(sessionId: string, text: string): void {
  drafts.set(sessionId, text);
  changedByThisPage.add(sessionId);
  confirmDrafts();
  // An empty draft is stored only for an existing session, because the main process may still have an older draft of
  // it.
  if (text === '' && !isSessionId(sessionId)) return forgetStoredDraft(sessionId);
  try {
    localStorage.setItem(STORAGE_PREFIX + sessionId, text);
  } catch {
    // The storage is full, so this draft is kept only until the page is reloaded.
    forgetStoredDraft(sessionId);
  }
}

export const authoritativeDraft = (sessionId: string): string | undefined =>
  drafts.get(sessionId) ?? localStorage.getItem(STORAGE_PREFIX + sessionId) ?? undefined;

/** Removes the stored copy. The page keeps its own copy in memory until it is reloaded. */
export const forgetStoredDraft = (sessionId: string): void => localStorage.removeItem(STORAGE_PREFIX + sessionId);

/** Attachments belong to the draft, because its text may refer to images among them. */
export const storedAttachments = (sessionId: string): readonly FileAttachment[] =>
  readStored(ATTACHMENTS_PREFIX + sessionId, z.array(fileAttachmentSchema)) ?? [];

export const storeAttachments = (sessionId: string, attachments: readonly FileAttachment[]): void =>
  keepStored(ATTACHMENTS_PREFIX + sessionId, attachments.length > 0 ? attachments : undefined);

export const storedChoices = (draftId: string): LaunchChoices | undefined =>
  readStored(CHOICES_PREFIX + draftId, choicesSchema);

export const storeChoices = (draftId: string, choices: LaunchChoices | undefined): void =>
  keepStored(CHOICES_PREFIX + draftId, choices);

// Earlier versions stored the drafts for new sessions in one record per mode, keyed by project.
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
