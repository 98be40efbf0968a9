// Runs a step of a remote session's lifecycle, and logs its start and its result.
import type { Logger } from '@/main/core/logging';
import { logLifecycle, type RemoteCorrelation } from '../correlation';

export async function lifecycleStep<T>(
  logger: Logger,
  correlation: RemoteCorrelation,
  event: string,
  run: () => Promise<T>,
  describe: (result: T) => Record<string, unknown> = () => ({}),
): Promise<T> {
  logLifecycle(logger, correlation, event);
  try {
    const result = await run();
    logLifecycle(logger, correlation, event, { ok: true, ...describe(result) });
    return result;
  } catch (error) {
    logLifecycle(logger, correlation, event, { ok: false });
    throw error;
  }
}
