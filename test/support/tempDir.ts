// Empty folders for the tests of a file, removed when they are over.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest';

const create = () => fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tavrin-test-')));
const remove = (dir: string) => fs.rmSync(dir, { recursive: true, force: true });

/** Call it once in a file or block; the answer gives the folder of the running test. */
export function useTempDir(): () => string {
  let dir = '';
  beforeEach(() => {
    dir = create();
  });
  afterEach(() => remove(dir));
  return () => dir;
}

/** The same folder for all tests of the file or block. */
export function useSharedTempDir(): () => string {
  let dir = '';
  beforeAll(() => {
    dir = create();
  });
  afterAll(() => remove(dir));
  return () => dir;
}
