// Tables whose content changes while they are shown, or that can't be rendered.
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { readFileSync } from 'node:fs';
import { afterEach, expect, it, vi } from 'vitest';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { queryClient } from '@/ui/foundation/queryClient';
import { CsvTableView } from './CsvTableView';
import { TableFilePreview } from './TableFilePreview';

const NOT_TEXT = { content: null, truncated: true, size: 1, mimeType: null };
const sales = readFileSync('test/fixtures/samples/sales.xlsx');

afterEach(() => {
  cleanup();
  queryClient.clear();
});

it('returns to the first worksheet when the content changes, even after a partly written file', async () => {
  const fsReadSheet = vi.fn();
  const watches = vi.fn().mockResolvedValue({ ok: true });
  vi.stubGlobal('vexel', { fsReadSheet, watchFiles: watches, stopWatchFiles: watches });
  const contains = (bytes: Buffer) =>
    fsReadSheet.mockResolvedValue({ ok: true, data: { base64: bytes.toString('base64'), mimeType: null } });
  const changesTo = async (bytes: Buffer) => {
    contains(bytes);
    await act(async () => invalidateRepoCache(queryClient, '/work'));
  };
  contains(sales);
  render(
    <QueryClientProvider client={queryClient}>
      <TableFilePreview
        {...{ cwd: '/work', filePath: 'sales.xlsx', inactive: false, mimeType: null, file: NOT_TEXT }}
        onOpenExternal={vi.fn()}
      />
    </QueryClientProvider>,
  );
  fireEvent.click(await screen.findByRole('button', { name: 'Ragged' }));
  expect(screen.getByRole('button', { pressed: true }).textContent).toBe('Ragged');
  await changesTo(sales.subarray(0, 3000));
  await screen.findByText("This document can't be previewed here.");
  await changesTo(sales);
  expect((await screen.findByRole('button', { pressed: true })).textContent).toBe('Sales');
  expect(screen.getByRole('cell', { name: '14:30:00' })).toBeTruthy();
});

it('does not show text that is a single, extremely long line, which would block the window', () => {
  const content = '1,'.repeat(100_000);
  const file = { content, truncated: false, size: content.length, mimeType: 'text/csv' };
  render(<CsvTableView filePath="a.csv" file={file} />);
  expect(screen.getByText('File preview unavailable (200000 bytes)')).toBeTruthy();
});
