// The logs of every conversation, read once and kept in memory until their files change.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { takingTurns } from '@/main/core/takingTurns';
import { readLines } from '../logLines';
import { type SearchDoc, SearchDocParser } from './searchDoc';

/** So many logs are read at the same time. */
const AT_ONCE = 4;
/** A log is taken in pieces of this size, between which other work gets its turn. */
const PIECE_BYTES = 256 * 1024;

export interface LogFile {
  path: string;
  mtimeMs: number;
  size: number;
}

/** By the logs' paths. */
const docCache = new Map<string, { file: LogFile; doc: SearchDoc }>();

/**
 * The logs in every folder under the root; a link is none. Reads without waiting: for a file's status, handing the
 * work to another thread and back costs several times the work itself.
 */
export async function listSessionFiles(sessionsRoot: string): Promise<LogFile[]> {
  const takeTurns = takingTurns();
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
      await takeTurns();
    }
  }
  return files;
}

/** What cannot be read is not searched. */
function ifReadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Their documents in the same order, without those of files that cannot be read. */
export async function loadDocs(files: readonly LogFile[]): Promise<SearchDoc[]> {
  const isFresh = (file: LogFile) => {
    const known = docCache.get(file.path)?.file;
    return known?.mtimeMs === file.mtimeMs && known.size === file.size;
  };
  await inBatches(
    AT_ONCE,
    files.filter((file) => !isFresh(file)),
    loadDoc,
  );
  return files.flatMap((file) => docCache.get(file.path)?.doc ?? []);
}

async function loadDoc(file: LogFile): Promise<void> {
  const doc = await readDoc(file).catch(() => null);
  if (doc) docCache.set(file.path, { file, doc });
  else docCache.delete(file.path);
}

async function readDoc(file: LogFile): Promise<SearchDoc> {
  const handle = await fsp.open(file.path);
  try {
    const parser = new SearchDocParser(file.path);
    await readLines(
      handle,
      (line) => {
        parser.add(line);
        return true;
      },
      Math.min(PIECE_BYTES, file.size + 1),
    );
    return parser.doc;
  } finally {
    await handle.close();
  }
}

function pruneCache(sessionsRoot: string, files: readonly LogFile[]): void {
  const listed = new Set(files.map((file) => file.path));
  for (const file of docCache.keys()) {
    if (isUnder(sessionsRoot, file) && !listed.has(file)) docCache.delete(file);
  }
}

const isUnder = (root: string, file: string) => file.startsWith(root + path.sep);

/** Every conversation; the logs of subagents are none of their own. */
export async function loadCorpus(sessionsRoot: string): Promise<SearchDoc[]> {
  const files = await listSessionFiles(sessionsRoot);
  pruneCache(sessionsRoot, files);
  return (await loadDocs(files)).filter((doc) => !doc.hasSubagentMarker);
}

/** The log of one conversation; what was read before is not read again. */
export async function findDoc(sessionsRoot: string, harnessSessionId: string): Promise<SearchDoc | null> {
  for (const [file, { doc }] of docCache) {
    if (doc.harnessSessionId === harnessSessionId && isUnder(sessionsRoot, file) && fs.existsSync(file)) return doc;
  }
  const files = await listSessionFiles(sessionsRoot);
  const named = files.filter((file) => file.path.endsWith(`_${harnessSessionId}.jsonl`));
  for (const file of named.length > 0 ? named : files) {
    const [doc] = await loadDocs([file]);
    if (doc?.harnessSessionId === harnessSessionId) return doc;
  }
  return null;
}
