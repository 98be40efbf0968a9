// The log of the main process. Every call goes to the console, to `logs/main.log` and to the registered sinks. The file
// and the sinks receive a structured record without file paths; the console receives the original arguments.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { LogFile } from '@/shared/types/telemetry';
import { redactText } from '@/shared/utils/redactPaths';
import { isRecord } from '@/shared/utils/unknownValues';
import { loggedMessage, plainString } from './errors';
import { RotatingFile } from './rotatingFile';

export const LOG_LEVELS = ['error', 'warn', 'info', 'verbose', 'debug', 'silly'] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];

export interface LogRecord {
  /** ISO time in UTC. */
  ts: string;
  level: LogLevel;
  scope: string | null;
  message?: string;
  [property: string]: unknown;
}

export type LogSink = (record: LogRecord) => void;

/**
 * A log call begins with text, or with a record of properties. Pass an error after the text: as the first argument, it
 * would be treated as the record, and its message would be lost.
 */
export type LogCall = (first: string | Record<string, unknown>, ...rest: unknown[]) => void;
export type Logger = Record<LogLevel, LogCall>;

export const MAX_LOG_BYTES = 5 * 1024 * 1024;
const LOG_FILE_NAME = 'main.log';

let logFile: RotatingFile | undefined;
let debugLogging = false;
let sinks: LogSink[] = [];

export function createLogger(scope: string | null): Logger {
  const call =
    (level: LogLevel): LogCall =>
    (...args) =>
      write(scope, level, args);
  return {
    error: call('error'),
    warn: call('warn'),
    info: call('info'),
    verbose: call('verbose'),
    debug: call('debug'),
    silly: call('silly'),
  };
}

/** Starts the log file: `<dir>/logs/main.log`. */
export function setLogDir(dir: string): void {
  logFile?.close();
  logFile = new RotatingFile(path.join(dir, 'logs', LOG_FILE_NAME), { maxBytes: MAX_LOG_BYTES });
}

/** The debug switch of the configuration: the console and the file also receive "debug" and "verbose" lines. */
export function setDebugLogging(enabled: boolean): void {
  debugLogging = enabled;
}

export function isDebugLogging(): boolean {
  return debugLogging;
}

/** Adds a receiver for all records up to level "debug". Returns a function that removes it. */
export function registerLogSink(sink: LogSink): () => void {
  const entry: LogSink = (record) => sink(record);
  sinks = [...sinks, entry];
  return () => {
    sinks = sinks.filter((other) => other !== entry);
  };
}

function passes(level: LogLevel, limit: LogLevel): boolean {
  return LOG_LEVELS.indexOf(level) <= LOG_LEVELS.indexOf(limit);
}

function write(scope: string | null, level: LogLevel, args: unknown[]): void {
  const time = new Date();
  const shown = passes(level, debugLogging ? 'debug' : 'info');
  if (shown) {
    try {
      printToConsole(scope, level, args);
    } catch {
      // A value that can't be printed must not stop the caller.
    }
  }
  const receivers = passes(level, 'debug') ? sinks : [];
  const toFile = shown && logFile !== undefined;
  if (!toFile && receivers.length === 0) return;
  const record = buildLogRecord(time, scope, level, args);
  if (toFile) logFile?.appendLine(JSON.stringify(record));
  for (const sink of receivers) {
    try {
      sink(record);
    } catch {
      // A broken sink must not prevent the others from receiving the record.
    }
  }
}

function splitArgs(args: unknown[]): { props: Record<string, unknown> | undefined; rest: unknown[] } {
  const [first, ...rest] = args;
  return isRecord(first) ? { props: first, rest } : { props: undefined, rest: args };
}

const CONSOLE_METHOD = {
  error: 'error',
  warn: 'warn',
  info: 'info',
  verbose: 'info',
  debug: 'debug',
  silly: 'debug',
} as const;

function printToConsole(scope: string | null, level: LogLevel, args: unknown[]): void {
  const label = scope ? `[${scope}]` : '';
  const { props, rest } = splitArgs(args);
  const pairs = props && Object.entries(props).map(([name, value]) => `${name}=${plainString(value ?? null)}`);
  const head = pairs ? `${label} (${pairs.join(' ')})`.trim() : label;
  console[CONSOLE_METHOD[level]](head, ...rest);
}

export function buildLogRecord(time: Date, scope: string | null, level: LogLevel, args: unknown[]): LogRecord {
  const { props, rest } = splitArgs(args);
  const record: LogRecord = { ts: time.toISOString(), level, scope };
  const message = rest.map(stringifyArg).join(' ');
  if (message !== '') record.message = message;
  if (props) {
    for (const [name, value] of sanitizeProps(props)) {
      if (!Object.hasOwn(record, name)) record[name] = value;
    }
  }
  return record;
}

/** Converts a value to text without file paths. Errors become their stack, and other values JSON if possible. */
export function stringifyArg(value: unknown): string {
  return withoutPaths(argText(value));
}

/** A text that is a path is replaced completely. Within other text, a path is assumed to end at the first space. */
const withoutPaths = (text: string): string => (path.isAbsolute(text) ? '<path>' : redactText(text));

function argText(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    if (value instanceof Error)
      return (value.stack || plainString(value)).replace(value.message, () => loggedMessage(value));
    return JSON.stringify(value) ?? plainString(value);
  } catch {
    return plainString(value);
  }
}

/** Returns the properties as plain JSON values without file paths. Values without a JSON form become text. */
export function sanitizeProps(props: Record<string, unknown>): [string, unknown][] {
  return Object.keys(props).map((name) => {
    let value: unknown;
    try {
      value = props[name];
      const walked = sanitizeValue(value, new Set());
      if (typeof walked === 'object' || typeof walked === 'bigint') JSON.stringify(walked);
      return [name, walked];
    } catch {
      return [name, stringifyArg(value)];
    }
  });
}

function sanitizeValue(value: unknown, parents: Set<object>): unknown {
  if (typeof value === 'string') return withoutPaths(value);
  if (typeof value === 'function' || typeof value === 'symbol' || value instanceof Error) return stringifyArg(value);
  if (typeof value !== 'object' || value === null) return value;
  if (parents.has(value)) throw new Error('The value contains itself.');
  const names = Object.keys(value);
  if (!Array.isArray(value) && names.length === 0) return value;
  parents.add(value);
  const copy = Array.isArray(value)
    ? value.map((item) => sanitizeValue(item, parents))
    : Object.fromEntries(names.map((name) => [name, sanitizeValue((value as Record<string, unknown>)[name], parents)]));
  parents.delete(value);
  return copy;
}

const logsLog = createLogger('logs');

/** Returns the current log files for a bug report. Never throws; files that can't be read are left out. */
export async function readLogDirFiles(logsDir: string): Promise<LogFile[]> {
  let entries;
  try {
    entries = await fs.readdir(logsDir, { withFileTypes: true });
  } catch (error) {
    logsLog.warn({ detail: loggedMessage(error) }, 'log dir unavailable for feedback attachments');
    return [];
  }
  const names = entries
    .filter((entry) => entry.isFile() && /\.(log|jsonl)$/.test(entry.name))
    .map((entry) => entry.name)
    .sort((a, b) => a.localeCompare(b));
  const files: LogFile[] = [];
  for (const filename of names) {
    try {
      files.push({ filename, data: await fs.readFile(path.join(logsDir, filename)) });
    } catch (error) {
      logsLog.warn(
        { detail: `${filename}: ${loggedMessage(error)}` },
        'failed to read log file for feedback attachment',
      );
    }
  }
  return files;
}
