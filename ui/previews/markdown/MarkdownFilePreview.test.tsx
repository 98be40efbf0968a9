// The differences between a Markdown file and a message: links, images and tables.
import { QueryClientProvider } from '@tanstack/react-query';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { queryClient } from '@/ui/foundation/queryClient';
import { MarkdownFilePreview } from './MarkdownFilePreview';

const openFile = vi.fn();
vi.mock('@/ui/components/workspace/openFile', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  useOpenFile: () => openFile,
}));

const fsReadImage = vi.fn(async (_filePath: string) => ({ ok: true, data: { dataUrl: null as string | null } }));
const ignore = async () => ({ ok: true });
const openUrl = vi.fn(ignore);

const show = (content: string) =>
  render(
    <QueryClientProvider client={queryClient}>
      <MarkdownFilePreview cwd="/work" filePath="docs/a.md" inactive={false} wrap content={content} />
    </QueryClientProvider>,
  );

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal('vexel', { fsReadImage, openUrl, watchFiles: ignore, stopWatchFiles: ignore });
});
afterEach(() => {
  cleanup();
  queryClient.clear();
});

it("resolves links relative to the file's own folder, and never navigates the page", () => {
  show('[up](../top.md#x) [`code.md`](code.md) [out](../../top.md) [web](https://a.b/) [part](#x)');
  const click = (name: string): boolean => fireEvent.click(screen.getByText(name));
  expect(['up', 'code.md', 'out', 'web', 'part'].filter(click)).toEqual(['part']);
  expect(openFile.mock.calls).toEqual([['top.md'], ['docs/code.md']]);
  expect(openUrl).toHaveBeenCalledOnce();
});

it('shows images that are files, and names those that it cannot show', async () => {
  const dataUrl = 'data:image/png;base64,AQID';
  fsReadImage.mockImplementation(async (filePath) => ({
    ok: true,
    data: { dataUrl: filePath === 'docs/here.png' ? dataUrl : null },
  }));
  show(`![here](here.png) ![lost](lost.png) ![out](../../a.png) ![inline](${dataUrl}) [data](${dataUrl})`);
  expect((await screen.findByAltText('here')).getAttribute('src')).toBe(dataUrl);
  expect(screen.getByAltText('inline').getAttribute('src')).toBe(dataUrl);
  expect(screen.getByText('data').getAttribute('href')).toBe('');
  await screen.findByText('image unavailable: lost');
  expect(screen.getByText('image unavailable: out')).toBeTruthy();
  fireEvent.error(screen.getByAltText('inline'));
  expect(screen.getByText('image unavailable: inline')).toBeTruthy();
});

it('shows a table as a grid, unless it has no rows or contains pictures', () => {
  show('|a|\n|-|\n|**b** `c`|\n\nnext\n\n|only|\n|-|\n\nnext\n\n|d|\n|-|\n|![e](https://a.b/e)|');
  expect(screen.getByText('b c').closest('.markdown-grid')).toBeTruthy();
  for (const text of ['only', 'd']) expect(screen.getByText(text).closest('.markdown-table')).toBeTruthy();
});

it("copies text with its structure but without the application's colours", () => {
  show('Dear **Ms Arnold**,\n\n|a|b|\n|-|-|\n|c|d|');
  const setData = vi.fn();
  document.getSelection()!.selectAllChildren(screen.getByText(/^Dear/).parentElement!);
  fireEvent.copy(screen.getByText(/^Dear/), { clipboardData: { setData } });
  const html = setData.mock.calls.find(([type]) => type === 'text/html')?.[1] as string;
  expect(html).toContain('Dear <strong>Ms Arnold</strong>,</p>');
  expect(html).toMatch(/<td>c<\/td><td>d<\/td>/);
  expect(html).not.toMatch(/style=|class=/);
});
