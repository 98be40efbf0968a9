// Bounds the wait for a step of the harness whose outcome changes nothing.
import { withDeadline } from '@/main/core/withDeadline';

/** Waits for the step's end, however it ends, but not longer than this. */
export async function settledWithin(timeoutMs: number, step: Promise<unknown> | undefined): Promise<void> {
  await withDeadline(timeoutMs, Promise.resolve(step), 'no answer').catch(() => {});
}
