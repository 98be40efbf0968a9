// Stores what the user has typed but not sent. The page reports every change, and the file is written a moment later,
// so that neither a crash nor a power failure loses more than the last words.
import { readFileSync, renameSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { type UnsentPrompt, unsentPromptSchema } from '@/shared/types/unsentPrompt';
import { usableItems } from '@/shared/utils/tolerant';

const log = createLogger('unsentPrompts');

/** Changes within this time are written together. */
const WRITE_DELAY_MS = 100;

const isEmpty = ({ text, attachments, choices }: UnsentPrompt): boolean =>
  text === '' && attachments.length === 0 && choices === undefined;

export class UnsentPrompts {
  private readonly prompts: Map<string, UnsentPrompt>;
  private readonly writes = new KeyedWriteQueue();
  private isWriteWaiting = false;
  /** Ends the delay of the write that is waiting. */
  private writeNow = (): void => {};

  constructor(private readonly file: string) {
    this.prompts = new Map(read(file).map((prompt) => [prompt.id, prompt]));
  }

  list(): UnsentPrompt[] {
    return [...this.prompts.values()];
  }

  /** Without a state, returns the prompt that is in the composer. */
  find(composer: string, state?: UnsentPrompt['state']): UnsentPrompt | undefined {
    return this.list().find((prompt) => prompt.composer === composer && prompt.state === state);
  }

  /** Replaces what was in the same composer. An empty prompt is forgotten. */
  keep(prompt: UnsentPrompt): void {
    const replaced = prompt.state ? undefined : this.find(prompt.composer);
    if (replaced && replaced.id !== prompt.id) this.prompts.delete(replaced.id);
    if (isEmpty(prompt)) this.prompts.delete(prompt.id);
    else this.prompts.set(prompt.id, prompt);
    this.save();
    // The user considers a submitted prompt done, so not even its last word may be missing.
    if (prompt.state) this.writeNow();
  }

  /** Call this once the prompt is in its session's record. */
  forget(...ids: string[]): void {
    if (ids.map((id) => this.prompts.delete(id)).includes(true)) this.save();
  }

  private save(): void {
    if (this.isWriteWaiting) return;
    this.isWriteWaiting = true;
    const isHurried = new Promise<void>((resolve) => (this.writeNow = resolve));
    this.writes
      .enqueue(this.file, async () => {
        await Promise.race([delay(WRITE_DELAY_MS), isHurried]);
        this.isWriteWaiting = false;
        await atomicWriteJson(this.file, this.list());
      })
      .catch((error: unknown) => log.warn('unsent prompts could not be stored', error));
  }
}

function read(file: string): UnsentPrompt[] {
  try {
    return usableItems(unsentPromptSchema).parse(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
  }
  // Keep a damaged file under another name, because the next write would replace it.
  try {
    renameSync(file, `${file}.broken`);
  } catch {
    // It can't be read either way.
  }
  return [];
}
