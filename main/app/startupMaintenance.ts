// The passes over stored data that must end before a page may ask for it. A failing one never ends the start.
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { Dialogs } from '@/shell/contract';
import type { CompositionRoot } from './composition';

const log = createLogger('startupMaintenance');

/** Filling the lists holds the window's content back, so a long time is worth a look. */
const SLOW_INDEX_MS = 2000;

type Stores = Pick<CompositionRoot, 'sessionStore' | 'projectStore' | 'scheduledRunService'>;

export async function runStartupMaintenance(stores: Stores, dialogs: Pick<Dialogs, 'showErrorBox'>): Promise<void> {
  await migrateSessions(stores).catch((error: unknown) => {
    log.error('startup session migration failed:', error);
    return dialogs.showErrorBox(
      'Vexel — Migration Warning',
      'Session migration from legacy data failed. Existing sessions are still available, but some older ' +
        `conversations or tasks may not have been imported.\n\nError: ${errorMessage(error)}`,
    );
  });
  await bootstrapIndex(stores).catch((error: unknown) => log.error('meta index bootstrap failed:', error));
  await sweepRuns(stores).catch((error: unknown) => log.error('orphaned scheduled-run sweep failed:', error));
}

async function migrateSessions({ sessionStore, projectStore }: Stores): Promise<void> {
  await sessionStore.ensureDir();
  await projectStore.migrate().catch((error: unknown) => log.error('projects.json migration failed:', error));
}

async function bootstrapIndex({ sessionStore }: Stores): Promise<void> {
  const startedAt = performance.now();
  await sessionStore.bootstrapIndex();
  const elapsed = performance.now() - startedAt;
  if (elapsed > SLOW_INDEX_MS) log.warn(`meta index bootstrap took ${Math.round(elapsed)}ms`);
}

async function sweepRuns({ scheduledRunService }: Stores): Promise<void> {
  const count = await scheduledRunService.sweepOrphanedRuns();
  if (count > 0) log.info(`orphaned scheduled-run sweep settled ${count} run(s)`);
}
