// The menu beside a project's name, and the dialogs that it opens.
import { EllipsisVertical } from 'lucide-react';
import { useState } from 'react';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useMenuChoice } from '@/ui/foundation/kit/useMenuChoice';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { DeleteProjectDialog } from './DeleteProjectDialog';
import { removeProject } from './removeProject';
import { type ProjectRef, RenameProjectDialog } from './RenameProjectDialog';

interface ProjectOptionsProps {
  project: ProjectRef;
  /** False for the default project, whose name is fixed. */
  canRename: boolean;
  className?: string;
}

export function ProjectOptions({ project, canRename, className }: ProjectOptionsProps) {
  const [dialog, setDialog] = useState<{ kind: 'rename' | 'delete' }>();
  /** Closes only this dialog: a slow request may end when the user has already opened the next one. */
  const close = () => setDialog((shown) => (shown === dialog ? undefined : shown));
  const { button, choose, onCloseAutoFocus } = useMenuChoice();
  return (
    <>
      <DropdownMenu modal={false}>
        <DropdownMenuTrigger asChild>
          <IconButton
            ref={button}
            icon={<EllipsisVertical />}
            label={`Project options for ${project.label}`}
            size="sm"
            withTooltip={false}
            className={className}
          />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
          {canRename && (
            <DropdownMenuItem onSelect={choose(() => setDialog({ kind: 'rename' }))}>Rename project</DropdownMenuItem>
          )}
          <DropdownMenuItem onSelect={choose(() => setDialog({ kind: 'delete' }))} className="text-destructive">
            Delete project
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      {dialog?.kind === 'rename' && (
        <RenameProjectDialog
          project={project}
          onCancel={close}
          onConfirm={async (name) => {
            await useProjectStore.getState().renameProject(project.id, name);
            close();
          }}
        />
      )}
      {dialog?.kind === 'delete' && (
        <DeleteProjectDialog
          project={project}
          onCancel={close}
          onConfirm={async (id) => {
            await removeProject(id);
            close();
          }}
        />
      )}
    </>
  );
}
