// The questions before sessions are deleted for good, with what their worktrees hold.
import { TriangleAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { SessionMetaView } from '@/bridge/events';
import type { WorktreeDirt } from '@/shared/types/git';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { LongList } from './LongList';
import { useWorktreeDirt, worktreeWarning } from './worktreeDirt';

/** By session; without an entry the worktree goes with its session. */
export type WorktreeChoices = Record<string, boolean>;

interface DeletionProps {
  title: string;
  description: ReactNode;
  /** The worktrees, and which of them to delete. */
  children: ReactNode;
  atRisk: readonly WorktreeDirt[];
  confirmLabel: string;
  /** Until it is known what is at risk. */
  isChecking: boolean;
  /** Another deletion is under way. */
  isBusy: boolean;
  onConfirm(): void;
  onClose(): void;
}

function Deletion(props: DeletionProps) {
  const { title, description, children, atRisk, confirmLabel, isChecking, isBusy, onConfirm, onClose } = props;
  const warning = worktreeWarning(atRisk);
  return (
    <>
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription className="wrap-anywhere">{description}</DialogDescription>
      </DialogHeader>
      {children}
      {warning && (
        <Alert variant="warning">
          <TriangleAlert aria-hidden />
          <AlertDescription>{warning}</AlertDescription>
        </Alert>
      )}
      <DialogFooter>
        <Button variant="outline" disabled={isBusy} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="destructive" disabled={isBusy || isChecking} onClick={onConfirm}>
          {confirmLabel}
        </Button>
      </DialogFooter>
      <DialogCloseButton onClose={onClose} />
    </>
  );
}

interface WorktreeBoxProps {
  label: string;
  checked: boolean;
  onChange(checked: boolean): void;
}

const WorktreeBox = ({ label, checked, onChange }: WorktreeBoxProps) => (
  <label className="flex h-7.5 min-w-0 items-center gap-2">
    <Checkbox checked={checked} onCheckedChange={onChange} />
    <span className="min-w-0 truncate">{label}</span>
  </label>
);

const UNTITLED = 'Untitled session';

interface DeleteSessionDialogProps {
  /** The one in question; none while the dialog is closed. */
  session: SessionMetaView | undefined;
  isBusy: boolean;
  onConfirm(deleteWorktree: boolean): void;
  onClose(): void;
}

export function DeleteSessionDialog({ session, ...props }: DeleteSessionDialogProps) {
  // It fades out with what it asked.
  const [asked, setAsked] = useState(session);
  if (session && session !== asked) setAsked(session);
  return (
    <Dialog open={session !== undefined} onOpenChange={props.onClose}>
      <DialogContent className="max-w-104">
        {asked && <SessionDeletion key={asked.id} session={asked} {...props} />}
      </DialogContent>
    </Dialog>
  );
}

function SessionDeletion({ session, onConfirm, ...props }: DeleteSessionDialogProps & { session: SessionMetaView }) {
  const { dirt, isChecking } = useWorktreeDirt([session]);
  const [deleteWorktree, setDeleteWorktree] = useState(true);
  return (
    <Deletion
      {...props}
      title="Delete session"
      description={
        <>
          Are you sure you want to permanently delete{' '}
          <strong className="font-medium text-foreground">{session.title || UNTITLED}</strong>? This action cannot be
          undone.
        </>
      }
      atRisk={deleteWorktree ? dirt : []}
      confirmLabel="Delete"
      isChecking={isChecking}
      onConfirm={() => onConfirm(deleteWorktree)}
    >
      {session.isWorktree && (
        <WorktreeBox
          label="Also delete the worktree files from disk"
          checked={deleteWorktree}
          onChange={setDeleteWorktree}
        />
      )}
    </Deletion>
  );
}

interface ClearArchiveDialogProps {
  open: boolean;
  sessions: readonly SessionMetaView[];
  /** They are those of all projects. */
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

/** Lives for one opening of the dialog, and asks about the archive as it was then. */
function ArchiveDeletion({ sessions, isGlobal, onConfirm, ...props }: Omit<ClearArchiveDialogProps, 'open'>) {
  const [archived] = useState(sessions);
  const [choices, setChoices] = useState<WorktreeChoices>({});
  const { dirt, isChecking } = useWorktreeDirt(archived);
  const worktrees = archived.filter(({ isWorktree }) => isWorktree);
  const isDeleted = (sessionId: string) => choices[sessionId] !== false;
  const what = `${archived.length} archived session${archived.length === 1 ? '' : 's'}${isGlobal ? '' : ' in this project'}`;
  return (
    <Deletion
      {...props}
      title="Clear archive"
      description={`Delete ${what}? Their chats and design previews will be permanently removed.`}
      atRisk={dirt.filter(({ sessionId }) => isDeleted(sessionId))}
      confirmLabel="Clear archive"
      isChecking={isChecking}
      onConfirm={() => onConfirm(choices)}
    >
      {worktrees.length > 0 && (
        <fieldset className="min-w-0">
          <legend className="mb-1">Also delete worktree files from disk:</legend>
          {/* With room for the ring of a box. */}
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
    </Deletion>
  );
}
