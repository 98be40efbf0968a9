// Stores what the user has typed but no agent has received yet. The page reports every change, and the file is written
// a moment later, so that a crash loses no more than the last word.
import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { isEnoent, loggedMessage } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
import { type UnsentPrompt, unsentPromptSchema } from '@/shared/types/unsentPrompt';
import { restoreDraft } from '@/shared/utils/restoreDraft';
import { usableItems } from '@/shared/utils/tolerant';

const log = createLogger('unsentPrompts');

/** Changes within this time are written together. */
const WRITE_DELAY_MS = 100;

/** The user may free up disk space and type nothing more, so a failed write is repeated after this time. */
export const RETRY_DELAY_MS = 5_000;

/** If a write takes longer, the disk probably hangs. */
export const SLOW_WRITE_MS = 10_000;

const isEmpty = ({ text, attachments, choices }: UnsentPrompt): boolean =>
  text === '' && attachments.length === 0 && choices === undefined;

export class UnsentPrompts {
  /** In the order in which the user began them. */
  private readonly prompts: Map<string, UnsentPrompt>;
  /** The composers of deleted sessions. A prompt that was on its way may still return to one of them. */
  private readonly removedComposers = new Set<string>();
  private readonly writes = new KeyedWriteQueue();
  private isWriteWaiting = false;
  /** Ends the delay of the write that is waiting. */
  private writeNow = (): void => {};
  private isStored = true;
  /** Repeats a failed write. */
  private retryTimer: NodeJS.Timeout | undefined;
  /** Call this when a page reads the prompts. */
  markRead = (): void => {};
  /** Resolves once the first page has reported what an earlier version stored there, and has read the prompts. */
  readonly whenRead = new Promise<void>((resolve) => (this.markRead = resolve));

  constructor(
    private readonly file: string,
    /** Called when the file can't be written, and not again until a write has succeeded. */
    private readonly onUnstored: () => void = () => {},
  ) {
    this.prompts = new Map(read(file).map((prompt) => [prompt.id, prompt]));
  }

  list(): UnsentPrompt[] {
    return [...this.prompts.values()];
  }

  /** Returns the prompt that is in the composer. */
  getDraft(composer: string): UnsentPrompt | undefined {
    return this.list().find((prompt) => prompt.composer === composer && !prompt.isSubmitted);
  }

  /** Replaces what was in the same composer. An empty prompt is forgotten. */
  keep(prompt: UnsentPrompt): void {
    const replaced = prompt.isSubmitted ? undefined : this.getDraft(prompt.composer);
    if (replaced && replaced.id !== prompt.id) this.forget(replaced.id);
    if (isEmpty(prompt) || this.removedComposers.has(prompt.composer)) return this.forget(prompt.id);
    this.prompts.set(prompt.id, prompt);
    this.save();
    // Only a keystroke waits for the next one. A paste, a picture or a submitted prompt is more than the last word.
    const isPasted = prompt.text.length > (replaced?.text.length ?? 0) + 1;
    const isAttached = prompt.attachments.length > (replaced?.attachments.length ?? 0);
    if (prompt.isSubmitted || isPasted || isAttached) this.writeNow();
  }

  /**
   * Adds a draft that an earlier version stored in the page. If the user had gone back to that version, it didn't know
   * the text that is already in the composer, so the draft doesn't replace it.
   */
  addStoredDraft(draft: UnsentPrompt): void {
    // A first prompt that was migrated from the session's record has the session's id. The earlier version did know it.
    const isKnown = this.getDraft(draft.composer)?.id === draft.composer;
    if (isKnown) this.keep(draft);
    else this.putBack(draft);
  }

  /** Chooses the id of a new session, and remembers it for the submitted prompt that the session begins with. */
  newSessionId(promptId = ''): string {
    const sessionId = randomUUID();
    const prompt = this.prompts.get(promptId);
    if (prompt) this.keep({ ...prompt, sessionId });
    return sessionId;
  }

  /** Returns the prompt for which the session is being created. */
  firstPromptOf(sessionId: string): UnsentPrompt | undefined {
    return this.list().find((prompt) => prompt.sessionId === sessionId);
  }

  /** Returns a submitted prompt to its composer, before the text that was typed there since. */
  putBack({ isSubmitted: _submitted, sessionId: _created, ...prompt }: UnsentPrompt): void {
    const typed = this.getDraft(prompt.composer) ?? { text: '', attachments: [] };
    const { text, attachments } = restoreDraft(typed, prompt);
    this.keep({ ...prompt, ...typed, id: prompt.id, text, attachments: [...attachments] });
  }

  /** Call this when a session has been deleted. Its prompts are forgotten, even if they return later. */
  removeComposer(composer: string): void {
    this.removedComposers.add(composer);
    const own = this.list().filter((prompt) => prompt.composer === composer);
    this.forget(...own.map(({ id }) => id));
  }

  forget(...ids: string[]): void {
    if (ids.map((id) => this.prompts.delete(id)).includes(true)) this.save();
  }

  /** Writes everything now, also what could not be written before. Awaited on exit. */
  async whenWritten(): Promise<void> {
    if (!this.isStored) this.save();
    this.writeNow();
    await this.writes.idle();
  }

  private save(): void {
    if (this.isWriteWaiting) return;
    this.isWriteWaiting = true;
    const isHurried = new Promise<void>((resolve) => (this.writeNow = resolve));
    void this.writes.enqueue(this.file, async () => {
      await Promise.race([delay(WRITE_DELAY_MS), isHurried]);
      this.isWriteWaiting = false;
      clearTimeout(this.retryTimer);
      const written = atomicWriteJson(this.file, this.list());
      try {
        await withDeadline(SLOW_WRITE_MS, written, 'no answer');
        this.isStored = true;
      } catch (error) {
        if (this.isStored) {
          log.error('unsent prompts could not be stored:', loggedMessage(error));
          this.onUnstored();
        }
        this.isStored = false;
        this.retryTimer = setTimeout(() => this.save(), RETRY_DELAY_MS).unref();
      }
      // A later write must not overtake this one.
      await written.catch(() => {});
    });
  }
}

function read(file: string): UnsentPrompt[] {
  try {
    return usableItems(unsentPromptSchema).parse(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    if (isEnoent(error)) return [];
  }
  log.error('the file of unsent prompts is damaged');
  // Keep it under another name, because the next write would replace it.
  try {
    renameSync(file, `${file}.broken`);
  } catch {
    // It can't be read either way.
  }
  return [];
}
