// The dialog that renames a project. It is open while it is mounted.
import { useState, type FormEvent } from 'react';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { FIELD } from '@/ui/foundation/kit/menuClasses';

/** The project that a dialog is about. `label` is its name on screen. */
export interface ProjectRef {
  id: string;
  label: string;
}

interface RenameProjectDialogProps {
  project: ProjectRef;
  /** If this rejects, the dialog shows the error. */
  onConfirm(name: string): Promise<void>;
  onCancel(): void;
}

export function RenameProjectDialog({ project, onConfirm, onCancel }: RenameProjectDialogProps) {
  const [text, setText] = useState(project.label);
  const [error, setError] = useState<string>();
  const [isSaving, setSaving] = useState(false);
  const name = text.trim();
  const isUnchanged = name === '' || name === project.label.trim();

  function submit(event: FormEvent) {
    event.preventDefault();
    if (isUnchanged) return;
    setSaving(true);
    setError(undefined);
    onConfirm(name).catch((failure: unknown) => {
      setError(errorMessage(failure));
      setSaving(false);
    });
  }

  return (
    <Dialog open onOpenChange={onCancel}>
      <DialogContent className="max-w-104" aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle>Rename project</DialogTitle>
        </DialogHeader>
        <form onSubmit={submit} className="flex min-w-0 flex-col gap-4">
          <input
            type="text"
            aria-label="Project name"
            placeholder="Project name"
            autoComplete="off"
            spellCheck={false}
            value={text}
            onChange={({ target }) => setText(target.value)}
            className={cn(FIELD, 'my-1')}
          />
          {error && (
            <p role="alert" className="wrap-anywhere text-destructive">
              {error}
            </p>
          )}
          <DialogFooter>
            <Button variant="outline" onClick={onCancel}>
              Cancel
            </Button>
            <Button type="submit" busy={isSaving} disabled={isUnchanged}>
              Rename project
            </Button>
          </DialogFooter>
        </form>
        <DialogCloseButton onClose={onCancel} />
      </DialogContent>
    </Dialog>
  );
}
