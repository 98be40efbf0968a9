// Small values that outlive the process, in one JSON file.
import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { KeyValueStore } from '../contract';

export class FileStore implements KeyValueStore {
  private values?: Map<string, unknown>;
  private writing: Promise<void> = Promise.resolve();

  /** The file is read at the first use, when its folder is settled. */
  constructor(private readonly file: () => string) {}

  get(key: string): unknown {
    return this.load().get(key);
  }

  set(key: string, value: unknown): Promise<void> {
    const values = this.load();
    if (value === undefined) values.delete(key);
    else values.set(key, value);
    const write = this.writing.then(() => this.write());
    // A write that failed is its caller's to hear of; the next one goes on.
    this.writing = write.catch(() => {});
    return write;
  }

  /** Settles when everything that was set so far is on disk. */
  settled(): Promise<void> {
    return this.writing;
  }

  private load(): Map<string, unknown> {
    this.values ??= read(this.file());
    return this.values;
  }

  private async write(): Promise<void> {
    const file = this.file();
    // Always the same name: what a killed write left is replaced by the next.
    const temporary = `${file}.tmp`;
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    try {
      await writeFile(temporary, `${JSON.stringify(Object.fromEntries(this.load()), null, 2)}\n`, { mode: 0o600 });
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
  // Broken: kept aside for whoever wants to look, and begun anew.
  try {
    renameSync(file, `${file}.broken`);
  } catch {
    // Then the next write replaces it.
  }
  return new Map();
}
