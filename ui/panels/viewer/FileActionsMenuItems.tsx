// What can be done with a file, in the menus of everything that shows one.
import { Code, Copy, ExternalLink, File, FolderOpen } from 'lucide-react';
import { DropdownMenuCheckboxItem, DropdownMenuItem, DropdownMenuSeparator } from '@/ui/foundation/kit/DropdownMenu';
import { copyPath } from '@/ui/foundation/kit/shellActions';

export interface FileActionsMenuItemsProps {
  wrap?: { checked: boolean; onCheckedChange: (checked: boolean) => void };
  openFile?: { onOpenFile: () => void };
  copyPaths?: { absolute: string; relative: string | null };
  revealLabel: string;
  onRevealInFileManager: () => void;
  onOpenExternal: () => void;
  openExternalLabel?: string;
  onShowDevTools?: () => void;
}

export const FileActionsMenuItems = ({
  wrap,
  openFile,
  copyPaths,
  revealLabel,
  onRevealInFileManager,
  onOpenExternal,
  openExternalLabel = 'Open with default app',
  onShowDevTools,
}: FileActionsMenuItemsProps) => (
  <>
    {wrap && (
      <DropdownMenuCheckboxItem
        checked={wrap.checked}
        onCheckedChange={(checked) => wrap.onCheckedChange(checked === true)}
      >
        Wrap lines
      </DropdownMenuCheckboxItem>
    )}
    {openFile && (
      <DropdownMenuItem onSelect={openFile.onOpenFile}>
        <File />
        Open file
      </DropdownMenuItem>
    )}
    {(wrap || openFile) && <DropdownMenuSeparator />}
    {copyPaths && (
      <>
        <DropdownMenuItem onSelect={() => void copyPath(copyPaths.absolute)}>
          <Copy />
          Copy path
        </DropdownMenuItem>
        {copyPaths.relative && (
          <DropdownMenuItem inset onSelect={() => void copyPath(copyPaths.relative!)}>
            Copy relative path
          </DropdownMenuItem>
        )}
        <DropdownMenuSeparator />
      </>
    )}
    <DropdownMenuItem onSelect={onRevealInFileManager}>
      <FolderOpen />
      {revealLabel}
    </DropdownMenuItem>
    <DropdownMenuItem onSelect={onOpenExternal}>
      <ExternalLink />
      {openExternalLabel}
    </DropdownMenuItem>
    {onShowDevTools && (
      <>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onShowDevTools}>
          <Code />
          Open developer tools
        </DropdownMenuItem>
      </>
    )}
  </>
);
