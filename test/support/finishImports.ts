// Waits at the end of each test file for the imports that are still running, because the next file runs in the same
// worker. Vitest would apply that file's mocks to them, and not to the file itself.
import { afterAll, vi } from 'vitest';

afterAll(async () => {
  await vi.dynamicImportSettled();
  // Vitest then closes the window, which waits for the timers that are started meanwhile. A query that finishes in this
  // moment would start one of five minutes.
  vi.stubGlobal('setTimeout', () => 0);
});
