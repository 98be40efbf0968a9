// Shared by the migrations of stored sessions. Each migration runs once, which a marker file records, and reads and
// writes session files as they are. Nothing else writes sessions while they run.
import { readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as yieldToEventLoop } from 'node:timers/promises';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { isEnoent } from '@/main/core/errors';
import type { Session } from '@/shared/types/session';
import type { RawSession } from '@/shared/types/storedSession';
import { isTooDeep } from '@/shared/utils/tolerant';
import { isRecord } from '@/shared/utils/unknownValues';
import { listSessionFiles } from '../sessionFiles';
import { messagesLast } from '../sessionRecord';

const YIELD_EVERY_N_FILES = 8;

export interface StoredRecord {
  /** Not always named after the record's id: a copy made by hand isn't. */
  file: string;
  /** Undefined if the file can't be read. */
  raw: RawSession | undefined;
}

/** Returns false only if the file is missing. Any other error is thrown. */
export async function fileExists(file: string): Promise<boolean> {
  try {
    await fs.access(file);
    return true;
  } catch (error) {
    if (isEnoent(error)) return false;
    throw error;
  }
}

/** Runs the pass and stores its result in the marker file. If that already exists, returns undefined. */
export async function runOnceGuarded<T extends object>(marker: string, pass: () => Promise<T>): Promise<T | undefined> {
  if (await fileExists(marker)) return undefined;
  const result = await pass();
  await atomicWriteJson(marker, result);
  return result;
}

/** Reads every session file in the folder's order, or only the `named` ones. Only one record is in memory at a time. */
export async function* storedRecords(sessionsDir: string, named?: readonly string[]): AsyncGenerator<StoredRecord> {
  const names = await listSessionFiles(sessionsDir);
  for (const [index, name] of (named ? names.filter((each) => named.includes(each)) : names).entries()) {
    if (index > 0 && index % YIELD_EVERY_N_FILES === 0) await yieldToEventLoop();
    const file = path.join(sessionsDir, name);
    yield { file, raw: readRecord(file) };
  }
}

/** A record that is nested too deeply to be written again counts as unreadable. */
export function readRecord(file: string): RawSession | undefined {
  const value = readJson(file);
  return isRecord(value) && !isTooDeep(value) ? value : undefined;
}

/**
 * Returns undefined if the file is missing, unreadable or not JSON. Reads synchronously: asynchronous reads of
 * thousands of files take ten times as long, and the window waits for them.
 */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}

export const writeRecord = (file: string, record: RawSession | Session): Promise<void> =>
  atomicWriteJson(file, messagesLast(record));
