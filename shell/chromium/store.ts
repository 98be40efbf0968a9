// Stores small values across restarts, in a JSON file.
import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import { rename, rm, statfs, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { needsFlush } from '@/shared/utils/fileSystems';
import type { KeyValueStore } from '../contract';

export class FileStore implements KeyValueStore {
  private values?: Map<string, unknown>;
  private writing: Promise<void> = Promise.resolve();

  /**
   * `file` is a function that is called on first use, because the user-data directory may be set after this store is
   * created.
   */
  constructor(private readonly file: () => string) {}

  get(key: string): unknown {
    return this.load().get(key);
  }

  set(key: string, value: unknown): Promise<void> {
    const values = this.load();
    if (value === undefined) values.delete(key);
    else values.set(key, value);
    const write = this.writing.then(() => this.write());
    // The caller handles the error; the next write continues anyway.
    this.writing = write.catch(() => {});
    return write;
  }

  /** Resolves when all values that were set so far are on disk. */
  settled(): Promise<void> {
    return this.writing;
  }

  private load(): Map<string, unknown> {
    this.values ??= read(this.file());
    return this.values;
  }

  private async write(): Promise<void> {
    const file = this.file();
    // Always use the same name, so that the next write replaces what a killed one has left behind.
    const temporary = `${file}.tmp`;
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    try {
      const fileSystem = await statfs(dirname(file)).catch(() => undefined);
      const text = `${JSON.stringify(Object.fromEntries(this.load()), null, 2)}\n`;
      await writeFile(temporary, text, { mode: 0o600, flush: needsFlush(fileSystem?.type) });
      await rename(temporary, file);
    } catch (error) {
      await rm(temporary, { force: true });
      throw error;
    }
  }
}

function read(file: string): Map<string, unknown> {
  try {
    const values: unknown = JSON.parse(readFileSync(file, 'utf8'));
    if (typeof values === 'object' && values !== null && !Array.isArray(values)) return new Map(Object.entries(values));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map();
  }
  // If the file is damaged, keep it under another name and start with an empty store.
  try {
    renameSync(file, `${file}.broken`);
  } catch {
    // The next write then replaces the damaged file.
  }
  return new Map();
}
