// Restarts the agent after a change to its MCP configuration, which it reads only at startup. The restart waits for
// running work unless it is forced.
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { RestartOptions, RestartOutcome } from '@/main/sessionProvider/handler/restartGate';
import type { HarnessReloadResult } from '@/shared/mcp/config';

export interface ReloadServices {
  acpHandler: Pick<AcpHandler, 'restartGate'>;
  emit: Emit;
}

/** If the outcome is "busy", the restart takes place after the work, and `AcpHandler` then notifies the page. */
export async function restartHarness(
  { acpHandler: { restartGate }, emit }: ReloadServices,
  options?: RestartOptions,
): Promise<RestartOutcome> {
  restartGate.resetRestartFailures();
  const outcome = await restartGate.restart(options);
  if (outcome === 'busy') restartGate.setPendingRestart();
  else emit({ type: 'harnessRestarted', restartGeneration: restartGate.getRestartGeneration() });
  return outcome;
}

/** Like `restartHarness`, but never rejects: a failure is part of the result, so that the page can show it. */
export async function reloadHarness(services: ReloadServices, options?: RestartOptions): Promise<HarnessReloadResult> {
  try {
    const status = await restartHarness(services, options);
    return { status, restartGeneration: services.acpHandler.restartGate.getRestartGeneration() };
  } catch (error) {
    return { status: 'failed', error: errorMessage(error) };
  }
}
