// Reads and parses the agent's log of a session. The last few results are cached, so that switching between
// conversations doesn't parse long logs again.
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

/** Keyed by log path, least recently used first. */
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
 * Returns the parsed log of a session on this machine, or an empty one if there is none. The result is shared: never
 * change it.
 */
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
    const parser = new SessionLogParser();
    const isValid = await readLines(handle, (line) => parser.add(line));
    const parsed = parser.finish();
    const after = await handle.stat();
    // Don't cache a log that grew during the read, or that ended in the middle of a character: it isn't complete yet.
    const whole = after.mtimeMs === before.mtimeMs && after.size === before.size && isValid;
    if (whole) cachePut(file, { mtimeMs: after.mtimeMs, size: after.size, parsed });
    return parsed;
  } catch {
    // If the log can't be read, the stored messages are shown instead.
    return emptyParsedSession();
  } finally {
    await handle?.close().catch(() => {});
  }
}
