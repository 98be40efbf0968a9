// Ends the application in a fixed order: live turns are saved, then the agent, its terminals, timers and watches
// stop, then the last writes reach the disk. Whatever fails on the way, the process ends.
import { stopMemoryMonitor } from '@/main/core/diagnostics/memory/memoryMonitor';
import { whenAllWritten } from '@/main/core/keyedWriteQueue';
import { markAppQuitting } from '@/main/core/quitting';
import { withDeadline } from '@/main/core/withDeadline';
import { drainPendingUnsubscribes } from '@/main/workspace/watch/nativeWatch';
import type { CompositionRoot } from './composition';

const WATCHER_DRAIN_TIMEOUT_MS = 1000;
/** Only a disk that no longer answers takes longer, and that must not keep the application open. */
const WRITE_TIMEOUT_MS = 20_000;

type ShutdownStep = () => unknown;

/** Runs the steps one after the other; a failing step never keeps the next from running. */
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
      // The process ends anyway; the next step matters more than this one's trouble.
    }
  }
  await exit(0);
}

/**
 * What has to stop, in this order: the agent first, then what it uses, then timers and watches. Child processes that are
 * left end with this one. Whoever asks once more to quit waits no longer for the agent.
 */
export function shutdownSteps(root: CompositionRoot, { isRepeated = false } = {}): ShutdownStep[] {
  // Once the disk has let one write wait so long, the next ones need not wait again.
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
    () => root.scheduledRunTicker.dispose(),
    () => root.wakeWatcher.dispose(),
    () => root.missedRunsTracker.dispose(),
    () => root.tavrinMcp.dispose(),
    () => root.artifactWatches.stop(),
    () => root.repoStateWatcher.disposeAll(),
    () => root.fileWatcher.disposeAll(),
    () => root.skillsWatcher.stop(),
    () => root.browserViewManager.disposePreviewWatches(),
    // With what the harness still said as it went.
    saveTurns,
    () => written(root.sessionStore.whenWritten(), whenAllWritten()),
    () => drainPendingUnsubscribes(WATCHER_DRAIN_TIMEOUT_MS),
  ];
}
