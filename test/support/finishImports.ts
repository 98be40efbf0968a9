// Waits at the end of each test file for the imports that are still running, because the next file runs in the same
// worker. Vitest would apply that file's mocks to them, and not to the file itself.
import { afterAll, vi } from 'vitest';

afterAll(() => vi.dynamicImportSettled());
