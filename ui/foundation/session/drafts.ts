// What the user has typed but not sent. The main process stores it: the page reports every change, and receives
// everything back when it loads. Text for a session that doesn't exist yet is a draft too, under an id that no session
// can have.
import type { FileAttachment } from '@/shared/types/attachment';
import { type LaunchChoices, newSessionDraftId, type UnsentPrompt } from '@/shared/types/unsentPrompt';
import { isStored } from '@/shared/utils/attachments';
import { followImages } from '@/shared/utils/imageReferences';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { moveStoredDrafts } from './storedDrafts';

export { newSessionDraftId, type LaunchChoices };

export interface Draft {
  draft: string;
  attachments: readonly FileAttachment[];
  choices?: LaunchChoices;
}

const EMPTY: Draft = { draft: '', attachments: [] };

/** The latest draft of each composer. */
const drafts = new Map<string, Draft>();

/** The prompt in each composer, by its id. It gets one with its first keystroke and keeps it until it is sent. */
const promptIds = new Map<string, string>();

/** If the main process is too busy to answer by then, the page is shown without drafts. They are added later. */
const READ_TIMEOUT_MS = 3000;

/** Until then, nothing is reported, because it would replace what the main process has. */
let isRead = false;

async function readDrafts(): Promise<readonly UnsentPrompt[]> {
  const removeStored = await moveStoredDrafts().catch(reportFailure);
  try {
    const prompts = await ipc.readUnsent();
    removeStored?.();
    for (const { id, composer, text: draft, attachments, choices } of prompts) {
      drafts.set(composer, { draft, attachments, choices });
      promptIds.set(composer, id);
    }
    return prompts;
  } catch (error) {
    reportFailure(error);
    return [];
  } finally {
    isRead = true;
  }
}

function reportFailure(error: unknown): void {
  console.error('[drafts] reading failed:', loggableError(error));
}

const reading = readDrafts();
// This must be complete before the stores are created.
await Promise.race([reading, new Promise((resolve) => setTimeout(resolve, READ_TIMEOUT_MS))]);

/** Resolves with the drafts that the stores were created without, if there are any. */
export const lateDrafts = isRead ? Promise.resolve([]) : reading;

/** The composers for new sessions of a mode that contain something. */
export const unsentDraftIds = (beginning: string): readonly string[] =>
  [...drafts.keys()].filter((id) => id.startsWith(beginning));

export const latestDraft = (sessionId: string): Draft => drafts.get(sessionId) ?? EMPTY;

export function keepDraft(sessionId: string, { draft, attachments, choices }: Draft): void {
  if (!isRead) return;
  const { draft: text, ...before } = latestDraft(sessionId);
  if (draft === text && attachments === before.attachments && choices === before.choices) return;
  drafts.set(sessionId, { draft, attachments, choices });
  const id = promptIds.get(sessionId) ?? crypto.randomUUID();
  promptIds.set(sessionId, id);
  // After a reload, nothing would complete a file that is still being stored.
  const stored = attachments.filter(isStored);
  const storedText = followImages(draft, attachments, stored);
  ipc.keepUnsent({ id, composer: sessionId, text: storedText, attachments: stored, choices });
}

/** Call this when a prompt leaves its composer, before the composer is emptied. Returns the prompt's id. */
export function takePromptId(sessionId: string): string {
  const id = promptIds.get(sessionId) ?? crypto.randomUUID();
  promptIds.delete(sessionId);
  return id;
}

/** Call this before a draft moves to an empty composer. */
export const movePromptId = (fromId: string, toId: string): void => void promptIds.set(toId, takePromptId(fromId));

export interface SubmittedPrompt {
  id: string;
  prompt: string;
  attachments: readonly FileAttachment[];
  /** Only those for a new session. */
  choices?: LaunchChoices;
}

/** Keeps a prompt that has left its composer until the session contains it, or until `forgetSubmitted`. */
export const keepSubmitted = (sessionId: string, { id, prompt, attachments, choices }: SubmittedPrompt): void =>
  ipc.keepUnsent({
    id,
    composer: sessionId,
    isSubmitted: true,
    text: prompt,
    attachments: [...attachments],
    choices,
  });

export const forgetSubmitted = (sessionId: string, id: string): void =>
  keepSubmitted(sessionId, { id, prompt: '', attachments: [] });
