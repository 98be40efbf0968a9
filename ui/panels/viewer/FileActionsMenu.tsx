// The menu with the actions for a file, used wherever a file is shown.
import { Code, Copy, Ellipsis, ExternalLink, File, FolderOpen } from 'lucide-react';
import { useRef } from 'react';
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

/** "Open file" hides the tab with the menu's button, so the tab that is shown now receives the focus. */
function focusShownTab(event: Event, button: HTMLElement | null): void {
  if (event.defaultPrevented || !button?.closest('[inert]')) return;
  event.preventDefault();
  button.closest('aside')?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus();
}

export function FileActionsMenu({ iconClassName, ...items }: FileActionsMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton
          ref={button}
          size="sm"
          label="File actions"
          withTooltip={false}
          icon={<Ellipsis className={iconClassName} />}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" onCloseAutoFocus={(event) => focusShownTab(event, button.current)}>
        <FileActionsMenuItems {...items} />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
