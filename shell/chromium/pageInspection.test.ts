// Checks what the shell finds out about a real page from outside.
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { CodePosition, Page } from '../contract';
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
    'busy.js': '// Counts.\nfunction countForever(ms) {\n  for (const end = Date.now() + ms; Date.now() < end; );\n}',
  });
  await page.load('vexel://app/index.html');
});
afterAll(() => test.end());

it('reports which function has kept the page busy, also after its process has been replaced', async () => {
  const reported: CodePosition[] = [];
  const stop = page.on('long-script', (position) => reported.push(position));
  const block = async () => {
    await expect.poll(() => page.evaluate('typeof countForever')).toBe('function');
    await page.evaluate('void setTimeout(countForever, 0, 1500)');
  };
  await block();
  await expect
    .poll(() => reported)
    .toEqual([{ functionName: 'countForever', url: 'vexel://app/busy.js', line: 2, column: expect.any(Number) }]);

  page.crash();
  await awaitValue(() => page.isCrashed());
  expect(page.getPid()).toBeUndefined();
  await page.load('vexel://app/index.html');
  await block();
  await expect.poll(() => reported.length).toBe(2);
  stop();
});

it('takes one snapshot after the other, and fails when the page dies', async () => {
  await page.evaluate('void (globalThis.held = Array.from({ length: 20_000 }, (_, i) => ({ i, text: `text ${i}` })))');
  const parts: string[][] = [[], []];
  await Promise.all(parts.map((chunks) => page.takeHeapSnapshot((chunk) => chunks.push(chunk))));
  for (const chunks of parts) {
    expect((JSON.parse(chunks.join('')) as { strings: string[] }).strings).toContain('text 19999');
  }

  const pid = await awaitValue(() => page.getPid());
  // Chunks that were sent before the page died may still arrive.
  const cut = page.takeHeapSnapshot(vi.fn().mockImplementationOnce(() => process.kill(pid, 'SIGKILL')));
  const next = page.takeHeapSnapshot(() => {});
  await expect(cut).rejects.toThrow();
  await expect(next).rejects.toThrow();
});

it('also lists the processes of the embedded views', async () => {
  const view = test.shell.views.create(test.window);
  view.load('data:text/html,view');
  const pid = await awaitValue(() => view.getPid());
  const figures = await test.shell.metrics.read();
  expect(figures).toContainEqual(expect.objectContaining({ type: 'page', pid }));
  expect(figures.filter(({ type }) => type === 'window')).toHaveLength(1);
  view.destroy();
});
