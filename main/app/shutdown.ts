// Exits the application in a fixed order: running turns are saved, then the agent, its terminals, timers and watches
// are stopped, and then the last writes are completed. The process exits even if a step fails.
import { stopMemoryMonitor } from '@/main/core/diagnostics/memory/memoryMonitor';
import { whenAllWritten } from '@/main/core/keyedWriteQueue';
import { markAppQuitting } from '@/main/core/quitting';
import { withDeadline } from '@/main/core/withDeadline';
import type { CompositionRoot } from './composition';

/** Only a disk that has stopped responding takes longer, and that must not keep the application from exiting. */
const WRITE_TIMEOUT_MS = 20_000;

type ShutdownStep = () => unknown;

/** Runs the steps one after the other, even if one of them fails. */
export async function runGracefulShutdown(
  steps: readonly ShutdownStep[],
  exit: (code: number) => Promise<never>,
): Promise<void> {
  markAppQuitting();
  stopMemoryMonitor();
  for (const step of steps) {
    try {
      await step();
    } catch {
      // The process exits anyway, so the next step matters more than this error.
    }
  }
  await exit(0);
}

/**
 * Returns everything that has to stop, in this order: first the agent, then the services that it uses, then timers and
 * watches. All other child processes end when this process exits. If the user tries to quit a second time, the
 * application no longer waits for the agent.
 */
export function shutdownSteps(root: CompositionRoot, { isRepeated = false } = {}): ShutdownStep[] {
  // If one write has timed out, the following ones don't wait again.
  let writeTimeoutMs = WRITE_TIMEOUT_MS;
  const written = (...writes: Promise<unknown>[]) =>
    withDeadline(writeTimeoutMs, Promise.allSettled(writes), 'no answer').catch(() => {
      writeTimeoutMs = 0;
    });
  const saveTurns = () => written(root.messageSender.saveStreamContexts(true));
  return [
    saveTurns,
    () => isRepeated || root.acpHandler.dispose(),
    () => root.terminalManager.dispose(),
    () => root.ptyManager.dispose(),
    () => root.terminalSessions.dispose(),
    () => root.configManager.dispose(),
    () => root.connectorAuth.dispose(),
    () => root.orgConnectors.dispose(),
    () => root.scheduledRunTicker.dispose(),
    () => root.wakeWatcher.dispose(),
    () => root.missedRunsTracker.dispose(),
    () => root.tavrinMcp.dispose(),
    () => root.artifactWatches.stop(),
    () => root.repoStateWatcher.disposeAll(),
    () => root.fileWatcher.disposeAll(),
    () => root.skillsWatcher.stop(),
    () => root.browserViewManager.disposePreviewWatches(),
    // Save the turns again, with what the agent still streamed while it was stopping.
    saveTurns,
    () => written(root.sessionStore.whenWritten(), root.unsentPrompts.whenWritten(), whenAllWritten()),
  ];
}
