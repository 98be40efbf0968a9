// What can be done with a file, in the menus of everything that shows one.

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

export const FileActionsMenuItems = ({ revealLabel }: FileActionsMenuItemsProps) => <>{revealLabel}</>;
