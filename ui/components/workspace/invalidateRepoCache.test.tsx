import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import type { FileReadResult } from '@/shared/types/files';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useListDir, useReadFile } from './fileQueries';
import { invalidateRepoCache } from './invalidateRepoCache';

afterEach(cleanup);

it('shows each result even if the file changes faster than it is read, and finally the latest', async () => {
  const reads: ((content: string) => void)[] = [];
  stubBridge({
    fsReadFile: () =>
      new Promise<FileReadResult>((resolve) =>
        reads.push((content) => resolve({ path: '', content, truncated: false, size: 1, mimeType: null })),
      ),
  });
  const client = new QueryClient();
  const Text = () => useReadFile('/work', 'a.ts').content;
  const { container } = render(<Text />, {
    wrapper: ({ children }) => <QueryClientProvider client={client}>{children}</QueryClientProvider>,
  });
  for (const text of ['first', 'second', 'third']) {
    for (let change = 0; change < 2; change++) invalidateRepoCache(client, '/work', ['a.ts']);
    reads.at(-1)!(text);
    await expect.poll(() => container.textContent).toBe(text);
  }
  expect(reads).toHaveLength(4);
  reads.at(-1)!('newest');
  await expect.poll(() => container.textContent).toBe('newest');
  expect(client.isFetching()).toBe(0);
});

it('reads what is in a folder again after the folder was moved', async () => {
  let isMoved = false;
  stubBridge({
    fsReadFile: () => ({ path: '', content: isMoved ? 'gone' : 'old', truncated: false, size: 1, mimeType: null }),
    fsListDir: () => (isMoved ? [] : [{ path: 'src/lib/a.ts', name: 'a.ts', type: 'file', size: 1 }]),
  });
  const client = new QueryClient();
  const Folder = () => [useReadFile('/work', 'src/lib/a.ts').content, useListDir('/work', 'src/lib').entries.length];
  const { container } = render(<Folder />, {
    wrapper: ({ children }) => <QueryClientProvider client={client}>{children}</QueryClientProvider>,
  });
  await expect.poll(() => container.textContent).toBe('old1');
  isMoved = true;
  invalidateRepoCache(client, '/work', ['src', 'moved']);
  await expect.poll(() => container.textContent).toBe('gone0');
});
