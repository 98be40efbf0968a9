// Reading session files: a whole record, its stored text, or only what the lists show of it.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import { isEnoent, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isSessionId, type Session, type SessionMeta } from '@/shared/types/session';
import { type RawSession, readListedSession, readSession } from '@/shared/types/storedSession';
import { isRecord } from '@/shared/utils/unknownValues';

const log = createLogger('sessionStore');

export const SESSION_HEAD_BYTES = 4096;
/** So many files are read before other work gets its turn. */
const READ_BATCH = 500;

const MESSAGES_KEY = Buffer.from('"messages"');
const SPACE = 0x20;
const COMMA = 0x2c;
const CLOSING_BRACE = 0x7d;

/** Their names. Markers and files that are being written lie beside them. */
export async function listSessionFiles(sessionsDir: string): Promise<string[]> {
  return (await fsp.readdir(sessionsDir)).filter((name) => name.endsWith('.json') && !/^[_.]/.test(name));
}

/**
 * A session is found under its file's name, whatever id the record holds: that of a copy made by hand is another
 * session's, and some old records hold two.
 */
const idOfFile = (file: string): string => path.basename(file, '.json');

/** Null for a file that is missing or cannot be read. `lastSeen` stands in for one that the disk does not give. */
export async function readSessionFile(file: string, lastSeen?: Session): Promise<Session | null> {
  try {
    const raw = JSON.parse(await fsp.readFile(file, 'utf8')) as RawSession;
    const id = idOfFile(file);
    if (isSessionId(id)) raw.id = id;
    return readSession(raw);
  } catch (error) {
    if (isEnoent(error)) return null;
    log.error({ file: path.basename(file) }, 'session could not be read:', loggedMessage(error));
    return (isRecord(error) && 'syscall' in error && lastSeen) || null;
  }
}

/** Null only for a file that is missing. */
export async function readSessionText(file: string): Promise<string | null> {
  try {
    return await fsp.readFile(file, 'utf8');
  } catch (error) {
    if (isEnoent(error)) return null;
    throw error;
  }
}

/** An old board entry holds no conversation of its own, but names the file of the one it belongs to. */
export function conversationIdOfStub(text: string): string | undefined {
  const { messages, acpSessionId } = parseRecord(text) ?? {};
  return Array.isArray(messages) && messages.length === 0 && isSessionId(acpSessionId) ? acpSessionId : undefined;
}

function parseRecord(text: string): RawSession | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The metas of the named files, in their order. One file is open at a time, however many there are; those that cannot
 * be read are left out and counted in the log.
 */
export async function readMetas(dir: string, names: readonly string[]): Promise<SessionMeta[]> {
  const buffer = Buffer.allocUnsafe(SESSION_HEAD_BYTES);
  const metas: SessionMeta[] = [];
  let unreadable = 0;
  for (const [index, name] of names.entries()) {
    if (index % READ_BATCH === READ_BATCH - 1) await nextTurnOfLoop();
    try {
      const meta = extractMetaFromFile(`${dir}${path.sep}${name}`, buffer);
      const id = idOfFile(name);
      if (!meta || !isSessionId(id)) continue;
      meta.id = id;
      metas.push(meta);
    } catch (error) {
      if (!isEnoent(error)) unreadable++;
    }
  }
  if (unreadable > 0) log.warn({ unreadable }, 'session files that could not be read were left out');
  return metas;
}

/**
 * Reads without waiting: for a few kilobytes, handing the work to another thread and back costs several times the read
 * itself.
 */
function extractMetaFromFile(file: string, buffer: Buffer): SessionMeta | undefined {
  const head = readHead(file, buffer);
  // Where there is none before the conversation, what follows it may say that the session runs elsewhere.
  const raw = head && 'environment' in head ? head : (JSON.parse(fs.readFileSync(file, 'utf8')) as RawSession);
  return readListedSession(raw);
}

/** Closes the record where its conversation begins, when that is within the first bytes. */
function readHead(file: string, head: Buffer): RawSession | undefined {
  const descriptor = fs.openSync(file, 'r');
  let length: number;
  try {
    length = fs.readSync(descriptor, head, 0, head.length, 0);
  } finally {
    fs.closeSync(descriptor);
  }
  const key = head.indexOf(MESSAGES_KEY);
  // Behind the length stands what was read before.
  if (key < 0 || key + MESSAGES_KEY.length > length) return undefined;
  let end = key - 1;
  while (end > 0 && (head[end]! <= SPACE || head[end] === COMMA)) end--;
  head[end + 1] = CLOSING_BRACE;
  return parseRecord(head.toString('utf8', 0, end + 2));
}
