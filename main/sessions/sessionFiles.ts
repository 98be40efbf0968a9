// Reads session files: a whole record, its stored text, or only what the lists show of it.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { isEnoent, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isSessionId, type Session, type SessionMeta } from '@/shared/types/session';
import { type RawSession, readListedSession, readSession } from '@/shared/types/storedSession';
import { isRecord } from '@/shared/utils/unknownValues';

const log = createLogger('sessionStore');

export const SESSION_HEAD_BYTES = 4096;
/** How many files are read before other work can run. */
const READ_BATCH = 500;

const MESSAGES_KEY = Buffer.from('"messages"');
const SPACE = 0x20;
const COMMA = 0x2c;
const CLOSING_BRACE = 0x7d;

/** Returns the files' names, without the markers and unfinished files in the same folder. */
export async function listSessionFiles(sessionsDir: string): Promise<string[]> {
  return (await fsp.readdir(sessionsDir)).filter((name) => name.endsWith('.json') && !/^[_.]/.test(name));
}

/** A damaged file is kept under a name that begins like this, next to the one that replaces it. */
const damagedPrefix = (name: string): string => `${name}.damaged-`;

/** Returns the names of the damaged files that were kept: those of one session, or all. */
export async function listDamagedFiles(sessionsDir: string, id = ''): Promise<string[]> {
  const names = await fsp.readdir(sessionsDir).catch((): string[] => []);
  return names.filter((name) =>
    id ? name.startsWith(damagedPrefix(`${id}.json`)) : name.includes(damagedPrefix('.json')),
  );
}

export async function keepDamagedFile(file: string): Promise<string> {
  const kept = `${damagedPrefix(file)}${Date.now()}`;
  await fsp.copyFile(file, kept, fs.constants.COPYFILE_EXCL);
  return kept;
}

/**
 * The file's name identifies a session, whatever id the record contains: a copy made by hand contains the id of another
 * session, and some old records contain two.
 */
const idOfFile = (file: string): string => path.basename(file, '.json');

/** Returns null if the file is missing or invalid. If the disk can't read an existing file, returns `lastSeen`. */
export async function readSessionFile(file: string, lastSeen?: Session): Promise<Session | null> {
  try {
    const raw: unknown = JSON.parse(await fsp.readFile(file, 'utf8'));
    if (!isRecord(raw)) throw new Error('Not a record.');
    const id = idOfFile(file);
    if (isSessionId(id)) raw.id = id;
    return readSession(raw);
  } catch (error) {
    if (isEnoent(error)) return null;
    log.error({ file: path.basename(file) }, 'session could not be read:', loggedMessage(error));
    return (isRecord(error) && 'syscall' in error && lastSeen) || null;
  }
}

/** Each message begins and ends on a line of its own. Its text can't contain such lines, because it is escaped. */
const MESSAGE_START = /^(?= {4}\{$)/m;
const AFTER_MESSAGE = /(?<=^ {4}\}).*/ms;

/** Returns what can still be read of a damaged file, or undefined if the file is missing, unreadable or intact. */
export async function readDamagedFile(file: string): Promise<RawSession | undefined> {
  const bytes = await fsp.readFile(file).catch(() => undefined);
  if (!bytes || parseRecord(bytes.toString())) return undefined;
  const [, conversation = ''] = bytes.toString().split('\n  "messages": [\n');
  const messages = conversation
    .split(MESSAGE_START)
    .flatMap((message) => parseRecord(message.replace(AFTER_MESSAGE, '')) ?? []);
  return { ...parseHead(bytes, bytes.length), messages };
}

/** Returns null only if the file is missing. */
export async function readSessionText(file: string): Promise<string | null> {
  try {
    return await fsp.readFile(file, 'utf8');
  } catch (error) {
    if (isEnoent(error)) return null;
    throw error;
  }
}

/** An old board entry has no conversation of its own, but contains the id of the session that has it. */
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
 * Returns the metadata of the named files, in the same order. Only one file is open at a time. Files that can't be read
 * are left out, and the log says how many.
 */
export async function readMetas(dir: string, names: readonly string[]): Promise<SessionMeta[]> {
  const buffer = Buffer.allocUnsafe(SESSION_HEAD_BYTES);
  const metas: SessionMeta[] = [];
  let unreadable = 0;
  for (const [index, name] of names.entries()) {
    if (index % READ_BATCH === READ_BATCH - 1) await yieldToEventLoop();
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

/** Reads synchronously, because an asynchronous read of a few kilobytes takes several times as long. */
function extractMetaFromFile(file: string, buffer: Buffer): SessionMeta | undefined {
  const head = readHead(file, buffer);
  // If there is no environment before the conversation, there may be one after it, so the whole file is read.
  const raw = head && 'environment' in head ? head : (JSON.parse(fs.readFileSync(file, 'utf8')) as RawSession);
  return readListedSession(raw);
}

/** Returns the fields before the conversation, if the conversation begins within the first bytes. */
function readHead(file: string, head: Buffer): RawSession | undefined {
  const descriptor = fs.openSync(file, 'r');
  let length: number;
  try {
    length = fs.readSync(descriptor, head, 0, head.length, 0);
  } finally {
    fs.closeSync(descriptor);
  }
  return parseHead(head, length);
}

/** Modifies the buffer. */
function parseHead(head: Buffer, length: number): RawSession | undefined {
  const key = head.indexOf(MESSAGES_KEY);
  // The buffer may be reused: anything after `length` comes from an earlier file.
  if (key < 0 || key + MESSAGES_KEY.length > length) return undefined;
  let end = key - 1;
  while (end > 0 && (head[end]! <= SPACE || head[end] === COMMA)) end--;
  head[end + 1] = CLOSING_BRACE;
  return parseRecord(head.toString('utf8', 0, end + 2));
}
