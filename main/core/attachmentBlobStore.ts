// Stores the bytes of attachments, each once under the SHA-256 hash of its content, and serves them to the page.
// Sessions refer to an attachment by this id.
import { createHash, randomUUID } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { ATTACHMENT_SCHEME } from '@/shared/constants/schemes';
import type { SchemeResponse, Schemes } from '@/shell/contract';
import { atomicWriteFile } from './atomicWrite';
import { loggedMessage, notStored } from './errors';
import { KeyedWriteQueue } from './keyedWriteQueue';
import { createLogger } from './logging';
import { makePrivateDir } from './privateFiles';

const log = createLogger('attachmentBlobStore');

/** The metadata file of a blob. Storing the same bytes again replaces it. */
export interface BlobMeta {
  mimeType: string;
  name?: string;
  /** In epoch milliseconds; 0 if unknown. */
  createdAt: number;
}

const UNKNOWN_TYPE = 'application/octet-stream';
const HASH_CHUNK_BYTES = 4 * 1024 * 1024;
/** Types that are safe to show in the page. Everything else is served without a type. */
const SAFE_MIME_TYPES = new Set(['image/png', 'image/jpeg', 'image/bmp', 'image/gif', 'image/webp']);

export const isSafeAttachmentMimeType = (mimeType: string): boolean => SAFE_MIME_TYPES.has(mimeType);

/** Only ids of this form are used in paths. */
export const isBlobId = (value: string): boolean => /^[0-9a-f]{64}$/.test(value);

export class AttachmentBlobStore {
  /** The number of writes that have started. If it changes during a search for unused blobs, the result is outdated. */
  writesStarted = 0;
  /** One queue per blob, so that a blob being deleted doesn't count as present when its bytes are stored again. */
  private readonly queues = new KeyedWriteQueue();

  constructor(private readonly dir: string) {}

  async put(bytes: Uint8Array, meta: { mimeType: string; name?: string }): Promise<string> {
    this.writesStarted++;
    const blobId = await hashOf(bytes);
    try {
      await this.queues.enqueue(blobId, () => this.write(blobId, bytes, meta));
    } catch (cause) {
      throw notStored('The attachment', cause);
    }
    return blobId;
  }

  private async write(blobId: string, bytes: Uint8Array, meta: { mimeType: string; name?: string }): Promise<void> {
    await makePrivateDir(this.dir);
    // Write the bytes again if the size is wrong. A power failure may have truncated a blob that an earlier version
    // stored, and these bytes may be the last complete copy.
    const { size } = await fs.stat(this.blobPath(blobId)).catch(() => ({ size: undefined }));
    if (size !== bytes.length) await atomicWriteFile(this.blobPath(blobId), bytes, temporarySuffix());
    const record: BlobMeta = { mimeType: meta.mimeType, ...(meta.name && { name: meta.name }), createdAt: Date.now() };
    await atomicWriteFile(this.metaPath(blobId), `${JSON.stringify(record, null, 2)}\n`, temporarySuffix());
  }

  async readBytes(blobId: string): Promise<Uint8Array | undefined> {
    if (!isBlobId(blobId)) return undefined;
    return fs.readFile(this.blobPath(blobId)).catch(() => undefined);
  }

  async has(blobId: string): Promise<boolean> {
    return (
      isBlobId(blobId) &&
      fs.access(this.blobPath(blobId)).then(
        () => true,
        () => false,
      )
    );
  }

  async readMeta(blobId: string): Promise<BlobMeta | undefined> {
    if (!isBlobId(blobId)) return undefined;
    try {
      return parseBlobMeta(await fs.readFile(this.metaPath(blobId), 'utf8'));
    } catch {
      return undefined;
    }
  }

  async readMimeType(blobId: string): Promise<string> {
    return (await this.readMeta(blobId))?.mimeType ?? UNKNOWN_TYPE;
  }

  async readBase64(blobId: string): Promise<{ base64: string; mimeType: string } | undefined> {
    const bytes = await this.readBytes(blobId);
    return bytes && { base64: Buffer.from(bytes).toString('base64'), mimeType: await this.readMimeType(blobId) };
  }

  /** The path of the bytes, whether or not they exist. */
  blobPath(blobId: string): string {
    return path.join(this.dir, blobId);
  }

  /** Never throws; files that can't be removed are logged and stay. */
  async delete(blobId: string): Promise<void> {
    if (!isBlobId(blobId)) return;
    const files = [this.blobPath(blobId), this.metaPath(blobId)];
    const removeAll = () => Promise.allSettled(files.map((file) => fs.rm(file, { force: true })));
    const results = await this.queues.enqueue(blobId, removeAll);
    const failure = results.find((result) => result.status === 'rejected');
    if (failure) log.warn({ blobId, err: loggedMessage(failure.reason) }, 'blob delete failed');
  }

  async listBlobIds(): Promise<string[]> {
    const names = await fs.readdir(this.dir).catch(() => []);
    return names.filter(isBlobId);
  }

  metaPath(blobId: string): string {
    return path.join(this.dir, `${blobId}.json`);
  }
}

/** A large file takes seconds to hash, and the window must stay responsive, so this yields between the steps. */
async function hashOf(bytes: Uint8Array): Promise<string> {
  const hash = createHash('sha256');
  for (let start = 0; start < bytes.length; start += HASH_CHUNK_BYTES) {
    if (start > 0) await setImmediate();
    hash.update(bytes.subarray(start, start + HASH_CHUNK_BYTES));
  }
  return hash.digest('hex');
}

const temporarySuffix = (): string => `.${process.pid}.${randomUUID()}.tmp`;

/** Throws if the text is not JSON. Returns undefined if it isn't the metadata of a blob. */
export function parseBlobMeta(text: string): BlobMeta | undefined {
  const parsed = JSON.parse(text) as Record<string, unknown> | null;
  if (typeof parsed !== 'object' || parsed === null || typeof parsed.mimeType !== 'string') return undefined;
  return {
    mimeType: parsed.mimeType,
    ...(typeof parsed.name === 'string' && { name: parsed.name }),
    createdAt: typeof parsed.createdAt === 'number' ? parsed.createdAt : 0,
  };
}

/** Handles requests for `attachment://<blob id>`. */
export async function handleAttachmentRequest(store: AttachmentBlobStore, url: string): Promise<SchemeResponse> {
  const prefix = `${ATTACHMENT_SCHEME}://`;
  const blobId = url.startsWith(prefix) ? (url.slice(prefix.length).split(/[/?#]/, 1)[0] ?? '') : '';
  const bytes = await store.readBytes(blobId);
  if (!bytes) return { status: 404, headers: { 'content-type': 'text/plain' }, body: 'Not found' };
  const mimeType = await store.readMimeType(blobId);
  return {
    status: 200,
    headers: {
      'content-type': isSafeAttachmentMimeType(mimeType) ? mimeType : UNKNOWN_TYPE,
      'x-content-type-options': 'nosniff',
    },
    body: bytes,
  };
}

export function registerAttachmentProtocolHandler(schemes: Schemes, store: AttachmentBlobStore): void {
  schemes.handle(ATTACHMENT_SCHEME, (request) => handleAttachmentRequest(store, request.url));
}
