// Reads the update feed: the metadata of the newest release, and its archive. Every request has a time limit, and no
// download may be larger than expected.
import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { isOffered, metadataFileName, type Release, signatureFileName, verifyRelease } from './release';

export interface Feed {
  /** Without a trailing slash. */
  url: string;
  channel?: 'canary';
}

/** A bit shorter than the time that callers wait for a check. */
const METADATA_TIMEOUT_MS = 10_000;
const MAX_METADATA_BYTES = 64 * 1024;
/** A download that receives nothing for this long has failed. */
const SILENCE_TIMEOUT_MS = 30_000;

async function request(url: string, signal: AbortSignal): Promise<AsyncIterable<Uint8Array>> {
  const response = await fetch(url, { signal, headers: { 'Cache-Control': 'no-cache' } });
  if (!response.ok || !response.body) throw new Error(`${url} responded with HTTP ${response.status}`);
  return response.body;
}

async function* limitBytes(bytes: number, parts: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let left = bytes;
  for await (const part of parts) {
    left -= part.length;
    if (left < 0) throw new Error(`The feed sent more than the expected ${bytes} bytes.`);
    yield part;
  }
}

async function readSmall(url: string): Promise<Buffer> {
  const parts = await request(url, AbortSignal.timeout(METADATA_TIMEOUT_MS));
  return buffer(limitBytes(MAX_METADATA_BYTES, parts));
}

/** Reads the metadata of the feed's newest release, and the signature, which the caller has to verify. */
export async function readMetadata(feed: Feed): Promise<[metadata: Uint8Array, signature: string]> {
  const url = `${feed.url}/${metadataFileName(feed.channel)}`;
  const [metadata, signature] = await Promise.all([readSmall(url), readSmall(signatureFileName(url))]);
  return [metadata, signature.toString('latin1')];
}

/** Returns the feed's release if it is for this computer and newer than the given version. */
export async function findNewer(feed: Feed, version: string, publicKey: string): Promise<Release | undefined> {
  const release = verifyRelease(...(await readMetadata(feed)), publicKey);
  return isOffered(release, version) ? release : undefined;
}

/** Whether the file is the complete and unchanged archive of the release. */
export async function isArchiveOf(release: Release, file: string): Promise<boolean> {
  const size = await stat(file).then(
    (found) => found.size,
    () => undefined,
  );
  if (size !== release.size) return false;
  const hash = createHash('sha512');
  await pipeline(createReadStream(file, { highWaterMark: 1024 * 1024 }), hash);
  return isSigned(hash, release);
}

const isSigned = (hash: Hash, release: Release): boolean => hash.digest('hex') === release.sha512;

/** Downloads the archive. The file appears only when it is complete. */
export async function fetchArchive(
  feed: Feed,
  release: Release,
  file: string,
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<void> {
  const silence = new AbortController();
  const timer = setTimeout(
    () => silence.abort(new DOMException('The download was aborted due to timeout', 'TimeoutError')),
    SILENCE_TIMEOUT_MS,
  );
  const hash = createHash('sha512');
  const partial = `${file}.part`;
  async function* watched(parts: AsyncIterable<Uint8Array>) {
    let received = 0;
    let percent = -1;
    for await (const part of limitBytes(release.size, parts)) {
      timer.refresh();
      hash.update(part);
      received += part.length;
      const reached = Math.floor((received / release.size) * 100);
      if (reached > percent) onProgress((percent = reached));
      yield part;
    }
  }
  try {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    const either = AbortSignal.any([signal, silence.signal]);
    const parts = await request(`${feed.url}/${release.file}`, either);
    // Opened first. Otherwise, the file of a download that fails at once could appear after its removal.
    const output = await open(partial, 'w', 0o600);
    await pipeline(parts, watched, output.createWriteStream(), { signal: either });
    if (!isSigned(hash, release)) throw new Error("The downloaded update doesn't match its publisher's signature.");
    await rename(partial, file);
  } finally {
    clearTimeout(timer);
    await rm(partial, { force: true });
  }
}
