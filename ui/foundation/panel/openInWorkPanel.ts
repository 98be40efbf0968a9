// Opens a file or a folder in the panel beside a session's conversation, wherever it was named.
import { getLowercaseExtension } from '@/shared/utils/attachments';
import { showDirectionMarks } from '@/shared/utils/directionMarks';
import { fileBaseName, isAbsolutePath, relativizeToRoot } from '@/shared/utils/filePaths';
import { announce } from '../kit/StatusRegion';
import { useWorkPanelExplorerStore } from './explorerStore';
import { type LineRange, useFileRevealStore } from './fileRevealStore';
import type { WorkPanelState } from './workPanelStore';

type OpenMode = 'preview' | 'pinned';

interface OpenOptions {
  range?: LineRange;
  mode?: OpenMode;
}

/** A page of the session's folder opens as it reads in a browser, which is served nothing from elsewhere. */
export function openAsTab(panel: WorkPanelState, sessionId: string, filePath: string, mode: OpenMode): void {
  const isPage = ['.html', '.htm'].includes(getLowercaseExtension(filePath)) && !isAbsolutePath(filePath);
  if (isPage) panel.openHtmlPreviewTab(sessionId, filePath);
  else panel.openFileTab(sessionId, filePath, mode);
}

export function openInWorkPanel(
  panel: WorkPanelState,
  sessionId: string,
  filePath: string,
  { range, mode = 'preview' }: OpenOptions = {},
): void {
  panel.setCollapsed(sessionId, false);
  announce(`Opened ${showDirectionMarks(fileBaseName(filePath))} in the work panel`);
  if (!isAbsolutePath(filePath)) useWorkPanelExplorerStore.getState().openFileInExplorer(sessionId, filePath);
  if (!range) return openAsTab(panel, sessionId, filePath, mode);
  // Lines are those of the text.
  useFileRevealStore.getState().request(sessionId, filePath, range);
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

/** In a browser tab of its own, which loads the address when it shows. */
export function openUrlInWorkPanel(panel: WorkPanelState, sessionId: string, url: string): void {
  const tabId = panel.openTab(sessionId, 'browser');
  if (!tabId) return;
  panel.setBrowserUrl(sessionId, tabId, url);
  panel.setCollapsed(sessionId, false);
}
