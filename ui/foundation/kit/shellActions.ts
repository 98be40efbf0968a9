// Actions that the operating system performs: showing a file in its folder, opening it with its program, copying its
// path.
import { toast } from 'sonner';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { showToast } from '../toast';

export type OsPlatform = 'mac' | 'windows' | 'other';

export function toOsPlatform(raw: string | undefined): OsPlatform {
  if (raw?.startsWith('Mac')) return 'mac';
  return raw?.startsWith('Win') ? 'windows' : 'other';
}

export const osPlatform = (): OsPlatform => toOsPlatform(navigator.platform);

const REVEAL_LABELS: Record<OsPlatform, string> = {
  mac: 'Reveal in Finder',
  windows: 'Reveal in Explorer',
  other: 'Reveal in file manager',
};
export const revealInFileManagerLabel = (platform = osPlatform()): string => REVEAL_LABELS[platform];

/** Never rejects. After a failure, the user sees `errorMessage`. */
async function runShellAction(run: () => Promise<unknown>, errorMessage: string): Promise<void> {
  try {
    await run();
  } catch (error) {
    console.error('Shell action failed:', loggableError(error));
    toast.error(errorMessage);
  }
}

export const openWithSystem = (path: string): Promise<void> =>
  runShellAction(() => ipc.openFile(path), 'Failed to open the file.');

export const openConfig = (): Promise<void> =>
  runShellAction(() => ipc.openConfig(), 'Failed to open the configuration file.');

const BROWSER_FAILED = 'Failed to open the browser.';

export const openInBrowser = (url: string): Promise<void> => runShellAction(() => ipc.openUrl(url), BROWSER_FAILED);

/** Opens an HTML file in the session's folder. */
export const openPreviewInBrowser = (sessionId: string, path: string): Promise<void> =>
  runShellAction(() => ipc.htmlPreviewOpenExternally(sessionId, path), BROWSER_FAILED);

export const revealInFileManager = (path: string): Promise<void> =>
  runShellAction(() => ipc.showItemInFolder(path), 'Failed to open the file manager.');

export const copyPath = (path: string, errorMessage = 'Copy failed'): Promise<void> =>
  navigator.clipboard.writeText(path).then(
    () => showToast('info', 'Path copied to clipboard'),
    () => showToast('error', errorMessage),
  );
