// The harness reads its MCP file once, at its start: a change reaches it by a restart, which waits for running work
// unless it is forced.
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { RestartOptions, RestartOutcome } from '@/main/sessionProvider/handler/restartGate';
import type { HarnessReloadResult } from '@/shared/mcp/config';

export interface ReloadServices {
  acpHandler: Pick<AcpHandler, 'resetRestartFailures' | 'restart' | 'setPendingRestart' | 'getRestartGeneration'>;
  emit: Emit;
}

/** After "busy" the restart happens when the work has ended, and `AcpHandler` tells the page then. */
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

/** The same for a page that shows how it went: it never fails. */
export async function reloadHarness(services: ReloadServices, options?: RestartOptions): Promise<HarnessReloadResult> {
  try {
    const status = await restartHarness(services, options);
    return { status, restartGeneration: services.acpHandler.getRestartGeneration() };
  } catch (error) {
    return { status: 'failed', error: errorMessage(error) };
  }
}
