// Tests data that the first version of the application stored.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { useTempDir } from '@/test/support/tempDir';
import { useLaunch } from './useLaunch';

const dir = useTempDir();
const launch = useLaunch();

it('shows old conversations with their images, and removes an attachment that was unused for a long time', async () => {
  const dataDir = path.join(dir(), 'data', 'app-data');
  const data = readFileSync(new URL('../fixtures/samples/gradient.png', import.meta.url), 'base64');
  const attachments = [{ path: 'dusk.png', data }];
  const old = {
    id: 'old',
    title: 'Dusk',
    mode: 'chat',
    messages: [{ role: 'user', content: 'Which colours?', attachments }],
  };
  mkdirSync(path.join(dataDir, 'conversations'), { recursive: true });
  writeFileSync(path.join(dataDir, 'conversations/old.json'), JSON.stringify(old));
  const blobs = new AttachmentBlobStore(path.join(dataDir, 'attachments'));
  const unused = await blobs.put(Buffer.from('unused'), { mimeType: 'image/png' });
  writeFileSync(blobs.metaPath(unused), JSON.stringify({ mimeType: 'image/png', createdAt: 1 }));

  const { page } = await launch({ dir: dir() });
  await expect.poll(() => blobs.has(unused)).toBe(false);
  await page.getByText('History').click();
  await page.getByText('Dusk').first().click();
  await page.getByText('Which colours?').waitFor();
  const width = () => page.locator('img[src^="attachment:"]').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(width).toBe(120);
  expect(existsSync(path.join(dataDir, 'conversations'))).toBe(false);
});
