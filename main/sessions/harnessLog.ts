// The harness's own session logs: where they lie, what one line says, and the one kind of line that is added here.
// The harness owns the files and appends to them at any time.
import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { harnessSessionsDir, resolveBaseDirs } from '@/shared/constants/paths';
import { LOGGED_STOP_REASONS, type LoggedStopReason } from '@/shared/types/transcript';
import { asEpochMs } from '@/shared/utils/timestamps';
import { isTooDeep } from '@/shared/utils/tolerant';
import { asText, isRecord } from '@/shared/utils/unknownValues';

/** So much of a log's end is searched for its last line. */
const TAIL_BYTES = 65_536;

const logLocks = new KeyedWriteQueue();

export function harnessSessionsRoot(): string {
  const home = process.env.HOME || process.env.USERPROFILE || '~';
  return harnessSessionsDir(resolveBaseDirs(home, process.env).harnessConfigDir);
}

/** The name of the folder that holds the logs of all sessions in a working directory. */
export const encodeCwdDir = (cwd: string): string => `--${cwd.replace(/^[\\/]/, '').replace(/[\\/:]/g, '-')}--`;

const cliSessionDir = (cwd: string, sessionsRoot = harnessSessionsRoot()): string =>
  path.join(sessionsRoot, encodeCwdDir(cwd));

/** The logs of a working directory; a link is none. `isWanted` chooses by name, before any file is looked at. */
export async function listCliSessionJsonlFiles(
  cwd: string,
  sessionsRoot?: string,
  isWanted = (name: string) => name.endsWith('.jsonl'),
): Promise<{ path: string; stats: Stats }[]> {
  const dir = cliSessionDir(cwd, sessionsRoot);
  const names = await fs.readdir(dir).catch((): string[] => []);
  const found: { path: string; stats: Stats }[] = [];
  for (const name of names.filter(isWanted)) {
    const file = path.join(dir, name);
    const stats = await fs.lstat(file).catch(() => undefined);
    if (stats?.isFile()) found.push({ path: file, stats });
  }
  return found;
}

export async function resolveCliSessionPath(
  cwd: string,
  acpSessionId: string,
  sessionsRoot?: string,
): Promise<string | null> {
  const fileName = `${acpSessionId}.jsonl`;
  const isOfSession = (name: string) => name === fileName || name.endsWith(`_${fileName}`);
  const [first] = await listCliSessionJsonlFiles(cwd, sessionsRoot, isOfSession);
  return first?.path ?? null;
}

// ---- Lines

export interface HarnessMessage {
  role: string;
  content: unknown[];
  toolCallId?: string;
  toolName?: string;
  details?: Record<string, unknown>;
  isError?: boolean;
  errorMessage?: string;
  stopReason?: LoggedStopReason;
  requestedModel?: string;
  responseModel?: string;
  timestamp?: number;
}

export interface HarnessLogEvent {
  type: string;
  timestamp: string;
  /** The timestamp in epoch milliseconds. */
  time: number;
  id?: string;
  parentId?: string;
  message?: HarnessMessage;
  sessionId?: string;
  cwd?: string;
  name?: string;
  provider?: string;
  modelId?: string;
  customType?: string;
  data?: unknown;
  tokensBefore?: number;
}

const readMessage = (raw: Record<string, unknown>, role: string): HarnessMessage => ({
  role,
  content: Array.isArray(raw.content) ? raw.content : [],
  toolCallId: asText(raw.toolCallId),
  toolName: asText(raw.toolName),
  details: isRecord(raw.details) ? raw.details : undefined,
  isError: typeof raw.isError === 'boolean' ? raw.isError : undefined,
  errorMessage: asText(raw.errorMessage),
  stopReason: LOGGED_STOP_REASONS.find((known) => known === raw.stopReason),
  requestedModel: asText(raw.model),
  responseModel: asText(raw.responseModel),
  timestamp: asEpochMs(raw.timestamp),
});

/** How the harness begins a record. Within a text the quotes would be escaped. */
const RECORD_START = '{"type":"';

/** A full disk or a kill can cut a record off; then the harness puts the next one, which is whole, on the same line. */
export function parseLastRecord(line: string): unknown {
  for (let start = 0; start >= 0; start = line.indexOf(RECORD_START, start + 1)) {
    try {
      return JSON.parse(line.slice(start));
    } catch {
      // It is cut off, or begins within another.
    }
  }
  return undefined;
}

/** One line of a log; null for a line that is too deep, no JSON, or without type or time, as while it is written. */
export function parseEvent(line: string): HarnessLogEvent | null {
  const raw = parseLastRecord(line);
  if (!isRecord(raw) || typeof raw.type !== 'string' || typeof raw.timestamp !== 'string') return null;
  const time = Date.parse(raw.timestamp);
  if (Number.isNaN(time) || isTooDeep(raw)) return null;
  const { type, timestamp, message } = raw as { type: string; timestamp: string; message: unknown };
  const event: HarnessLogEvent = {
    type,
    timestamp,
    time,
    id: asText(raw.id),
    parentId: asText(raw.parentId),
    message: isRecord(message) && typeof message.role === 'string' ? readMessage(message, message.role) : undefined,
  };
  switch (type) {
    case 'session':
      return { ...event, sessionId: event.id, cwd: asText(raw.cwd) };
    case 'session_info':
      return { ...event, name: asText(raw.name) };
    case 'model_change':
      return { ...event, provider: asText(raw.provider), modelId: asText(raw.modelId) };
    case 'custom':
      return { ...event, customType: asText(raw.customType), data: raw.data };
    case 'compaction':
      return { ...event, tokensBefore: Number.isFinite(raw.tokensBefore) ? (raw.tokensBefore as number) : undefined };
    default:
      return event;
  }
}

// ---- Whole logs

/** The log as it lies on the disk; null when there is none or it cannot be read. */
export async function readCliSessionJsonlRaw(
  cwd: string,
  acpSessionId: string,
  sessionsRoot?: string,
): Promise<Uint8Array | null> {
  const file = await resolveCliSessionPath(cwd, acpSessionId, sessionsRoot);
  return file === null ? null : fs.readFile(file).catch(() => null);
}

/** Adds a title to the log of a session that the harness has not open; without a log nothing is written. */
export function appendCliSessionInfo(
  cwd: string,
  acpSessionId: string,
  title: string,
  sessionsRoot?: string,
): Promise<void> {
  // Looking for the file is part of the queued work: of two titles the later one must come last.
  return logLocks.enqueue(path.join(cliSessionDir(cwd, sessionsRoot), acpSessionId), async () => {
    const file = await resolveCliSessionPath(cwd, acpSessionId, sessionsRoot);
    if (file) await appendTitle(file, title);
  });
}

async function appendTitle(file: string, title: string): Promise<void> {
  let handle: fs.FileHandle;
  try {
    // Not "a+": that would create a log that the harness removed meanwhile.
    handle = await fs.open(file, fs.constants.O_RDWR | fs.constants.O_APPEND);
  } catch (error) {
    if (isEnoent(error)) return;
    throw error;
  }
  try {
    const tail = await readTail(handle);
    const line = {
      type: 'session_info',
      id: randomUUID().slice(0, 8),
      parentId: idOfLastLine(tail),
      timestamp: new Date().toISOString(),
      name: title,
    };
    await handle.appendFile(`${tail.endsWith('\n') ? '' : '\n'}${JSON.stringify(line)}\n`);
  } finally {
    await handle.close();
  }
}

async function readTail(handle: fs.FileHandle): Promise<string> {
  const { size } = await handle.stat();
  const tail = Buffer.alloc(Math.min(size, TAIL_BYTES));
  let length = 0;
  while (length < tail.length) {
    const { bytesRead } = await handle.read(tail, length, tail.length - length, size - tail.length + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return tail.toString('utf8', 0, length);
}

function idOfLastLine(tail: string): string | undefined {
  const text = tail.trimEnd();
  try {
    const last: unknown = JSON.parse(text.slice(text.lastIndexOf('\n') + 1));
    return isRecord(last) && typeof last.id === 'string' ? last.id : undefined;
  } catch {
    return undefined;
  }
}
