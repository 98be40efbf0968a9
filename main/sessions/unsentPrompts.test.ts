import fs from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, expect, it, vi } from 'vitest';
import { whenAllWritten } from '@/main/core/keyedWriteQueue';
import { useTempDir } from '@/test/support/tempDir';
import { RETRY_DELAY_MS, SLOW_WRITE_MS, UnsentPrompts } from './unsentPrompts';

vi.mock('node:timers/promises', { spy: true });

const dir = useTempDir();
const file = () => path.join(dir(), 'unsent.json');
const prompt = (text: string) => ({ id: 'p', composer: 'new:chat:chat', text, attachments: [] });

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('tells the user once while the disk is full, and stores the text on exit if there is room again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const onUnstored = vi.fn();
  const prompts = new UnsentPrompts(file(), onUnstored);
  const full = vi.spyOn(fs.promises, 'writeFile').mockRejectedValue(new Error('no space left on device'));
  for (const text of ['M', 'Mi']) {
    prompts.keep(prompt(text));
    await whenAllWritten();
  }
  expect(onUnstored).toHaveBeenCalledOnce();
  full.mockRestore();
  await prompts.whenWritten();
  expect(new UnsentPrompts(file()).list()).toEqual([prompt('Mi')]);
});

it('stores the text soon after there is room again, even if the user types nothing more', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const prompts = new UnsentPrompts(file());
  const full = vi.spyOn(fs.promises, 'writeFile').mockRejectedValue(new Error('no space left on device'));
  for (const text of ['M', 'Mi']) {
    prompts.keep({ ...prompt(text), isSubmitted: true });
    await whenAllWritten();
  }
  full.mockRestore();
  expect(vi.getTimerCount()).toBe(1);
  vi.advanceTimersByTime(RETRY_DELAY_MS);
  await whenAllWritten();
  expect(new UnsentPrompts(file()).list()).toMatchObject([{ text: 'Mi' }]);
});

it('tells the user if the disk hangs', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const onUnstored = vi.fn();
  let goOn = () => {};
  const { rename } = fs.promises;
  const hanging = vi
    .spyOn(fs.promises, 'rename')
    .mockImplementationOnce((from, to) =>
      new Promise<void>((resolve) => (goOn = resolve)).then(() => rename(from, to)),
    );
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  new UnsentPrompts(file(), onUnstored).keep({ ...prompt('Mind'), isSubmitted: true });
  await vi.waitFor(() => expect(hanging).toHaveBeenCalled());
  vi.advanceTimersByTime(SLOW_WRITE_MS);
  await vi.waitFor(() => expect(onUnstored).toHaveBeenCalledOnce());
  goOn();
  await whenAllWritten();
  expect(new UnsentPrompts(file()).list()).toHaveLength(1);
});

it.each([
  ['Look', 'Look\nMind the gap'],
  ['', 'Mind the gap'],
])('keeps its text and choices if the user has since left "%s" in an earlier version', (stored, text) => {
  const prompts = new UnsentPrompts(file());
  const choices = { branch: 'fix' };
  prompts.keep({ ...prompt('Mind the gap'), choices });
  // The page repeats this if it is closed before it has deleted its copy.
  for (const id of ['first', 'second']) prompts.addStoredDraft({ ...prompt(stored), id, choices: {} });
  expect(prompts.list()).toEqual([{ ...prompt(text), id: 'second', choices }]);
});

it.each(['', 'Look again'])('replaces a migrated first prompt with what the user has made of it: "%s"', (text) => {
  const prompts = new UnsentPrompts(file());
  const migrated = { ...prompt('Look'), id: 's', composer: 's' };
  prompts.keep(migrated);
  prompts.addStoredDraft({ ...migrated, id: 'stored', text });
  expect(prompts.list().map((left) => left.text)).toEqual(text ? [text] : []);
});

it('keeps a damaged file under another name', () => {
  fs.writeFileSync(file(), '[{');
  expect(new UnsentPrompts(file()).list()).toEqual([]);
  expect(fs.readFileSync(`${file()}.broken`, 'utf8')).toBe('[{');
});

it.each([
  ['a pasted text', prompt('Mind the gap')],
  ['a picture', { ...prompt('M'), attachments: [{ path: 'red.png' }] }],
  ['a submitted prompt', { ...prompt('M'), isSubmitted: true as const }],
])('does not wait for the next keystroke before it stores %s', async (_name, added) => {
  vi.mocked(delay).mockReturnValueOnce(new Promise(() => {}));
  new UnsentPrompts(file()).keep(added);
  await vi.waitFor(() => expect(new UnsentPrompts(file()).list()).toEqual([added]));
});
