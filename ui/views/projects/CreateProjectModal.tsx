// The dialog that creates a project. It asks for a name and the folder in which the project's sessions work.
import { Folder } from 'lucide-react';
import { useEffect, useId, useRef, useState, type FormEvent } from 'react';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { useGoToConversation } from '@/ui/foundation/exitToConversation';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { PathText } from '@/ui/foundation/kit/PathText';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';

interface CreateProjectModalProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  /** If a project with this name already exists, this receives its id. */
  onCreated?(projectId: string): void;
}

export function CreateProjectModal({ open, onOpenChange, onCreated }: CreateProjectModalProps) {
  const close = () => onOpenChange(false);
  // The user continues with the project's first prompt.
  const { goToConversation, onCloseAutoFocus } = useGoToConversation(close);
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-104" aria-describedby={undefined} onCloseAutoFocus={onCloseAutoFocus}>
        <DialogHeader>
          <DialogTitle>New project</DialogTitle>
        </DialogHeader>
        <CreateProjectForm
          onClose={close}
          onCreated={(projectId) => {
            onCreated?.(projectId);
            goToConversation();
          }}
        />
        <DialogCloseButton onClose={close} />
      </DialogContent>
    </Dialog>
  );
}

interface CreateProjectFormProps {
  onClose(): void;
  onCreated(projectId: string): void;
}

/** Mounted for one opening of the dialog, so it always starts empty. */
function CreateProjectForm({ onClose, onCreated }: CreateProjectFormProps) {
  const nameId = useId();
  const [name, setName] = useState('');
  const { folderPath, repository, chooseFolder } = useRepoFolder();
  const [isSubmitting, setSubmitting] = useState(false);
  const [error, setError] = useState<string>();
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => void (isOpen.current = false);
  }, []);

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (isSubmitting || name.trim() === '') return;
    setSubmitting(true);
    setError(undefined);
    try {
      const { id } = await useProjectStore.getState().createProject({ name: name.trim(), repository, folderPath });
      // If the user has closed the dialog in the meantime, they are busy with something else.
      if (isOpen.current) onCreated(id);
    } catch (failure) {
      setError(errorMessage(failure));
      setSubmitting(false);
    }
  }

  return (
    <form onSubmit={(event) => void submit(event)} className="flex min-w-0 flex-col gap-4">
      <div className="flex flex-col gap-1.5">
        <label htmlFor={nameId} className="text-xs font-medium text-muted-foreground">
          Project name
        </label>
        <input
          id={nameId}
          type="text"
          autoComplete="off"
          spellCheck={false}
          placeholder="My project"
          readOnly={isSubmitting}
          value={name}
          onChange={(event) => setName(event.target.value)}
          className={FIELD}
        />
      </div>
      <RepoFolderPicker folderPath={folderPath} onChoose={() => void chooseFolder()} disabled={isSubmitting} />
      {repository && (
        <div className="rounded-md bg-code px-2.5 py-2">
          <p className="text-xs text-muted-foreground">Git repository detected</p>
          <p className="wrap-anywhere select-text">{repository}</p>
        </div>
      )}
      {error && (
        <p role="alert" className="wrap-anywhere text-destructive">
          {error}
        </p>
      )}
      <DialogFooter>
        <Button variant="outline" disabled={isSubmitting} onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" busy={isSubmitting} disabled={name.trim() === ''}>
          {isSubmitting ? 'Creating…' : 'Create project'}
        </Button>
      </DialogFooter>
    </form>
  );
}

/** The chosen folder and the repository in it. A new choice makes the results of earlier ones obsolete. */
function useRepoFolder() {
  const [chosen, setChosen] = useState<{ folderPath?: string; repository?: string }>({});
  const picks = useRef(0);
  async function chooseFolder() {
    const pick = ++picks.current;
    try {
      const folderPath = await ipc.pickDirectory();
      if (!folderPath || pick !== picks.current) return;
      setChosen({ folderPath });
      const repository = await ipc.gitRemote(folderPath);
      if (repository && pick === picks.current) setChosen({ folderPath, repository });
    } catch (error) {
      // The folder is optional, so logging the error is enough.
      console.error('[CreateProjectModal] choosing a folder failed:', loggableError(error));
    }
  }
  return { ...chosen, chooseFolder };
}

interface RepoFolderPickerProps {
  folderPath?: string;
  onChoose(): void;
  disabled: boolean;
}

function RepoFolderPicker({ folderPath, onChoose, disabled }: RepoFolderPickerProps) {
  const labelId = useId();
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <span id={labelId} className="text-xs font-medium text-muted-foreground">
        Folder <span className="font-normal">· optional</span>
      </span>
      <button
        type="button"
        aria-labelledby={`${labelId} ${labelId}-value`}
        disabled={disabled}
        onClick={onChoose}
        className={FIELD}
      >
        <Folder className="shrink-0 text-muted-foreground" />
        <span id={`${labelId}-value`} className="min-w-0">
          {folderPath ? (
            <PathText path={folderPath} />
          ) : (
            <span className="text-muted-foreground">Choose a folder…</span>
          )}
        </span>
      </button>
    </div>
  );
}
