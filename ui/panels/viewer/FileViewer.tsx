// One file of a session: its path, its menu and its content.
import { useEffect, useLayoutEffect, useRef } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { buildCopyPaths, fileBaseName, toAbsolutePath } from '@/shared/utils/filePaths';
import { getAvailableRenderers, type RendererId } from '@/ui/components/workspace/fileKinds';
import { useViewedFile } from '@/ui/components/workspace/fileQueries';
import { Button } from '@/ui/foundation/kit/Button';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { PathText } from '@/ui/foundation/kit/PathText';
import { openWithSystem, revealInFileManager } from '@/ui/foundation/kit/shellActions';
import { selectAllOnKey } from '@/ui/foundation/selectAll';
import { isEditableTarget } from '@/ui/previews/toolbar/pageKeys';
import { FileActionsMenu } from './FileActionsMenu';
import { FileViewerContent } from './FileViewerContent';
import { selectRendererForFile, selectWrapForFile, useFilePreferencesStore } from './filePreferences';
import { keepPlace } from './keepPlace';

export interface FileViewerProps {
  /** The session's folder. */
  cwd: string | null;
  sessionId: string;
  /** Relative to the folder, or absolute. */
  filePath: string;
  /** Set while something else is shown. Nothing is read then, and the last content stays. */
  inactive: boolean;
}

const WRAPPABLE: readonly RendererId[] = ['code', 'markdown', 'document'];

/** Lets Ctrl+A select only the content if the user works there. */
function useSelectAll() {
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    let pressed: Node | null = null;
    const onPointerDown = ({ target }: PointerEvent) => {
      pressed = target as Node;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      const { current } = content;
      const focused = document.activeElement;
      // After a click into text, nothing has the focus, but the selection begins there. After a click on selected text,
      // nothing is selected either.
      const place = focused === document.body ? (getSelection()?.anchorNode ?? pressed) : focused;
      if (!place || !current?.contains(place) || isEditableTarget(place) || event.defaultPrevented) return;
      selectAllOnKey(event, current);
    };
    document.addEventListener('pointerdown', onPointerDown, true);
    document.addEventListener('keydown', onKeyDown);
    return () => {
      document.removeEventListener('pointerdown', onPointerDown, true);
      document.removeEventListener('keydown', onKeyDown);
    };
  }, []);
  return content;
}

export function FileViewer({ cwd, sessionId, filePath, inactive }: FileViewerProps) {
  const { file, isCurrent } = useViewedFile(cwd, filePath, !inactive);
  const { mimeType, truncated } = file;
  const renderer = useFilePreferencesStore(({ rendererPreferences }) =>
    selectRendererForFile(rendererPreferences, sessionId, filePath, mimeType),
  );
  const wrap = useFilePreferencesStore(({ wrapPreferences }) =>
    selectWrapForFile(wrapPreferences, sessionId, filePath, renderer !== 'code'),
  );
  const content = useSelectAll();
  useLayoutEffect(
    () => (content.current ? keepPlace(content.current, `${sessionId}:${filePath}`) : undefined),
    [content, sessionId, filePath],
  );
  const { setRendererPreference, setWrapPreference } = useFilePreferencesStore.getState();
  if (!filePath) return <PaneNotice>Select a file to view its contents.</PaneNotice>;

  const renderers = getAvailableRenderers(filePath, mimeType);
  const other = renderer === 'code' ? renderers[0]! : 'code';
  const absolutePath = toAbsolutePath(cwd, filePath);
  const name = fileBaseName(filePath);
  const openExternal = () => void openWithSystem(absolutePath);

  return (
    <div className="flex h-full min-w-0 flex-col">
      <div className="flex h-9.25 shrink-0 items-center gap-1 border-b pr-2 pl-3.75">
        <PathText path={filePath} className="flex-1 text-xs text-muted-foreground">
          {showInvisibleCharacters(filePath.slice(0, -name.length))}
          <span className="text-foreground">{showInvisibleCharacters(name)}</span>
        </PathText>
        {renderers.length > 1 && !truncated && (
          <Button variant="ghost" size="xs" onClick={() => setRendererPreference(sessionId, filePath, other)}>
            {renderer === 'code' ? 'Show preview' : 'Show raw file'}
          </Button>
        )}
        <FileActionsMenu
          wrap={
            WRAPPABLE.includes(renderer)
              ? { checked: wrap, onCheckedChange: (next) => setWrapPreference(sessionId, filePath, next) }
              : undefined
          }
          copyPaths={buildCopyPaths(cwd, absolutePath)}
          onRevealInFileManager={() => void revealInFileManager(absolutePath)}
          onOpenExternal={openExternal}
        />
      </div>
      <div ref={content} className="min-h-0 flex-1">
        <FileViewerContent
          {...{ cwd, sessionId, filePath, inactive, renderer, wrap, file, isCurrent }}
          onOpenExternal={openExternal}
        />
      </div>
    </div>
  );
}
