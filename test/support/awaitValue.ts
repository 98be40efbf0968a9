import { vi } from 'vitest';

/** Waits until there is a value, for as long as `expect.poll` would. */
export const awaitValue = <T>(read: () => T) => vi.waitUntil(read, { timeout: 60_000, interval: 10 });
