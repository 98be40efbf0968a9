// Reads a session's folder for the file tree and the viewers. If something can't be shown, the result is empty. Only
// `readFile` throws, if the path isn't allowed or an existing file can't be read.
import type { Dirent } from 'node:fs';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { requireResponsiveFile, unresponsiveLinksIn } from '@/main/core/responsiveFolder';
import { readRegularFile } from '@/main/core/openFile';
import {
  MAX_PREVIEW_BYTES,
  MAX_TEXT_SIZE,
  type BytesReadResult,
  type DirEntry,
  type FileReadResult,
  type ImageReadResult,
} from '@/shared/types/files';
import { expandHomeAnchor, markRelative } from '@/shared/utils/filePaths';
import { isTextMimeType } from '@/shared/utils/mimeTypes';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { decodeText, detectMimeType, readFileHead, readFileMimeType, SNIFF_BYTES } from './mimeTypes';

/** A file matches by its extension or by its detected type: a renamed document is still a document. */
interface ByteServingRule {
  extensions: readonly string[];
  positiveMimes: readonly string[];
}

const OPEN_XML = 'application/vnd.openxmlformats-officedocument';
const DOCUMENTS: ByteServingRule = {
  extensions: ['.docx', '.docm', '.doc', '.odt', '.rtf'],
  positiveMimes: [
    `${OPEN_XML}.wordprocessingml.document`,
    'application/vnd.ms-word.document.macroEnabled.12',
    'application/msword',
    'application/vnd.oasis.opendocument.text',
    'application/rtf',
    'text/rtf',
  ],
};
const PDFS: ByteServingRule = { extensions: ['.pdf'], positiveMimes: ['application/pdf'] };
const SLIDES: ByteServingRule = { extensions: ['.pptx'], positiveMimes: [`${OPEN_XML}.presentationml.presentation`] };
const SHEETS: ByteServingRule = { extensions: ['.xlsx'], positiveMimes: [`${OPEN_XML}.spreadsheetml.sheet`] };

const NO_BYTES: BytesReadResult = { base64: null, mimeType: null };

/** Paths are absolute, start at the user's home, or are relative to the folder and stay inside it. */
export class FileService {
  readonly readDocument = this.byteReader(DOCUMENTS);
  readonly readPdf = this.byteReader(PDFS);
  readonly readSlides = this.byteReader(SLIDES);
  readonly readSheet = this.byteReader(SHEETS);

  async listDir(cwd: string, dirPath?: string): Promise<DirEntry[]> {
    if (!cwd) return [];
    try {
      const dir = await resolveWithinCwd(cwd, dirPath || '.');
      const found = await fs.readdir(dir, { withFileTypes: true });
      const links = found.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name);
      const unresponsive = new Set(await unresponsiveLinksIn(dir, links));
      const entries = await inBatches(100, found, (entry) => toDirEntry(cwd, dir, entry, unresponsive.has(entry.name)));
      return entries.filter((entry) => entry !== undefined).sort(foldersFirst);
    } catch {
      return [];
    }
  }

  async readFile(cwd: string, filePath: string): Promise<FileReadResult> {
    const file = await resolveWithinCwd(cwd, filePath);
    const link = await fs.readlink(file).then(
      (linkTarget) => ({ linkTarget }),
      () => ({}),
    );
    const stats = await fs.stat(file).catch(() => null);
    const unserved = { path: filePath, ...link, content: null, truncated: true, size: stats?.size ?? 0 };
    if (!stats?.isFile()) return { ...unserved, mimeType: null };
    if (stats.size > MAX_TEXT_SIZE) return { ...unserved, mimeType: await readFileMimeType(file) };
    const bytes = await readRegularFile(file, MAX_TEXT_SIZE);
    const mimeType = await detectMimeType(file, bytes.subarray(0, SNIFF_BYTES));
    if (!isTextMimeType(mimeType)) return { ...unserved, mimeType };
    return { path: filePath, ...link, content: decodeText(bytes), truncated: false, size: stats.size, mimeType };
  }

  async readImage(cwd: string, filePath: string): Promise<ImageReadResult> {
    const isImage = (_file: string, mimeType: string) => mimeType.startsWith('image/');
    const { base64, mimeType } = await serveBytes(cwd, filePath, isImage);
    return { dataUrl: base64 === null ? null : `data:${mimeType};base64,${base64}` };
  }

  private byteReader({ extensions, positiveMimes }: ByteServingRule) {
    const qualifies = (file: string, mimeType: string) =>
      extensions.includes(path.extname(file).toLowerCase()) || positiveMimes.includes(mimeType);
    return (cwd: string, filePath: string): Promise<BytesReadResult> => serveBytes(cwd, filePath, qualifies);
  }
}

async function resolveWithinCwd(cwd: string, given: string): Promise<string> {
  const expanded = expandHomeAnchor(given, os.homedir());
  const resolved = path.resolve(cwd, expanded);
  if (!path.isAbsolute(expanded) && workspaceRelativePath(cwd, resolved) === null)
    throw new Error(`Path traversal blocked: ${given} escapes ${cwd}`);
  await requireResponsiveFile(resolved, cwd);
  return resolved;
}

/** Returns undefined for anything that is neither a folder nor a file. */
async function toDirEntry(
  cwd: string,
  dir: string,
  entry: Dirent,
  isUnresponsive: boolean,
): Promise<DirEntry | undefined> {
  if (!entry.isDirectory() && !entry.isFile() && !entry.isSymbolicLink()) return undefined;
  const { name } = entry;
  const file = path.join(dir, name);
  const at = { path: markRelative(path.relative(cwd, file).split(path.sep).join('/')), name };
  if (entry.isDirectory()) return { ...at, type: 'dir', size: 0 };
  const stats = isUnresponsive ? null : await fs.stat(file).catch(() => null);
  if (stats?.isDirectory()) return { ...at, type: 'dir', size: 0 };
  // Broken links are listed too.
  return !stats || stats.isFile() ? { ...at, type: 'file', size: stats?.size ?? 0 } : undefined;
}

const { compare } = new Intl.Collator(undefined, { numeric: true });

const foldersFirst = (one: DirEntry, other: DirEntry): number =>
  one.type === other.type ? compare(one.name, other.name) : one.type === 'dir' ? -1 : 1;

async function serveBytes(
  cwd: string,
  filePath: string,
  qualifies: (file: string, mimeType: string) => boolean,
): Promise<BytesReadResult> {
  try {
    const file = await resolveWithinCwd(cwd, filePath);
    const stats = await fs.stat(file);
    if (!stats.isFile() || stats.size > MAX_PREVIEW_BYTES) return NO_BYTES;
    const head = await readFileHead(file);
    if (!head) return NO_BYTES;
    const mimeType = await detectMimeType(file, head);
    const base64 = qualifies(file, mimeType)
      ? (await readRegularFile(file, MAX_PREVIEW_BYTES)).toString('base64')
      : null;
    return { base64, mimeType };
  } catch {
    return NO_BYTES;
  }
}
