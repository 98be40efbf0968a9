// Asks for confirmation before a skill is deleted. The dialog is open while it is mounted, and can't be closed while
// the skill is being deleted.
import { useRef, useState } from 'react';
import type { SkillSummary } from '@/shared/types/skills';
import { ConfirmContent } from '@/ui/foundation/kit/ConfirmDialog';
import { Dialog, DialogContent } from '@/ui/foundation/kit/Dialog';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useSkillsStore } from '@/ui/foundation/stores/skillsStore';

interface DeleteSkillDialogProps extends Pick<SkillSummary, 'dirName' | 'name'> {
  onClose: () => void;
}

export function DeleteSkillDialog({ dirName, name, onClose }: DeleteSkillDialogProps) {
  const [isDeleting, setDeleting] = useState(false);
  const row = useRef<Element>(null);
  const successor = useRef<HTMLElement>(null);

  async function confirm(): Promise<void> {
    setDeleting(true);
    try {
      await useSkillsStore.getState().deleteSkill(dirName);
      announce('Deleted');
      onClose();
    } catch {
      // The store has shown the reason.
      setDeleting(false);
    }
  }

  return (
    <Dialog open onOpenChange={() => !isDeleting && onClose()}>
      <DialogContent
        className="max-w-104"
        onOpenAutoFocus={() => {
          row.current = document.activeElement?.closest('tr') ?? null;
          const neighbour = row.current?.nextElementSibling ?? row.current?.previousElementSibling;
          successor.current = neighbour?.querySelector<HTMLElement>('button:last-of-type') ?? null;
        }}
        onCloseAutoFocus={(event) => {
          // The button that opened the dialog has disappeared with its row, so focus a neighbouring one.
          if (!row.current || row.current.isConnected) return;
          event.preventDefault();
          successor.current?.focus();
        }}
      >
        <ConfirmContent
          title="Delete skill"
          description={
            <>
              Are you sure you want to delete <strong className="font-medium text-foreground">{name}</strong>? This
              permanently removes its skill folder and all of its files. This action cannot be undone.
            </>
          }
          confirmLabel="Delete"
          busyLabel="Deleting…"
          confirmVariant="destructive"
          isBusy={isDeleting}
          canClose={!isDeleting}
          onConfirm={() => void confirm()}
          onCancel={onClose}
        />
      </DialogContent>
    </Dialog>
  );
}
