// What the shell finds out about a real page's program from outside.
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { CallFrame, Page } from '../contract';
import { servePages } from './testing/servePages';
import { type ShellUnderTest, startShell } from './testing/shellUnderTest';
import { awaitValue } from '@/test/support/awaitValue';

let test: ShellUnderTest;
let page: Page;

beforeAll(async () => {
  test = await startShell();
  ({ page } = test.window);
  servePages(test.shell, {
    'index.html': '<!doctype html><p>text</p><script src="/busy.js"></script>',
    'busy.js': 'function countForever(ms) {\n  for (const end = Date.now() + ms; Date.now() < end; );\n}',
  });
  await page.load('vexel://app/index.html');
});
afterAll(() => test.end());

/** The pause that the program asks for would hold it for ever, and must not hide what comes after it. */
async function block(ms: number): Promise<void> {
  await expect.poll(() => page.evaluate('typeof countForever')).toBe('function');
  await page.evaluate(`void setTimeout(() => { debugger; countForever(${ms}); })`);
}

it('tells once where a blocked page is stuck, which goes on, also after its process has died', async () => {
  const told: CallFrame[][] = [];
  const stop = page.watchForBlocks(500, (frames) => told.push(frames));
  await block(2000);
  // It has to wait until the page is free, which must not hide that the page is not.
  const snapshot = page.takeHeapSnapshot(() => {});
  await expect.poll(() => told.length).toBe(1);
  await snapshot;
  expect(told[0]![0]).toMatchObject({ functionName: 'countForever', url: 'vexel://app/busy.js', line: 2 });
  expect(told).toHaveLength(1);

  page.crash();
  await awaitValue(() => page.isCrashed());
  expect(page.getPid()).toBeUndefined();
  await page.load('vexel://app/index.html');
  await block(2000);
  await expect.poll(() => told.length).toBe(2);
  stop();
});

it('takes one snapshot after the other without counting the page as stuck, and fails when the page dies', async () => {
  const onBlocked = vi.fn();
  const stop = page.watchForBlocks(100, onBlocked);
  await page.evaluate('void (globalThis.held = Array.from({ length: 20_000 }, (_, i) => ({ i, text: `text ${i}` })))');
  onBlocked.mockClear();
  const parts: string[][] = [[], []];
  await Promise.all(parts.map((chunks) => page.takeHeapSnapshot((chunk) => chunks.push(chunk))));
  for (const chunks of parts) {
    expect((JSON.parse(chunks.join('')) as { strings: string[] }).strings).toContain('text 19999');
  }
  expect(onBlocked).not.toHaveBeenCalled();
  stop();

  const pid = await awaitValue(() => page.getPid());
  // More may come of what it had sent before it died.
  const cut = page.takeHeapSnapshot(vi.fn().mockImplementationOnce(() => process.kill(pid, 'SIGKILL')));
  const next = page.takeHeapSnapshot(() => {});
  await expect(cut).rejects.toThrow();
  await expect(next).rejects.toThrow();
});

it('lists the processes of the embedded views, too', async () => {
  const view = test.shell.views.create(test.window);
  view.load('data:text/html,view');
  const pid = await awaitValue(() => view.getPid());
  const figures = await test.shell.metrics.read();
  expect(figures).toContainEqual(expect.objectContaining({ type: 'page', pid }));
  expect(figures.filter(({ type }) => type === 'window')).toHaveLength(1);
  view.destroy();
});
