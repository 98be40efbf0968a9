// The page's UI state that survives a restart, such as which panels were open and which notices were shown.
import fs from 'node:fs';
import path from 'node:path';
import { type UiState, uiStateSchema } from '@/shared/types/uiState';
import { isRecord } from '@/shared/utils/unknownValues';
import { atomicWriteFileSync } from './atomicWrite';
import { notStored } from './errors';
import { makePrivateDirSync } from './privateFiles';

export class UiStateStore {
  /** Everything in the file, including keys from other versions of the application. */
  private readonly raw: Record<string, unknown>;

  /** Reads the file only once. A file that can't be read counts as empty. */
  constructor(private readonly filePath: string) {
    this.raw = readRecord(filePath);
  }

  /** Returns the known keys. Missing or invalid ones have their defaults. */
  getState(): UiState {
    return uiStateSchema.parse(this.raw);
  }

  /** When this returns, the value is in the file. If it throws, nothing has changed. Callers validate the value. */
  setState(key: string, value: unknown): void {
    const had = Object.hasOwn(this.raw, key);
    const previous = this.raw[key];
    this.raw[key] = value;
    try {
      try {
        makePrivateDirSync(path.dirname(this.filePath));
      } catch {
        // If the folder could not be created, the write below fails too, and its error says why.
      }
      atomicWriteFileSync(this.filePath, JSON.stringify(this.raw, null, 2));
    } catch (cause) {
      if (had) this.raw[key] = previous;
      else delete this.raw[key];
      throw notStored("The window's layout", cause);
    }
  }
}

function readRecord(file: string): Record<string, unknown> {
  try {
    const parsed: unknown = JSON.parse(fs.readFileSync(file, 'utf8'));
    if (isRecord(parsed)) return parsed;
  } catch {
    // The page starts with the defaults.
  }
  return {};
}
