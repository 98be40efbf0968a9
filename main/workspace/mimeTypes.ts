// Detects the type of a file: first by its content, then by its name if the content agrees.
import { isUtf8 } from 'node:buffer';
import { fileTypeFromBuffer } from 'file-type';
import mime from 'mime';
import { readRegularFile } from '@/main/core/openFile';
import { REPLACEMENT_CHARACTER } from '@/shared/types/git';
import { isTextMimeType } from '@/shared/utils/mimeTypes';

/** How much of a file is examined. */
export const SNIFF_BYTES = 8192;
export const FALLBACK_BINARY_MIME_TYPE = 'application/octet-stream';

const head = (bytes: Uint8Array): Uint8Array => bytes.subarray(0, SNIFF_BYTES);

/** Whether most special characters are valid. A few may be damaged, for example where a program has cut off a line. */
function isMostlyUtf8(bytes: Uint8Array): boolean {
  if (isUtf8(bytes)) return true;
  // The examined part of a file can end within a character.
  const text = new TextDecoder().decode(bytes, { stream: bytes.length === SNIFF_BYTES });
  const special = text.replace(/[\0-\x7F]+/g, '');
  return special === '' || special.replaceAll(REPLACEMENT_CHARACTER, '').length > special.length / 2;
}

type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252';

/** Tabs, line breaks and similar characters also occur in text. */
const CONTROL_CHARACTER = /[\0-\x08\x0E-\x19\x1C-\x1F]/;

/**
 * Returns undefined if the bytes are not text. Spreadsheets and older programs also write other encodings than UTF-8.
 * Without a byte order mark, those are read as Windows-1252.
 */
function guessEncoding(bytes: Uint8Array): TextEncoding | undefined {
  const mark = Buffer.from(bytes.subarray(0, 2)).toString('hex');
  const marked = mark === 'fffe' ? 'utf-16le' : mark === 'feff' ? 'utf-16be' : undefined;
  if (!marked && !head(bytes).includes(0) && isMostlyUtf8(bytes)) return 'utf-8';
  const encoding = marked ?? 'windows-1252';
  return CONTROL_CHARACTER.test(new TextDecoder(encoding).decode(head(bytes))) ? undefined : encoding;
}

/** Decodes the bytes in the encoding that they seem to have. Bytes that are not text are read as UTF-8. */
export function decodeText(bytes: Buffer): string {
  const encoding = guessEncoding(bytes) ?? 'utf-8';
  // `TextDecoder` would drop the byte order mark of a UTF-8 text, which a comparison needs.
  return encoding === 'utf-8' ? bytes.toString('utf8') : decodeAs(encoding, bytes);
}

function decodeAs(encoding: TextEncoding, bytes: Buffer): string {
  const decoder = new TextDecoder(encoding);
  // Without `stream`, some versions of Node.js read Windows-1252 as Latin-1, which has no "€".
  return decoder.decode(bytes, { stream: true }) + decoder.decode();
}

/** How web pages, style sheets, XML files and scripts name their own encoding, not the one that a command uses. */
const SAYS_UTF8 = /(?:<meta charset|text\/html; ?charset|^@charset|<\?xml.*coding|^#[^.\n]*coding)\W{1,3}utf-?8/im;

/** Lines that haven't changed keep their bytes, also those that are damaged or in another encoding. */
function encodeAsUtf8(text: string, old: Buffer): Buffer {
  if (isUtf8(old)) return Buffer.from(text);
  const known = new Map<string, string>();
  // Without the line breaks, because the agent may have replaced them.
  const lines = /[^\r\n]+/g;
  for (const [line] of old.toString('latin1').matchAll(lines)) {
    const read = Buffer.from(line, 'latin1').toString();
    // Different lines can look alike, and then nobody knows which of them is left.
    known.set(read, (known.get(read) ?? line) === line ? line : Buffer.from(read).toString('latin1'));
  }
  const encode = (line: string) => known.get(line) ?? Buffer.from(line).toString('latin1');
  return Buffer.from(text.replace(lines, encode), 'latin1');
}

/**
 * Old Chinese, Japanese and Korean files are read as Windows-1252, too. If the agent adds a dash or another single
 * character, its byte is half a letter there, and programs may fail to read the file. Returns the first such character.
 */
function findHalfLetter(text: string, read: string): string | undefined {
  // Only such text has several signs between letters, for example “º¬Ë°¼Û¸ñ”.
  if (!/[À-ÿ][^\0-\x7FÀ-ÿ]{2,}[À-ÿ]/.test(read)) return undefined;
  // Also with the next character if the two can be one letter.
  const singles = /(?<![^\0-\x7F])[^\0-\x7F](?![^\0-\x7F])[@-~]?/g;
  const known = new Set(read.match(singles));
  const added = text.match(singles)?.find((single) => !known.has(single));
  return added?.charAt(0);
}

/**
 * Encodes the new text of a file in the encoding in which `decodeText` reads the old one. Windows-1252 has a character
 * for every byte, so what doesn't change keeps its bytes, even if they are Shift-JIS or another unknown encoding.
 */
export function encodeText(text: string, old: Buffer): Buffer {
  const encoding = guessEncoding(old) ?? 'utf-8';
  if (encoding === 'utf-8') return encodeAsUtf8(text, old);
  if (SAYS_UTF8.test(text.slice(0, 1024))) {
    throw new Error("The text says that it is in UTF-8, but this file isn't. Convert the file first, then write it.");
  }
  if (encoding !== 'windows-1252') {
    const bytes = Buffer.from(`\uFEFF${text}`, 'utf16le');
    return encoding === 'utf-16le' ? bytes : bytes.swap16();
  }
  const characters = decodeAs(encoding, Buffer.from(Array.from({ length: 256 }, (_, byte) => byte)));
  const special = /[^\0-\x7F\xA0-\xFF]/gu;
  const unusable =
    findHalfLetter(text, decodeAs(encoding, old)) ??
    text.match(special)?.find((character) => !characters.includes(character));
  if (unusable) {
    throw new Error(
      `This file isn't in UTF-8, so “${unusable}” would damage it. Convert the file first, or omit this.`,
    );
  }
  const latin1 = text.replace(special, (character) => String.fromCharCode(characters.indexOf(character)));
  return Buffer.from(latin1, 'latin1');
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

/** Whether the bytes are anything other than UTF-8 text, which every program can read. */
export const isBinaryFile = async (bytes: Uint8Array): Promise<boolean> =>
  guessEncoding(head(bytes)) !== 'utf-8' || (await sniffBinaryMimeType(bytes)) !== undefined;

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
