// Reads and parses the harness's log of a session. The last few parses are kept, so that going back and forth between
// conversations does not parse long logs again.
import fs from 'node:fs/promises';
import { resolveCliSessionPath } from './harnessLog';
import { readLines } from './logLines';
import { SessionLogParser, emptyParsedSession, type ParsedSession } from './parseSessionLog';

const MAX_CACHE_ENTRIES = 4;
const MAX_CACHE_SOURCE_BYTES = 128 * 1024 * 1024;

interface CachedParse {
  mtimeMs: number;
  size: number;
  parsed: ParsedSession;
}

/** By log path, the least recently used first. */
const parsedSessionCache = new Map<string, CachedParse>();
let cachedBytes = 0;

function cachePut(file: string, entry: CachedParse): void {
  cacheDrop(file);
  parsedSessionCache.set(file, entry);
  cachedBytes += entry.size;
  for (const oldest of parsedSessionCache.keys()) {
    if (parsedSessionCache.size <= MAX_CACHE_ENTRIES && cachedBytes <= MAX_CACHE_SOURCE_BYTES) return;
    cacheDrop(oldest);
  }
}

function cacheDrop(file: string): void {
  cachedBytes -= parsedSessionCache.get(file)?.size ?? 0;
  parsedSessionCache.delete(file);
}

/** `valid` tells whether the bytes were whole characters. Nothing when the parser could not take the lines. */
async function readLog(
  handle: fs.FileHandle,
  parser: SessionLogParser,
): Promise<{ parsed: ParsedSession; valid: boolean } | undefined> {
  const read = await readLines(handle, (line) => parser.add(line));
  return read && { parsed: parser.finish(), ...read };
}

/** The parsed log of a session on this machine; empty when there is none. Others get the same object: never change it. */
export async function readCliSessionMessagesAsync(
  cwd: string,
  acpSessionId: string,
  sessionsRoot?: string,
): Promise<ParsedSession> {
  let handle: fs.FileHandle | undefined;
  try {
    const file = await resolveCliSessionPath(cwd, acpSessionId, sessionsRoot);
    if (!file) return emptyParsedSession();
    handle = await fs.open(file, 'r');
    const before = await handle.stat();
    const cached = parsedSessionCache.get(file);
    if (cached?.mtimeMs === before.mtimeMs && cached.size === before.size) {
      parsedSessionCache.delete(file);
      parsedSessionCache.set(file, cached);
      return cached.parsed;
    }
    const read = (await readLog(handle, new SessionLogParser())) ?? (await readLog(handle, new SessionLogParser(true)));
    if (!read) return emptyParsedSession();
    const { parsed, valid } = read;
    const after = await handle.stat();
    // A log that grew meanwhile, or was cut in the middle of a character, has more to say at the next read.
    const whole = after.mtimeMs === before.mtimeMs && after.size === before.size && valid;
    if (whole) cachePut(file, { mtimeMs: after.mtimeMs, size: after.size, parsed });
    return parsed;
  } catch {
    // The stored messages stand in for a log that cannot be read.
    return emptyParsedSession();
  } finally {
    await handle?.close().catch(() => {});
  }
}
