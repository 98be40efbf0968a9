// Opens a file or a folder in the panel beside a session's conversation, wherever it was named.
import { isAbsolutePath, relativizeToRoot } from '@/shared/utils/filePaths';
import { useWorkPanelExplorerStore } from './explorerStore';
import { type LineRange, useFileRevealStore } from './fileRevealStore';
import type { WorkPanelState } from './workPanelStore';

interface OpenOptions {
  range?: LineRange;
  mode?: 'preview' | 'pinned';
}

export function openInWorkPanel(
  panel: WorkPanelState,
  sessionId: string,
  filePath: string,
  { range, mode = 'preview' }: OpenOptions = {},
): void {
  panel.setCollapsed(sessionId, false);
  if (!isAbsolutePath(filePath)) useWorkPanelExplorerStore.getState().openFileInExplorer(sessionId, filePath);
  if (range) useFileRevealStore.getState().request(sessionId, filePath, range);
  panel.openFileTab(sessionId, filePath, mode);
}

/** Shows it in the files tree. */
export function openDirInWorkPanel(panel: WorkPanelState, sessionId: string, dirPath: string): void {
  panel.setCollapsed(sessionId, false);
  panel.setFilesDrawerOpen(sessionId, true);
  useWorkPanelExplorerStore.getState().openDirInExplorer(sessionId, dirPath);
}

/** Opens what the user chose in a dialog of the system. */
export const openPickedPath = (panel: WorkPanelState, sessionId: string, cwd: string | null, path: string): void =>
  openInWorkPanel(panel, sessionId, relativizeToRoot(path, cwd), { mode: 'pinned' });
