// Reads and parses the harness's log of a session. The last few parses are kept, so that going back and forth between
// conversations does not parse long logs again.
import { isUtf8 } from 'node:buffer';
import fs from 'node:fs/promises';
import { resolveCliSessionPath } from './harnessLog';
import { SessionLogParser, emptyParsedSession, type ParsedSession } from './parseSessionLog';

const MAX_CACHE_ENTRIES = 4;
const MAX_CACHE_SOURCE_BYTES = 128 * 1024 * 1024;
const PIECE_BYTES = 1024 * 1024;
const NEWLINE = 10;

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

/**
 * Reads and parses piece by piece, so that a long log keeps nothing else waiting. `valid` tells whether the bytes were
 * whole characters. Nothing when the parser could not take the lines.
 */
async function readLog(
  handle: fs.FileHandle,
  parser: SessionLogParser,
): Promise<{ parsed: ParsedSession; valid: boolean } | undefined> {
  let valid = true;
  let buffer = Buffer.allocUnsafe(PIECE_BYTES);
  let filled = 0;
  let position = 0;
  for (;;) {
    if (filled === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2);
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, position);
    const read = buffer.subarray(0, filled + bytesRead);
    // Only whole lines are taken: the last one may go on in the next piece.
    let start = 0;
    for (let end = read.indexOf(NEWLINE, filled); end >= 0; end = read.indexOf(NEWLINE, start)) {
      if (!parser.add(read.toString('utf8', start, end))) return undefined;
      start = end + 1;
    }
    if (bytesRead === 0) {
      if (!parser.add(read.toString('utf8', start))) return undefined;
      return { parsed: parser.finish(), valid: valid && isUtf8(read.subarray(start)) };
    }
    valid &&= isUtf8(read.subarray(0, start));
    read.copyWithin(0, start);
    filled = read.length - start;
    position += bytesRead;
  }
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
