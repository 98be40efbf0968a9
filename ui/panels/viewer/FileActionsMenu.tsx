// The menu with the actions for a file, used wherever a file is shown.
import { Code, Copy, Ellipsis, ExternalLink, File, FolderOpen } from 'lucide-react';
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { copyPath, revealInFileManagerLabel } from '@/ui/foundation/kit/shellActions';
import { useMenuChoice } from '@/ui/foundation/kit/useMenuChoice';

interface FileActionsMenuItemsProps {
  wrap?: { checked: boolean; onCheckedChange: (checked: boolean) => void };
  openFile?: { onOpenFile: () => void };
  copyPaths: { absolute: string; relative: string | null };
  onRevealInFileManager: () => void;
  onOpenExternal: () => void;
  openExternalLabel?: string;
  onShowDevTools?: () => void;
}

const FileActionsMenuItems = ({
  wrap,
  openFile,
  copyPaths,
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
    <DropdownMenuItem onSelect={onRevealInFileManager}>
      <FolderOpen />
      {revealInFileManagerLabel()}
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

interface FileActionsMenuProps extends FileActionsMenuItemsProps {
  iconClassName?: string;
}

export function FileActionsMenu({ iconClassName, openFile, ...items }: FileActionsMenuProps) {
  const { button, choose, onCloseAutoFocus } = useMenuChoice();
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <IconButton
          ref={button}
          size="sm"
          label="File actions"
          withTooltip={false}
          icon={<Ellipsis className={iconClassName} />}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
        <FileActionsMenuItems {...items} openFile={openFile && { onOpenFile: choose(openFile.onOpenFile) }} />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
