// Temporary folders for the tests of a file, which are removed after the tests.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';

const create = () => fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tavrin-test-')));

/** Processes that a test started may still write files while they exit. Unlike `rmSync`, this removes those too. */
export const removeDir = (dir: string) => fs.promises.rm(dir, { recursive: true, force: true, maxRetries: 10 });

/** Call this once per file or block. Call the returned function for the folder of the current test. */
export function useTempDir(): () => string {
  let dir = '';
  beforeEach(() => {
    dir = create();
  });
  afterEach(() => removeDir(dir));
  return () => dir;
}

/** Uses the same folder for all tests of the file or block. */
export function useSharedTempDir(): () => string {
  let dir = '';
  beforeAll(() => {
    dir = create();
  });
  afterAll(() => removeDir(dir));
  return () => dir;
}
