// Tells what a file is: by its first bytes, then by its name as far as the bytes agree.
import { fileTypeFromBuffer } from 'file-type';
import mime from 'mime';
import { readRegularFile } from '@/main/core/openFile';
import { isTextMimeType } from '@/shared/utils/mimeTypes';

/** So much of a file decides. */
export const SNIFF_BYTES = 8192;
export const FALLBACK_BINARY_MIME_TYPE = 'application/octet-stream';

const head = (bytes: Uint8Array): Uint8Array => bytes.subarray(0, SNIFF_BYTES);

/** The first bytes as text; nothing when they are none. A character that the end of the window cuts off does no harm. */
function decodeHead(bytes: Uint8Array, encoding: string): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(head(bytes), { stream: true });
  } catch {
    return undefined;
  }
}

type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252';

/** Tabs, line ends and the like stand in texts too. */
const CONTROL_CHARACTER = /[\0-\x08\x0E-\x19\x1C-\x1F]/;

/** Spreadsheets and older programs write more than UTF-8. Without a byte order mark, other encodings pass for Latin letters. */
function guessEncoding(bytes: Uint8Array): TextEncoding | undefined {
  const mark = Buffer.from(bytes.subarray(0, 2)).toString('hex');
  const marked = mark === 'fffe' ? 'utf-16le' : mark === 'feff' ? 'utf-16be' : undefined;
  if (!marked && !head(bytes).includes(0) && decodeHead(bytes, 'utf-8') !== undefined) return 'utf-8';
  const encoding = marked ?? 'windows-1252';
  const text = decodeHead(bytes, encoding);
  return text === undefined || CONTROL_CHARACTER.test(text) ? undefined : encoding;
}

/** The text that the bytes hold, in whichever encoding they seem to be. Bytes that are not text are read as UTF-8. */
export function decodeText(bytes: Buffer): string {
  const encoding = guessEncoding(bytes) ?? 'utf-8';
  // The decoder would leave out the byte order mark of a UTF-8 text, which a comparison needs.
  return encoding === 'utf-8' ? bytes.toString('utf8') : new TextDecoder(encoding).decode(bytes);
}

const readsAsText = (bytes: Uint8Array): boolean => guessEncoding(bytes) !== undefined;

/** Formats for programs, though they may read as text. */
const UNREADABLE_TEXT = ['application/pdf', 'application/rtf'];

/** The type that the bytes announce by their signature. Words can look like one: text that begins with "BM" is no picture. */
export async function sniffBinaryMimeType(bytes: Uint8Array): Promise<string | undefined> {
  // A signature may promise more than a short file holds.
  const found = await fileTypeFromBuffer(head(bytes)).catch(() => undefined);
  if (!found || isTextMimeType(found.mime)) return undefined;
  return readsAsText(bytes) && !UNREADABLE_TEXT.includes(found.mime) ? undefined : found.mime;
}

/** Undefined for a file that is no text. */
export const detectEncoding = async (bytes: Uint8Array): Promise<TextEncoding | undefined> =>
  (await sniffBinaryMimeType(bytes)) ? undefined : guessEncoding(bytes);

/** Whether the bytes are anything but UTF-8 text, which every program can take. */
export const isBinaryFile = async (bytes: Uint8Array): Promise<boolean> => (await detectEncoding(bytes)) !== 'utf-8';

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
