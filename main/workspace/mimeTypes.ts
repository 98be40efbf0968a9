// Detects the type of a file: first by its content, then by its name if the content agrees.
import { fileTypeFromBuffer } from 'file-type';
import mime from 'mime';
import { readRegularFile } from '@/main/core/openFile';
import { REPLACEMENT_CHARACTER } from '@/shared/types/git';
import { isTextMimeType } from '@/shared/utils/mimeTypes';

/** How much of a file is examined. */
export const SNIFF_BYTES = 8192;
export const FALLBACK_BINARY_MIME_TYPE = 'application/octet-stream';

const head = (bytes: Uint8Array): Uint8Array => bytes.subarray(0, SNIFF_BYTES);

/**
 * Decodes the examined part as text. Returns undefined if it isn't valid text. A character that is cut off at the end
 * does no harm.
 */
function decodeHead(bytes: Uint8Array, encoding: string): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(head(bytes), { stream: true });
  } catch {
    return undefined;
  }
}

/** Whether most special characters are valid. A few may be damaged, for example where a program has cut off a line. */
function isUtf8(bytes: Uint8Array): boolean {
  const isCut = bytes.length >= SNIFF_BYTES;
  const special = new TextDecoder().decode(head(bytes), { stream: isCut }).match(/[^\0-\x7F]/g) ?? [];
  const damaged = special.filter((character) => character === REPLACEMENT_CHARACTER).length;
  return damaged === 0 || damaged < special.length / 2;
}

type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252';

/** Tabs, line breaks and similar characters also occur in text. */
const CONTROL_CHARACTER = /[\0-\x08\x0E-\x19\x1C-\x1F]/;

/**
 * Spreadsheets and older programs also write other encodings than UTF-8. Without a byte order mark, those are read as
 * Windows-1252.
 */
function guessEncoding(bytes: Uint8Array): TextEncoding | undefined {
  const mark = Buffer.from(bytes.subarray(0, 2)).toString('hex');
  const marked = mark === 'fffe' ? 'utf-16le' : mark === 'feff' ? 'utf-16be' : undefined;
  if (!marked && !head(bytes).includes(0) && isUtf8(bytes)) return 'utf-8';
  const encoding = marked ?? 'windows-1252';
  const text = decodeHead(bytes, encoding);
  return text === undefined || CONTROL_CHARACTER.test(text) ? undefined : encoding;
}

/** Decodes the bytes in the encoding that they seem to have. Bytes that are not text are read as UTF-8. */
export function decodeText(bytes: Buffer): string {
  // Up to its first "é" or "€", a text looks the same in UTF-8 and Windows-1252.
  const beforeOthers = bytes.findIndex((byte) => byte > 0x7f);
  const encoding = guessEncoding(bytes.subarray(Math.max(0, beforeOthers))) ?? 'utf-8';
  // `TextDecoder` would drop the byte order mark of a UTF-8 text, which a comparison needs.
  if (encoding === 'utf-8') return bytes.toString('utf8');
  const decoder = new TextDecoder(encoding);
  // Without `stream`, some versions of Node.js read Windows-1252 as Latin-1, which has no "€".
  return decoder.decode(bytes, { stream: true }) + decoder.decode();
}

const readsAsText = (bytes: Uint8Array): boolean => guessEncoding(bytes) !== undefined;

/** Formats that look like text but are meant for programs. */
const UNREADABLE_TEXT = ['application/pdf', 'application/rtf'];

/**
 * Returns the type that the file's signature indicates, or undefined for text. A text can begin like a signature: one
 * that begins with "BM" is not a bitmap.
 */
export async function sniffBinaryMimeType(bytes: Uint8Array): Promise<string | undefined> {
  // Throws if a file is shorter than its signature suggests.
  const found = await fileTypeFromBuffer(head(bytes)).catch(() => undefined);
  if (!found || isTextMimeType(found.mime)) return undefined;
  return readsAsText(bytes) && !UNREADABLE_TEXT.includes(found.mime) ? undefined : found.mime;
}

/** Returns undefined if the file is not text. */
export const detectEncoding = async (bytes: Uint8Array): Promise<TextEncoding | undefined> =>
  (await sniffBinaryMimeType(bytes)) ? undefined : guessEncoding(bytes);

/** Whether the bytes are anything other than UTF-8 text, which every program can read. */
export const isBinaryFile = async (bytes: Uint8Array): Promise<boolean> => (await detectEncoding(bytes)) !== 'utf-8';

export async function detectMimeType(file: string, bytes: Uint8Array): Promise<string> {
  const sniffed = await sniffBinaryMimeType(bytes);
  // Many formats are ZIP archives, so the file's name says more.
  if (sniffed && sniffed !== 'application/zip') return sniffed;
  const isText = readsAsText(bytes);
  const byName = mime.getType(file);
  if (byName && isTextMimeType(byName) === isText) return byName;
  return sniffed ?? (isText ? 'text/plain' : FALLBACK_BINARY_MIME_TYPE);
}

/** Reads the beginning of a file. Returns null if it can't be read. */
export const readFileHead = (file: string): Promise<Uint8Array | null> =>
  readRegularFile(file, SNIFF_BYTES).catch(() => null);

/** Returns null if the file can't be read. */
export async function readFileMimeType(file: string): Promise<string | null> {
  const bytes = await readFileHead(file);
  return bytes && detectMimeType(file, bytes);
}
