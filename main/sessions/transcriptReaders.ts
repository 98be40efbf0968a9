// Reads and parses the harness's log of a session. The last few parses are kept, so that going back and forth between
// conversations does not parse long logs again.
import fs from 'node:fs/promises';
import { resolveCliSessionPath, type HarnessLogEvent } from './harnessLog';
import { buildSession, emptyParsedSession, readEvents, type ParsedSession } from './parseSessionLog';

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
 * Reads and parses piece by piece, so that a long log keeps nothing else waiting. `bytes` is the length of the text as
 * it was understood: other than the file's when that is no valid UTF-8.
 */
async function readLog(handle: fs.FileHandle): Promise<{ events: HarnessLogEvent[]; bytes: number }> {
  const events: HarnessLogEvent[] = [];
  let bytes = 0;
  let buffer = Buffer.allocUnsafe(PIECE_BYTES);
  let filled = 0;
  for (;;) {
    if (filled === buffer.length) buffer = Buffer.concat([buffer], buffer.length * 2);
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled);
    filled += bytesRead;
    // Whole lines only: the last one may go on in the next piece.
    const end = bytesRead === 0 ? filled : buffer.lastIndexOf(NEWLINE, filled - 1) + 1;
    const text = buffer.toString('utf8', 0, end);
    bytes += Buffer.byteLength(text);
    readEvents(text, events);
    if (bytesRead === 0) return { events, bytes };
    buffer.copyWithin(0, end, filled);
    filled -= end;
  }
}

/** The parsed log of a session on this machine; empty when there is none. Others get the same object: never change it. */
export async function readCliSessionMessagesAsync(cwd: string, acpSessionId: string, sessionsRoot?: string): Promise<ParsedSession> {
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
    const { events, bytes } = await readLog(handle);
    const after = await handle.stat();
    const parsed = buildSession(events);
    // A log that grew meanwhile, or was cut in the middle of a character, has more to say at the next read.
    const whole = after.mtimeMs === before.mtimeMs && after.size === before.size && after.size === bytes;
    if (whole) cachePut(file, { mtimeMs: after.mtimeMs, size: after.size, parsed });
    return parsed;
  } catch {
    // The stored messages stand in for a log that cannot be read.
    return emptyParsedSession();
  } finally {
    await handle?.close().catch(() => {});
  }
}
