// Restarts the agent after a change to its MCP configuration, which it reads only at startup. The restart waits for
// running work unless it is forced.
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { RestartOptions, RestartOutcome } from '@/main/sessionProvider/handler/restartGate';
import type { HarnessReloadResult } from '@/shared/mcp/config';

export interface ReloadServices {
  acpHandler: Pick<AcpHandler, 'resetRestartFailures' | 'restart' | 'setPendingRestart' | 'getRestartGeneration'>;
  emit: Emit;
}

/** If the outcome is "busy", the restart takes place after the work, and `AcpHandler` then notifies the page. */
export async function restartHarness(
  { acpHandler, emit }: ReloadServices,
  options?: RestartOptions,
): Promise<RestartOutcome> {
  acpHandler.resetRestartFailures();
  const outcome = await acpHandler.restart(options);
  if (outcome === 'busy') acpHandler.setPendingRestart();
  else emit({ type: 'harnessRestarted', restartGeneration: acpHandler.getRestartGeneration() });
  return outcome;
}

/** Like `restartHarness`, but never rejects: a failure is part of the result, so that the page can show it. */
export async function reloadHarness(services: ReloadServices, options?: RestartOptions): Promise<HarnessReloadResult> {
  try {
    const status = await restartHarness(services, options);
    return { status, restartGeneration: services.acpHandler.getRestartGeneration() };
  } catch (error) {
    return { status: 'failed', error: errorMessage(error) };
  }
}
