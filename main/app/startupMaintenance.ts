// Checks and migrates the stored data at startup. Everything except the deletion of unused attachments must be complete
// before the page can request the data. If a step fails, startup continues.
import { errorMessage } from '@/main/core/errors';
import { captureException, captureMessage } from '@/main/core/diagnostics/crashReports';
import { createLogger } from '@/main/core/logging';
import type { PathTable } from '@/shared/constants/paths';
import type { Dialogs } from '@/shell/contract';
import type { CompositionRoot } from './composition';

const log = createLogger('startupMaintenance');

/** The window's content isn't shown until the index is complete, so a long time is reported. */
const SLOW_INDEX_MS = 2000;

type MigratedStores = Pick<
  CompositionRoot,
  'sessionStore' | 'projectStore' | 'attachmentBlobStore' | 'unsentPrompts'
> & {
  host: { paths: Pick<PathTable, 'conversationsDir' | 'tasksDir'> };
};
type Stores = MigratedStores & Pick<CompositionRoot, 'scheduledRunService' | 'sessionStatusPolicy'>;

/** Logs a failed step and reports it to the developers. */
const report = (text: string) => (error: unknown) => {
  log.error(text, error);
  captureException(error);
};

export async function runStartupMaintenance(stores: Stores, dialogs: Pick<Dialogs, 'showErrorBox'>): Promise<void> {
  await migrateSessions(stores).catch((error: unknown) => {
    report('startup session migration failed:')(error);
    return dialogs.showErrorBox(
      'Vexel — Migration Warning',
      'Session migration from legacy data failed. Existing sessions are still available, but some older ' +
        `conversations or tasks may not have been imported.\n\nError: ${errorMessage(error)}`,
    );
  });
  await bootstrapIndex(stores).catch(report('meta index bootstrap failed:'));
  await endTurns(stores).catch(report('interrupted turns could not be ended:'));
  await sweepRuns(stores).catch(report('orphaned scheduled-run sweep failed:'));
}

/**
 * The order matters, because each step relies on the earlier ones. Lists and searches can only read the final format.
 */
export async function migrateSessions({
  host,
  sessionStore,
  projectStore,
  attachmentBlobStore,
  unsentPrompts,
}: MigratedStores): Promise<void> {
  await sessionStore.ensureDir();
  await projectStore.migrate().catch(report('projects.json migration failed:'));
  await sessionStore.migrate(host.paths.conversationsDir(), host.paths.tasksDir());
  await sessionStore.reconcileProjectIds();
  await sessionStore.removeShadowShells();
  await sessionStore.mergeCrossLinkedStubs();
  await sessionStore.runSessionFileMigrations(unsentPrompts);
  const rewritten = await sessionStore.migrateAttachmentRefs(attachmentBlobStore);
  if (rewritten > 0) log.info(`attachment-refs migration rewrote ${rewritten} session file(s)`);
}

async function bootstrapIndex({ sessionStore }: Stores): Promise<void> {
  const startedAt = performance.now();
  await sessionStore.bootstrapIndex();
  const elapsed = performance.now() - startedAt;
  if (elapsed <= SLOW_INDEX_MS) return;
  log.warn(`meta index bootstrap took ${Math.round(elapsed)}ms`);
  captureMessage(`session index exceeds 2s (${Math.round(elapsed)}ms)`, 'warning');
}

/** Ends the turns that were running when the application was killed or crashed. */
async function endTurns({ sessionStore, sessionStatusPolicy }: Stores): Promise<void> {
  const interrupted = sessionStore.listMeta().filter(({ status, archived }) => status === 'in-progress' && !archived);
  for (const { id } of interrupted) await sessionStatusPolicy.turnAborted(id);
}

async function sweepRuns({ scheduledRunService }: Stores): Promise<void> {
  const count = await scheduledRunService.sweepOrphanedRuns();
  if (count > 0) log.info(`orphaned scheduled-run sweep settled ${count} run(s)`);
}

/**
 * Deletes unused attachments. Call this before the first page loads. The work begins after that, because it reads every
 * session file. It also waits for the drafts that an earlier version has stored in the page, because they may contain
 * attachments.
 */
export async function sweepBlobs(
  { sessionStore, attachmentBlobStore, unsentPrompts }: MigratedStores,
  loaded: Promise<void>,
): Promise<void> {
  try {
    const start = Promise.all([loaded, unsentPrompts.whenRead]);
    const unsent = () => JSON.stringify(unsentPrompts.list());
    const count = await sessionStore.sweepOrphanedBlobs(attachmentBlobStore, start, unsent);
    if (count > 0) log.info(`attachment blob sweep removed ${count} orphan(s)`);
  } catch (error) {
    report('attachment blob sweep failed:')(error);
  }
}
