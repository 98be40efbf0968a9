// The agent's own session logs: where they are, how a line is read, and the only records that the application adds (a
// title and a permission mode). The agent owns the files and may append to them at any time.
import { randomUUID } from 'node:crypto';
import type { Stats } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import { PERMISSION_MODE_RECORD } from '@/shared/acp/sessionLog';
import { harnessSessionsDir, resolveBaseDirs } from '@/shared/constants/paths';
import type { PermissionMode, Session } from '@/shared/types/session';
import { LOGGED_STOP_REASONS, type LoggedStopReason } from '@/shared/types/transcript';
import { asEpochMs } from '@/shared/utils/timestamps';
import { isTooDeep } from '@/shared/utils/tolerant';
import { asText, isRecord } from '@/shared/utils/unknownValues';

/** How much of the end of a log is read to find its last line. */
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

/**
 * Lists the logs of a working directory, without symbolic links. `isWanted` filters by name, so that the size and time
 * of the other files don't have to be read.
 */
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

/**
 * Whether anything has been said in the conversation. The agent assigns an id before there is a log, and can't resume a
 * conversation without one.
 */
export const hasBegun = async (session: Session | null, cwd: string, acpSessionId: string): Promise<boolean> =>
  session?.messages.some(({ role }) => role === 'assistant') ||
  (await resolveCliSessionPath(cwd, acpSessionId)) !== null;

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

/** How the agent begins a record. Inside a string, the quotes would be escaped. */
const RECORD_START = '{"type":"';

/** A line can contain two records, if the first was cut off by a full disk or a kill. The last one is then complete. */
export function parseLastRecord(line: string): unknown {
  for (let start = 0; start >= 0; start = line.indexOf(RECORD_START, start + 1)) {
    try {
      return JSON.parse(line.slice(start));
    } catch {
      // This record is cut off, or `start` is inside another one.
    }
  }
  return undefined;
}

/**
 * Parses one line of a log. Returns null if the line is not JSON (it may still be being written), is nested too deeply,
 * or has no type or time.
 */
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

/** Returns the log as stored on disk, or null if there is none or it can't be read. */
export async function readCliSessionJsonlRaw(
  cwd: string,
  acpSessionId: string,
  sessionsRoot?: string,
): Promise<Uint8Array | null> {
  const file = await resolveCliSessionPath(cwd, acpSessionId, sessionsRoot);
  return file === null ? null : fs.readFile(file).catch(() => null);
}

/** Adds a title to the log of a session, if there is a log. The agent must not have the session open. */
export const appendCliSessionInfo = (
  cwd: string,
  acpSessionId: string,
  title: string,
  sessionsRoot?: string,
): Promise<void> => appendRecord(cwd, acpSessionId, 'session_info', { name: title }, sessionsRoot);

/** Like `appendCliSessionInfo`, for the permission mode in which the agent continues. */
export const appendPermissionMode = (cwd: string, acpSessionId: string, mode: PermissionMode): Promise<void> =>
  appendRecord(cwd, acpSessionId, 'custom', { customType: PERMISSION_MODE_RECORD, data: { mode } });

function appendRecord(
  cwd: string,
  acpSessionId: string,
  type: string,
  fields: Record<string, unknown>,
  sessionsRoot?: string,
): Promise<void> {
  // The file is looked up inside the queue, so that the later of two records is always written last.
  return logLocks.enqueue(path.join(cliSessionDir(cwd, sessionsRoot), acpSessionId), async () => {
    const file = await resolveCliSessionPath(cwd, acpSessionId, sessionsRoot);
    if (file) await appendLine(file, type, fields);
  });
}

async function appendLine(file: string, type: string, fields: Record<string, unknown>): Promise<void> {
  let handle: fs.FileHandle;
  try {
    // Don't use "a+", which would create the log again if the agent has just removed it.
    handle = await fs.open(file, fs.constants.O_RDWR | fs.constants.O_APPEND);
  } catch (error) {
    if (isEnoent(error)) return;
    throw error;
  }
  try {
    const tail = await readTail(handle);
    const line = {
      type,
      id: randomUUID().slice(0, 8),
      parentId: idOfLastLine(tail),
      timestamp: new Date().toISOString(),
      ...fields,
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
