// The harness reads its MCP file once, at its start: a change reaches it by a restart, which waits for running work
// unless it is forced.
import type { Emit } from '@/bridge/events';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { RestartOutcome } from '@/main/sessionProvider/handler/restartGate';
import type { HarnessReloadResult } from '@/shared/mcp/config';

export interface ReloadServices {
  acpHandler: Pick<AcpHandler, 'resetRestartFailures' | 'restart' | 'setPendingRestart' | 'getRestartGeneration'>;
  emit: Emit;
}

/** After "busy" the restart happens when the work has ended, and `AcpHandler` tells the page then. */
export async function restartHarness({ acpHandler, emit }: ReloadServices, force = false): Promise<RestartOutcome> {
  acpHandler.resetRestartFailures();
  const outcome = await acpHandler.restart({ force });
  if (outcome === 'busy') acpHandler.setPendingRestart();
  else emit({ type: 'harnessRestarted', restartGeneration: acpHandler.getRestartGeneration() });
  return outcome;
}

export const toReloadResult = (status: RestartOutcome, { acpHandler }: ReloadServices): HarnessReloadResult => ({
  status,
  restartGeneration: acpHandler.getRestartGeneration(),
});
