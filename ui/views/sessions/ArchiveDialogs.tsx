// Confirmation dialogs for deleting sessions for good. They warn of unsaved work in the sessions' worktrees.
import { useState } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { counted } from '@/shared/utils/plural';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { ConfirmContent } from '@/ui/foundation/kit/ConfirmDialog';
import { Dialog, DialogContent } from '@/ui/foundation/kit/Dialog';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { LongList } from './LongList';
import { useWorktreeDirt, worktreeWarning } from './worktreeDirt';

/** Whether to delete the worktree of each session. A missing entry means yes. */
export type WorktreeChoices = Record<string, boolean>;

interface WorktreeBoxProps {
  label: string;
  checked: boolean;
  onChange(checked: boolean): void;
}

const WorktreeBox = ({ label, checked, onChange }: WorktreeBoxProps) => (
  <label className="flex h-7.5 min-w-0 items-center gap-2">
    <Checkbox checked={checked} onCheckedChange={onChange} />
    <span {...USER_CONTENT} className="min-w-0 truncate">
      {label}
    </span>
  </label>
);

const UNTITLED = 'Untitled session';

interface DeleteSessionDialogProps {
  /** Undefined while the dialog is closed. */
  session: SessionMeta | undefined;
  isBusy: boolean;
  onConfirm(deleteWorktree: boolean): void;
  onClose(): void;
}

export function DeleteSessionDialog({ session, ...props }: DeleteSessionDialogProps) {
  // Keep showing the session while the dialog fades out.
  const [lastSession, setLastSession] = useState(session);
  if (session && session !== lastSession) setLastSession(session);
  return (
    <Dialog open={session !== undefined} onOpenChange={props.onClose}>
      <DialogContent className="max-w-104">
        {lastSession && <SessionDeletion key={lastSession.id} session={lastSession} {...props} />}
      </DialogContent>
    </Dialog>
  );
}

function SessionDeletion(props: DeleteSessionDialogProps & { session: SessionMeta }) {
  const { session, isBusy, onConfirm, onClose } = props;
  const { dirt, isChecking } = useWorktreeDirt([session]);
  const [deleteWorktree, setDeleteWorktree] = useState(true);
  return (
    <ConfirmContent
      title="Delete session"
      description={
        <>
          Are you sure you want to permanently delete{' '}
          <strong className="font-medium text-foreground">{session.title || UNTITLED}</strong>
          {session.scope === 'design' && ' and all files of this design'}? This action cannot be undone.
        </>
      }
      alert={worktreeWarning(deleteWorktree ? dirt : [])}
      confirmLabel="Delete"
      confirmVariant="destructive"
      canConfirm={!isChecking}
      isBusy={isBusy}
      onConfirm={() => onConfirm(deleteWorktree)}
      onCancel={onClose}
    >
      {session.isWorktree && (
        <WorktreeBox
          label="Also delete the worktree files from disk"
          checked={deleteWorktree}
          onChange={setDeleteWorktree}
        />
      )}
    </ConfirmContent>
  );
}

interface ClearArchiveDialogProps {
  open: boolean;
  sessions: readonly SessionMeta[];
  /** The sessions belong to all projects, not to a single one. */
  isGlobal: boolean;
  isBusy: boolean;
  onConfirm(choices: WorktreeChoices): void;
  onClose(): void;
}

export const ClearArchiveDialog = ({ open, ...props }: ClearArchiveDialogProps) => (
  <Dialog open={open} onOpenChange={props.onClose}>
    <DialogContent>
      <ArchiveDeletion {...props} />
    </DialogContent>
  </Dialog>
);

/** Mounted for one opening of the dialog, so it keeps the archive as it was at that moment. */
function ArchiveDeletion(props: Omit<ClearArchiveDialogProps, 'open'>) {
  const { sessions, isGlobal, isBusy, onConfirm, onClose } = props;
  const [archived] = useState(sessions);
  const [choices, setChoices] = useState<WorktreeChoices>({});
  const { dirt, isChecking } = useWorktreeDirt(archived);
  const worktrees = archived.filter(({ isWorktree }) => isWorktree);
  const isDeleted = (sessionId: string) => choices[sessionId] !== false;
  const what = `${counted(archived.length, 'archived session')}${isGlobal ? '' : ' in this project'}`;
  return (
    <ConfirmContent
      title="Clear archive"
      description={`Delete ${what}? Their chats and designs will be permanently removed.`}
      alert={worktreeWarning(dirt.filter(({ sessionId }) => isDeleted(sessionId)))}
      confirmLabel="Clear archive"
      confirmVariant="destructive"
      canConfirm={!isChecking}
      isBusy={isBusy}
      onConfirm={() => onConfirm(choices)}
      onCancel={onClose}
    >
      {worktrees.length > 0 && (
        <fieldset className="min-w-0">
          <legend className="mb-1">Also delete worktree files from disk:</legend>
          {/* The padding leaves room for the checkboxes' focus rings. */}
          <div className="-mx-1 max-h-40 overflow-y-auto px-1">
            <LongList
              items={worktrees}
              label="Worktrees"
              draw={({ id, title }) => (
                <WorktreeBox
                  label={title || UNTITLED}
                  checked={isDeleted(id)}
                  onChange={(checked) => setChoices((known) => ({ ...known, [id]: checked }))}
                />
              )}
            />
          </div>
        </fieldset>
      )}
    </ConfirmContent>
  );
}
