// Opens a file, a folder or a URL in the work panel beside a session's conversation.
import { getLowercaseExtension } from '@/shared/utils/attachments';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { fileBaseName, isAbsolutePath, relativizeToRoot } from '@/shared/utils/filePaths';
import { focusWebPage } from '../kit/returnFocus';
import { announce } from '../kit/StatusRegion';
import { useWorkPanelExplorerStore } from './explorerStore';
import { type LineRange, useFileRevealStore } from './fileRevealStore';
import type { WorkPanelState } from './workPanelStore';

type OpenMode = 'preview' | 'pinned';

interface OpenOptions {
  range?: LineRange;
  mode?: OpenMode;
}

/**
 * An HTML page in the session's folder opens as a rendered preview. Pages elsewhere can't, because the preview may only
 * load files from that folder.
 */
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
  announce(`Opened ${showInvisibleCharacters(fileBaseName(filePath))} in the work panel`);
  if (!isAbsolutePath(filePath)) useWorkPanelExplorerStore.getState().openFileInExplorer(sessionId, filePath);
  if (!range) return openAsTab(panel, sessionId, filePath, mode);
  // Line numbers refer to the source text, so this never opens a rendered preview.
  useFileRevealStore.getState().request(sessionId, filePath, range);
  panel.openFileTab(sessionId, filePath, mode);
}

/** Shows the folder in the files tree. */
export function openDirInWorkPanel(panel: WorkPanelState, sessionId: string, dirPath: string): void {
  panel.setCollapsed(sessionId, false);
  panel.setFilesDrawerOpen(sessionId, true);
  useWorkPanelExplorerStore.getState().openDirInExplorer(sessionId, dirPath);
}

/** Opens a file that the user chose in a system dialog. */
export const openPickedPath = (panel: WorkPanelState, sessionId: string, cwd: string | null, path: string): void =>
  openInWorkPanel(panel, sessionId, relativizeToRoot(path, cwd), { mode: 'pinned' });

/** Opens a new browser tab, which loads the address when it is first shown. */
export function openUrlInWorkPanel(panel: WorkPanelState, sessionId: string, url: string): void {
  const tabId = panel.openTab(sessionId, 'browser');
  if (!tabId) return;
  panel.setBrowserUrl(sessionId, tabId, url);
  panel.setCollapsed(sessionId, false);
  // React shows the tab first.
  queueMicrotask(focusWebPage);
}
