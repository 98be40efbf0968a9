// Reads the messages of every conversation for the search. As many as fit are kept in memory until their logs change.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { getHeapStatistics } from 'node:v8';
import { inBatches } from '@/main/core/inBatches';
import { periodicYield } from '@/main/core/periodicYield';
import { readLines } from '../logLines';
import { type MessagePlace, type SearchDoc, SearchDocParser, type SearchPart, textOfLine } from './searchDoc';

/** How many logs are read at the same time. */
const PARALLEL_READS = 4;
/** Logs are read in chunks of this size, so that other work can run in between. */
const CHUNK_BYTES = 256 * 1024;
/** The limit for all messages together. Most texts take one byte per character, and none takes more than two. */
const MAX_KEPT_CHARS = getHeapStatistics().heap_size_limit / 16;
/** Added for each message, because many short messages take more memory than their text. */
const CHARS_PER_MESSAGE = 100;

export interface LogFile {
  path: string;
  mtimeMs: number;
  size: number;
}

/** A log that has been read, with as much of it as fits into memory. */
class KeptLog {
  /** The messages. Undefined if there was no room for them; every search then reads the log again. */
  parts?: SearchPart[] = [];
  private chars = 0;

  constructor(
    readonly file: LogFile,
    readonly doc: SearchDoc,
  ) {}

  add(part: SearchPart): void {
    if (!this.parts) return;
    const chars = part.normalized.length + CHARS_PER_MESSAGE;
    this.chars += chars;
    keptChars += chars;
    if (keptChars <= MAX_KEPT_CHARS) this.parts.push(part);
    else this.dropParts();
  }

  dropParts(): void {
    keptChars -= this.chars;
    this.chars = 0;
    this.parts = undefined;
  }
}

/** Keyed by log path. */
const keptLogs = new Map<string, KeptLog>();
let keptChars = 0;
const isAlmostFull = () => keptChars > 0.9 * MAX_KEPT_CHARS;

function forget(file: string): void {
  keptLogs.get(file)?.dropParts();
  keptLogs.delete(file);
}

/** Returns undefined if the log has changed since it was read. */
function findKept({ path: file, mtimeMs, size }: LogFile): KeptLog | undefined {
  const kept = keptLogs.get(file);
  return kept?.file.mtimeMs === mtimeMs && kept.file.size === size ? kept : undefined;
}

/**
 * Lists the logs in every folder under the root, without symbolic links. Reads synchronously, because an asynchronous
 * request for a file's status takes several times as long.
 */
export async function listSessionFiles(sessionsRoot: string): Promise<LogFile[]> {
  const yieldIfDue = periodicYield();
  const files: LogFile[] = [];
  const listDir = (dir: string) => ifReadable(() => fs.readdirSync(dir, { withFileTypes: true })) ?? [];
  for (const folder of listDir(sessionsRoot)) {
    if (!folder.isDirectory()) continue;
    const dir = sessionsRoot + path.sep + folder.name;
    for (const entry of listDir(dir)) {
      if (!entry.isFile() || !entry.name.endsWith('.jsonl')) continue;
      const file = dir + path.sep + entry.name;
      const stats = ifReadable(() => fs.statSync(file));
      if (stats) files.push({ path: file, mtimeMs: stats.mtimeMs, size: stats.size });
      await yieldIfDue();
    }
  }
  return files;
}

/** Files and folders that can't be read are left out of the search. */
function ifReadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Returns null if the log can't be read. */
async function readLog(file: LogFile, take: (part: SearchPart) => void): Promise<SearchDoc | null> {
  const parser = new SearchDocParser(file.path, (part) => {
    take(part);
    kept.add(part);
  });
  const kept = new KeptLog(file, parser.doc);
  const isRead = await addLines(parser, file).then(
    () => true,
    () => false,
  );
  if (!isRead || parser.doc.hasSubagentMarker) kept.dropParts();
  forget(file.path);
  if (!isRead) return null;
  keptLogs.set(file.path, kept);
  return parser.doc;
}

async function addLines(parser: SearchDocParser, file: LogFile): Promise<void> {
  const handle = await fsp.open(file.path);
  try {
    const take = (line: string, start: number, end: number) => parser.add(line, start, end);
    await readLines(handle, take, Math.min(CHUNK_BYTES, file.size + 1));
  } finally {
    await handle.close();
  }
}

/** Returns the original text of a message, or an empty text if its log has changed. */
export function readText(file: string, { start, end }: MessagePlace): string {
  return (
    ifReadable(() => {
      const log = fs.openSync(file, 'r');
      try {
        const line = Buffer.alloc(end - start);
        fs.readSync(log, line, 0, line.length, start);
        return textOfLine(line.toString());
      } finally {
        fs.closeSync(log);
      }
    }) ?? ''
  );
}

function forgetMissing(sessionsRoot: string, files: readonly LogFile[]): void {
  const listed = new Set(files.map((file) => file.path));
  for (const file of keptLogs.keys()) if (isUnder(sessionsRoot, file) && !listed.has(file)) forget(file);
}

const isUnder = (root: string, file: string) => file.startsWith(root + path.sep);

/** Receives the messages of one conversation. */
export interface Reader {
  add(parts: readonly SearchPart[]): void;
}

/** Returns false if the log has to be read from disk. */
function readKept(file: LogFile, reader: Reader): boolean {
  const kept = findKept(file);
  if (kept?.parts) reader.add(kept.parts);
  return !!kept?.parts || !!kept?.doc.hasSubagentMarker;
}

/** Returns every conversation, with a reader that has received its messages. The logs of subagents are left out. */
export async function readCorpus<R extends Reader>(
  sessionsRoot: string,
  beginReading: () => R,
): Promise<{ doc: SearchDoc; reader: R }[]> {
  const files = await listSessionFiles(sessionsRoot);
  forgetMissing(sessionsRoot, files);
  const yieldIfDue = periodicYield();
  const logs = files.map((file) => ({ file, reader: beginReading() }));
  const unread: typeof logs = [];
  for (const log of logs) {
    if (!readKept(log.file, log.reader)) unread.push(log);
    await yieldIfDue();
  }
  await inBatches(PARALLEL_READS, unread, ({ file, reader }) => readLog(file, (part) => reader.add([part])));
  return logs.flatMap(({ file, reader }) => {
    const doc = keptLogs.get(file.path)?.doc;
    return doc && !doc.hasSubagentMarker ? { doc, reader } : [];
  });
}

/** Reads as many logs as fit into memory. */
export async function warmCorpus(sessionsRoot: string): Promise<void> {
  await inBatches(PARALLEL_READS, await listSessionFiles(sessionsRoot), async (file) => {
    if (!findKept(file) && !isAlmostFull()) await readLog(file, () => {});
  });
}

/** Finds the log of one conversation. Logs that are still in memory aren't read again. */
export async function findDoc(sessionsRoot: string, harnessSessionId: string): Promise<SearchDoc | null> {
  for (const [file, { doc }] of keptLogs) {
    if (doc.harnessSessionId === harnessSessionId && isUnder(sessionsRoot, file) && fs.existsSync(file)) return doc;
  }
  const files = await listSessionFiles(sessionsRoot);
  const named = files.filter((file) => file.path.endsWith(`_${harnessSessionId}.jsonl`));
  for (const file of named.length > 0 ? named : files) {
    const doc = findKept(file)?.doc ?? (await readLog(file, () => {}));
    if (doc?.harnessSessionId === harnessSessionId) return doc;
  }
  return null;
}
