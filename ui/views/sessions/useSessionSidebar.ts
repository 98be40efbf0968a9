// What the sidebars with an archive share: the archived sessions, and deleting them.
import { useMemo, useState } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { ipc } from '@/ui/foundation/ipc';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useSessionScope } from '@/ui/foundation/session/modeSession';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import type { WorktreeChoices } from './ArchiveDialogs';

export type SessionSidebarViewModel = ReturnType<typeof useSessionSidebar>;

/** Runs one deletion at a time. Announces its success, and shows an error if it fails. */
function useDeletion(failure: string) {
  const [isBusy, setBusy] = useState(false);
  async function run(work: () => Promise<void>): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    try {
      await work();
      announce('Deleted');
    } catch (error) {
      showToast('error', (error instanceof Error && error.message) || failure);
    } finally {
      setBusy(false);
    }
  }
  return [isBusy, run] as const;
}

/** `sessions` are the ones in the sidebar: those of the chosen project, or of all projects if the archive is global. */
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

  // Don't change the selection here: `useModeSelectionGuard` replaces a session that has left the lists.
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
      // Then the session that replaces the one on screen belongs to the same project, and so does the user's next prompt.
      if (scope === 'code' && useCodeSessionStore.getState().activeSessionId === id)
        useSessionUiStore.getState().setActiveProject({ view: 'project', projectId: ownProjectId });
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
        if (count === 0) throw new Error('No archived items were deleted.');
      });
    },
  };
}
