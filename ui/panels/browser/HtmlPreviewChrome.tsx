// The header of a tab that previews an HTML file: its path, a button that switches to the source and back, and a menu.
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { buildCopyPaths, toAbsolutePath } from '@/shared/utils/filePaths';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import { PathText } from '@/ui/foundation/kit/PathText';
import { openPreviewInBrowser, revealInFileManager } from '@/ui/foundation/kit/shellActions';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { FileActionsMenu } from '../viewer/FileActionsMenu';
import { selectWrapForFile, useFilePreferencesStore } from '../viewer/filePreferences';

interface HtmlPreviewChromeProps {
  sessionId: string;
  tabId: string;
  cwd: string | null;
  sourcePath: string;
  /** The query and the anchor in the page's address. */
  displaySuffix: string;
  inSourceMode: boolean;
}

export function HtmlPreviewChrome({
  sessionId,
  tabId,
  cwd,
  sourcePath,
  displaySuffix,
  inSourceMode,
}: HtmlPreviewChromeProps) {
  const setBrowserViewMode = useWorkPanelStore((state) => state.setBrowserViewMode);
  const wrap = useFilePreferencesStore(({ wrapPreferences }) =>
    selectWrapForFile(wrapPreferences, sessionId, sourcePath, false),
  );
  const { setWrapPreference } = useFilePreferencesStore.getState();
  const absolutePath = toAbsolutePath(cwd, sourcePath);
  return (
    <>
      <PathText path={sourcePath + displaySuffix} className="flex-1 px-1 text-xs">
        {showInvisibleCharacters(sourcePath)}
        <span className="text-muted-foreground">{displaySuffix}</span>
      </PathText>
      <Button
        variant="ghost"
        size="xs"
        onClick={() => setBrowserViewMode(sessionId, tabId, inSourceMode ? 'rendered' : 'source')}
      >
        {inSourceMode ? 'Show browser' : 'Show source'}
      </Button>
      <FileActionsMenu
        wrap={
          inSourceMode
            ? { checked: wrap, onCheckedChange: (next) => setWrapPreference(sessionId, sourcePath, next) }
            : undefined
        }
        copyPaths={buildCopyPaths(cwd, absolutePath)}
        onRevealInFileManager={() => cwd && void revealInFileManager(absolutePath)}
        onOpenExternal={() => void openPreviewInBrowser(sessionId, sourcePath)}
        openExternalLabel="Open in external browser"
        onShowDevTools={() => void ipc.browserOpenDevTools()}
      />
    </>
  );
}
