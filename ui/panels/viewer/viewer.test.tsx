// A file in a tab: what is read and when, and what is shown.
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ComponentProps } from 'react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { useFileRevealStore } from '@/ui/foundation/panel/fileRevealStore';
import { queryClient } from '@/ui/foundation/queryClient';
import { showToast } from '@/ui/foundation/toast';
import type { CodeViewer } from '../editor/CodeViewer';
import { FileTab } from './FileTab';

const mounts = vi.hoisted(() => ({ count: 0 }));

/** Reveals a line like the editor does: as soon as the text reaches it. */
vi.mock('../editor/CodeViewer', async () => {
  const { useEffect } = await import('react');
  return {
    CodeViewer: ({ value, revealRange, onRevealHandled }: ComponentProps<typeof CodeViewer>) => {
      useEffect(() => void mounts.count++, []);
      const isRevealed = revealRange && value !== null && value.split('\n').length >= revealRange.start;
      useEffect(() => {
        if (isRevealed) onRevealHandled?.();
      }, [isRevealed, onRevealHandled]);
      return <pre data-revealed={isRevealed ? revealRange.start : undefined}>{value}</pre>;
    },
  };
});
vi.mock('@/ui/foundation/toast');
vi.mock('sonner');

const text = (content: string) => ({
  path: '',
  content,
  truncated: false,
  size: content.length,
  mimeType: 'text/plain',
});
const MISSING = { path: '', content: null, truncated: true, size: 0, mimeType: null };
const fsReadFile = vi.fn();
const fsReadImage = vi.fn();
const bridge = { fsReadFile, fsReadImage, watchFiles: vi.fn(), stopWatchFiles: vi.fn(), openFile: vi.fn() };
const answer = (data: unknown) => ({ ok: true, data });

const tab = (filePath: string, { sessionId = 's', inactive = false } = {}) => (
  <QueryClientProvider client={queryClient}>
    <FileTab cwd="/work" {...{ filePath, sessionId, inactive }} />
  </QueryClientProvider>
);
const changed = () => act(async () => invalidateRepoCache(queryClient, '/work'));

beforeEach(() => {
  vi.stubGlobal('vexel', bridge);
  for (const operation of Object.values(bridge)) operation.mockReset().mockResolvedValue(answer(undefined));
  mounts.count = 0;
});
afterEach(() => {
  cleanup();
  queryClient.clear();
  localStorage.clear();
});

it('reads nothing while hidden, and keeps the text and the viewer', async () => {
  fsReadFile.mockResolvedValue(answer(text('one')));
  const { rerender } = render(tab('a.ts', { inactive: true }));
  expect([fsReadFile.mock.calls.length, mounts.count]).toEqual([0, 0]);
  rerender(tab('a.ts'));
  await screen.findByText('one');

  rerender(tab('a.ts', { inactive: true }));
  expect(bridge.stopWatchFiles).toHaveBeenCalledOnce();
  fsReadFile.mockResolvedValue(answer(text('two')));
  await changed();
  expect(screen.getByText('one')).toBeTruthy();
  expect(fsReadFile).toHaveBeenCalledOnce();

  rerender(tab('a.ts'));
  await screen.findByText('two');
  expect(mounts.count).toBe(1);
});

it('says why a file cannot be shown, and shows it again when it is back', async () => {
  fsReadFile.mockResolvedValue(answer(text('here')));
  render(tab('a.ts'));
  await screen.findByText('here');
  fsReadFile.mockResolvedValue(answer(MISSING));
  await changed();
  await screen.findByText(/^File not found/);
  fsReadFile.mockResolvedValue({ ok: false, error: { code: 'UNKNOWN', message: 'EACCES' } });
  await changed();
  await screen.findByText('File preview unavailable');
  fsReadFile.mockResolvedValue(answer({ ...MISSING, size: 2000000, mimeType: 'text/plain' }));
  await changed();
  await screen.findByText('File preview unavailable (2000000 bytes)');
  fsReadFile.mockResolvedValue(answer(text('back')));
  await changed();
  await screen.findByText('back');
});

it('reveals lines only in the latest text, in the tab of the session that requested them', async () => {
  const revealed = () => document.querySelector('[data-revealed]')?.textContent;
  fsReadFile.mockResolvedValue(answer(text('old 1\nold 2')));
  const { rerender } = render(tab('a.php'));
  await screen.findByText(/old/);
  rerender(tab('a.php', { inactive: true }));
  act(() => useFileRevealStore.getState().request('other', 'a.php', { start: 1 }));
  act(() => useFileRevealStore.getState().request('s', 'a.php', { start: 2 }));
  expect(revealed()).toBeUndefined();

  let read = (_reply: unknown): void => {};
  fsReadFile.mockReturnValue(new Promise((resolve) => (read = resolve)));
  rerender(tab('a.php'));
  expect([screen.getByText(/old/).textContent, revealed()]).toEqual(['old 1\nold 2', undefined]);
  await act(async () => read(answer(text('new 1\nnew 2'))));
  await expect.poll(() => Object.keys(useFileRevealStore.getState().pending)).toEqual(['other:a.php']);
  expect(screen.getByText(/new/)).toBeTruthy();
});

it('shows an image even if it is not text, and the source of an SVG image on request', async () => {
  fsReadFile.mockResolvedValue(answer({ ...text('<svg/>'), mimeType: 'image/svg+xml' }));
  fsReadImage.mockResolvedValue(answer({ dataUrl: 'data:image/svg+xml;base64,PHN2Zy8+' }));
  const { rerender } = render(tab('logo.svg'));
  fireEvent.click(await screen.findByText('Show raw file'));
  await screen.findByText('<svg/>');
  fireEvent.click(screen.getByText('Show preview'));
  await screen.findByRole('img', { name: 'logo.svg' });

  fsReadFile.mockResolvedValue(answer({ ...MISSING, size: 11 * 1024 * 1024, mimeType: 'image/png' }));
  fsReadImage.mockResolvedValue(answer({ dataUrl: null }));
  rerender(tab('large.png'));
  await screen.findByText('This image is too large to be previewed here.');
  expect(screen.queryByText(/^Show/)).toBeNull();
});

it('offers the actions for a file, and reports failures', async () => {
  fsReadFile.mockResolvedValue(answer(text('here')));
  bridge.openFile.mockResolvedValue({ ok: false, error: { code: 'UNKNOWN', message: 'no program' } });
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('denied'));
  const { rerender } = render(tab('src/a.ts'));
  const choose = (name: string) => {
    fireEvent.keyDown(screen.getByRole('button', { name: 'File actions' }), { key: 'Enter' });
    const items = Array.from(document.querySelectorAll('[role^=menuitem]'), (item) => item.textContent);
    fireEvent.click(screen.getByText(name));
    return items;
  };
  choose('Copy relative path');
  expect(writeText).toHaveBeenCalledWith('src/a.ts');
  await expect.poll(() => showToast).toHaveBeenCalledWith('error', 'Copy failed');
  choose('Open with default app');
  expect(bridge.openFile).toHaveBeenCalledWith('/work/src/a.ts');
  await expect.poll(() => toast.error).toHaveBeenCalledWith('Failed to open the file.');
  rerender(tab('/elsewhere/a.ts'));
  expect(choose('Wrap lines')).toEqual(['Wrap lines', 'Copy path', 'Reveal in file manager', 'Open with default app']);
});
