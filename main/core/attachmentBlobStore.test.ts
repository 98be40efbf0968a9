import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { AttachmentBlobStore, handleAttachmentRequest } from './attachmentBlobStore';

const dir = useTempDir();
const bytes = Buffer.from('picture');

it('stores the same bytes once, with the latest name and type', async () => {
  const store = new AttachmentBlobStore(path.join(dir(), 'attachments'));
  const id = await store.put(bytes, { mimeType: 'image/png', name: 'a.png' });
  expect(await store.put(bytes, { mimeType: 'image/gif', name: '' })).toBe(id);
  expect(await store.readMeta(id)).toEqual({ mimeType: 'image/gif', createdAt: expect.any(Number) });
  expect(await store.readBase64(id)).toEqual({ base64: bytes.toString('base64'), mimeType: 'image/gif' });
  fs.writeFileSync(store.metaPath(id), '{"mimeType":5}');
  expect(await store.readMimeType(id)).toBe('application/octet-stream');
  fs.writeFileSync(path.join(dir(), 'attachments', id.toUpperCase().replace(/\d/g, 'A')), '');
  expect(await store.listBlobIds()).toEqual([id]);
  await store.delete(id);
  await store.delete(id);
  expect(await store.has(id)).toBe(false);
});

it('restores a blob that was emptied by a power failure', async () => {
  const store = new AttachmentBlobStore(dir());
  const id = await store.put(bytes, { mimeType: 'image/png' });
  fs.truncateSync(store.blobPath(id));
  await store.put(bytes, { mimeType: 'image/png' });
  expect(await store.readBytes(id)).toEqual(bytes);
});

it('never accesses files outside its folder', async () => {
  const outside = path.join(dir(), 'secret');
  fs.writeFileSync(outside, 'x');
  const store = new AttachmentBlobStore(path.join(dir(), 'attachments'));
  expect(await store.readBytes('../secret')).toBeUndefined();
  await store.delete('../secret');
  expect(fs.existsSync(outside)).toBe(true);
});

it('serves images with their type and everything else without one', async () => {
  const store = new AttachmentBlobStore(dir());
  const png = await store.put(bytes, { mimeType: 'image/png' });
  const svg = await store.put(Buffer.from('<svg/>'), { mimeType: 'image/svg+xml' });
  const request = async (url: string) => {
    const { status, headers } = await handleAttachmentRequest(store, url);
    return [status, headers['content-type']];
  };
  expect(await request(`attachment://${png}?v=1`)).toEqual([200, 'image/png']);
  expect(await request(`attachment://${png}/`)).toEqual([200, 'image/png']);
  expect(await request(`attachment://${svg}`)).toEqual([200, 'application/octet-stream']);
  for (const url of [`attachment://${'0'.repeat(64)}`, 'attachment://../x', `http://${png}`]) {
    expect((await request(url))[0]).toBe(404);
  }
});
