// Tells what a file is: by its first bytes, then by its name as far as the bytes agree.
import { fileTypeFromBuffer } from 'file-type';
import mime from 'mime';
import { readRegularFile } from '@/main/core/openFile';
import { isTextMimeType } from '@/shared/utils/mimeTypes';

/** So much of a file decides. */
export const SNIFF_BYTES = 8192;
export const FALLBACK_BINARY_MIME_TYPE = 'application/octet-stream';

const head = (bytes: Uint8Array): Uint8Array => bytes.subarray(0, SNIFF_BYTES);

const hasNullByte = (bytes: Uint8Array): boolean => head(bytes).includes(0);

/** A character that the end of the window cuts off does no harm. */
function decodesAsUtf8(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(head(bytes), { stream: true });
    return true;
  } catch {
    return false;
  }
}

const readsAsText = (bytes: Uint8Array): boolean => !hasNullByte(bytes) && decodesAsUtf8(bytes);

/** Formats for programs, though they may read as text. */
const UNREADABLE_TEXT = ['application/pdf', 'application/rtf'];

/** The type that the bytes announce by their signature. Words can look like one: text that begins with "BM" is no picture. */
export async function sniffBinaryMimeType(bytes: Uint8Array): Promise<string | undefined> {
  // A signature may promise more than a short file holds.
  const found = await fileTypeFromBuffer(head(bytes)).catch(() => undefined);
  if (!found || isTextMimeType(found.mime)) return undefined;
  return readsAsText(bytes) && !UNREADABLE_TEXT.includes(found.mime) ? undefined : found.mime;
}

export async function isBinaryFile(bytes: Uint8Array): Promise<boolean> {
  return !readsAsText(bytes) || (await sniffBinaryMimeType(bytes)) !== undefined;
}

export async function detectMimeType(file: string, bytes: Uint8Array): Promise<string> {
  const sniffed = await sniffBinaryMimeType(bytes);
  // Many formats are ZIP archives inside; their names tell more.
  if (sniffed && sniffed !== 'application/zip') return sniffed;
  const isText = readsAsText(bytes);
  const byName = mime.getType(file);
  if (byName && isTextMimeType(byName) === isText) return byName;
  return sniffed ?? (isText ? 'text/plain' : FALLBACK_BINARY_MIME_TYPE);
}

/** The first bytes of a file; null when it cannot be read. */
export const readFileHead = (file: string): Promise<Uint8Array | null> =>
  readRegularFile(file, SNIFF_BYTES).catch(() => null);

/** Null when the file cannot be read. */
export async function readFileMimeType(file: string): Promise<string | null> {
  const bytes = await readFileHead(file);
  return bytes && detectMimeType(file, bytes);
}
