// Asks for confirmation before a project is deleted with everything in it. The dialog is open while it is mounted.
import { useState } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ConfirmContent } from '@/ui/foundation/kit/ConfirmDialog';
import { Dialog, DialogContent } from '@/ui/foundation/kit/Dialog';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { showToast } from '@/ui/foundation/toast';
import { useWorktreeDirt, worktreeWarning } from '../sessions/worktreeDirt';
import type { ProjectRef } from './RenameProjectDialog';

interface DeleteProjectDialogProps {
  project: ProjectRef;
  onConfirm(id: string): Promise<void>;
  /** Closes the dialog. A deletion that is already running continues. */
  onCancel(): void;
}

export function DeleteProjectDialog({ project, onConfirm, onCancel }: DeleteProjectDialogProps) {
  const [isDeleting, setDeleting] = useState(false);
  // The project loses its sessions while it is being deleted, but the warning must not change.
  const [sessions] = useState(() =>
    useSessionDataStore.getState().sessions.filter(({ projectId }) => projectId === project.id),
  );
  const { dirt, isChecking } = useWorktreeDirt(sessions);

  async function confirm() {
    setDeleting(true);
    try {
      await onConfirm(project.id);
      announce('Deleted');
    } catch (error) {
      console.error('[DeleteProjectDialog] deleting the project failed:', loggableError(error));
      showToast('error', 'Failed to delete project. A session file could not be removed. Please try again.');
      setDeleting(false);
    }
  }

  return (
    <Dialog open onOpenChange={onCancel}>
      <DialogContent className="max-w-104">
        <ConfirmContent
          title="Delete project"
          description={
            <>
              Are you sure you want to delete the project{' '}
              <strong className="font-medium text-foreground">{project.label}</strong>? This permanently removes all of
              its sessions (chat, design, and code), their conversations, design artifacts, and git worktrees. Depending
              on the number of sessions, this may take a few moments. This action cannot be undone.
            </>
          }
          alert={worktreeWarning(dirt, 'this project')}
          confirmLabel="Delete project"
          busyLabel="Deleting…"
          confirmVariant="destructive"
          canConfirm={!isChecking}
          isBusy={isDeleting}
          onConfirm={() => void confirm()}
          onCancel={onCancel}
        />
      </DialogContent>
    </Dialog>
  );
}
