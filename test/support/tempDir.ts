// Empty folders for the tests of a file, removed when they are over.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';

const create = () => fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tavrin-test-')));

/** What a test has started may write a last file while it ends. Unlike `rmSync`, this removes that too. */
export const removeDir = (dir: string) => fs.promises.rm(dir, { recursive: true, force: true, maxRetries: 10 });

/** Call it once in a file or block; the answer gives the folder of the running test. */
export function useTempDir(): () => string {
  let dir = '';
  beforeEach(() => {
    dir = create();
  });
  afterEach(() => removeDir(dir));
  return () => dir;
}

/** The same folder for all tests of the file or block. */
export function useSharedTempDir(): () => string {
  let dir = '';
  beforeAll(() => {
    dir = create();
  });
  afterAll(() => removeDir(dir));
  return () => dir;
}
