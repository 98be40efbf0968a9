// What the sidebars with an archive share: which sessions are in it, and how they are deleted.
import { useMemo, useState } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionScope } from '@/ui/foundation/session/modeSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import type { WorktreeChoices } from './ArchiveDialogs';

export type SessionSidebarViewModel = ReturnType<typeof useSessionSidebar>;

/** One deletion at a time; a failure is told. */
function useDeletion(failure: string) {
  const [isBusy, setBusy] = useState(false);
  async function run(work: () => Promise<void>): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    try {
      await work();
    } catch (error) {
      showToast('error', (error instanceof Error && error.message) || failure);
    } finally {
      setBusy(false);
    }
  }
  return [isBusy, run] as const;
}

/** Of the sessions that the sidebar lists. They are those of the chosen project, or with a global archive of all. */
export function useSessionSidebar(sessions: readonly SessionMeta[], archiveScope: 'active' | 'global' = 'active') {
  const scope = useSessionScope();
  const filter = useSessionUiStore((state) => state.activeProject);
  const projectId = archiveScope === 'global' || filter.view === 'all' ? undefined : filter.projectId;
  const archivedSessions = useMemo(
    () => sortSessionsPinnedFirst(sessions.filter(({ archived }) => archived)),
    [sessions],
  );

  const [deleteDialogSession, setDeleteDialogSession] = useState<SessionMeta>();
  const [deletingSession, runDelete] = useDeletion('Failed to delete session');
  const [clearArchiveDialogOpen, setClearArchiveDialogOpen] = useState(false);
  const [clearingArchive, runClear] = useDeletion('Failed to clear archive');

  // The selection needs no care here: another session takes the place of one that has left the lists.
  return {
    archivedSessions,
    archiveIsGlobal: projectId === undefined,

    deleteDialogSession,
    setDeleteDialogSession,
    deletingSession,
    confirmDeleteSession(deleteWorktree: boolean): void {
      if (!deleteDialogSession) return;
      const { id, projectId: ownProjectId } = deleteDialogSession;
      setDeleteDialogSession(undefined);
      void runDelete(() => ipc.deleteSession(ownProjectId, id, { deleteWorktree }));
    },

    clearArchiveDialogOpen,
    setClearArchiveDialogOpen,
    clearingArchive,
    confirmClearArchive(deleteWorktreesById: WorktreeChoices): void {
      if (!clearArchiveDialogOpen) return;
      setClearArchiveDialogOpen(false);
      void runClear(async () => {
        const { clearArchivedSessions } = useSessionDataStore.getState();
        const count = await clearArchivedSessions(projectId, scope, { deleteWorktreesById });
        if (count === 0) showToast('error', 'No archived items were deleted.');
      });
    },
  };
}
