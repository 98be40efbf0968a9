// The changes in one file: its two versions side by side or in one column, or why they can't be shown.
import { type RefObject, useMemo, useState } from 'react';
import { MAX_TEXT_SIZE } from '@/shared/types/files';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import type { ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { TruncatedFileNotice } from '@/ui/previews/notices';
import { CodeDiffViewer, type DiffViewerHandle } from '../editor/CodeDiffViewer';
import { bodyHeightKey, cacheBodyHeight, cachedBodyHeight, clampBodyHeight, LOADING_BODY_HEIGHT } from './bodyHeights';
import { isFolder } from './ChangesFileLabel';
import { useDiffContents } from './diffContents';

interface ChangesDiffBodyProps {
  cwd: string;
  baseRef: string;
  file: FileDiffModel;
  scope: ChangeScope;
  sideBySide: boolean;
  /** While the diff is out of view, it keeps its content and reads nothing. */
  isInView: boolean;
  viewer: RefObject<DiffViewerHandle | null>;
}

/** The inline view draws all deleted lines at once, and tens of thousands would freeze the window. */
const isTooLongInline = ({ deletions }: FileDiffModel): boolean => deletions > 5000;

export const ChangesDiffBody = (props: ChangesDiffBodyProps) => (
  <>
    {props.file.notes?.map((note) => (
      <p
        key={note}
        {...USER_CONTENT}
        className="px-3 py-1.5 text-xs wrap-anywhere text-muted-foreground not-last:border-b"
      >
        {note}
      </p>
    ))}
    {!isFolder(props.file.path) && (
      <FileDiff
        // An existing editor would first draw its previous comparison inline, with all those lines.
        key={String(isTooLongInline(props.file))}
        {...props}
        sideBySide={props.sideBySide || isTooLongInline(props.file)}
      />
    )}
  </>
);

/** In prose, a line is a whole paragraph. */
const isProse = (path: string): boolean => /\.(md|markdown|txt|tex|rst|adoc)$/i.test(path);

/** Uses the same rule as git. */
const isBinary = (text: string): boolean => text.slice(0, 8000).includes('\0');

/**
 * Whether the text is empty although git's diff contains lines of it. In that case it could not be read, and comparing
 * the two versions would show the other one as completely new or deleted.
 */
const isMissing = (text: string | null, { lines }: FileDiffModel, elsewhere: 'add' | 'del'): boolean =>
  text === '' && lines.some(({ type }) => type !== elsewhere);

/** The text as the editor draws it. */
const visibleText = (text: string): string => text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');

function FileDiff({ cwd, baseRef, file, scope, sideBySide, isInView, viewer }: ChangesDiffBodyProps) {
  const { path } = file;
  const { original, modified, unavailable } = useDiffContents(cwd, file, scope, isInView, baseRef);
  const key = useMemo(
    () => (original === null || modified === null ? undefined : bodyHeightKey(path, sideBySide, original, modified)),
    [path, sideBySide, original, modified],
  );
  const [box, setBox] = useState<{ key?: string; height: number }>({ height: LOADING_BODY_HEIGHT });
  // A new comparison keeps the height of the previous one until its own is known.
  if (box.key !== key) setBox({ key, height: (key && cachedBodyHeight(key)) || box.height });

  function fit(contentHeight: number) {
    if (!(contentHeight > 0 && contentHeight < Infinity)) return;
    const height = clampBodyHeight(contentHeight);
    if (key) cacheBodyHeight(key, height);
    setBox({ key, height });
  }

  if (unavailable) return <TruncatedFileNotice size={unavailable.size} />;
  if (original !== null && modified !== null && (isBinary(original) || isBinary(modified)))
    return <TruncatedFileNotice />;
  if (modified && modified.length > MAX_TEXT_SIZE) return <TruncatedFileNotice />;
  if (isMissing(original, file, 'add') || (scope !== 'uncommitted' && isMissing(modified, file, 'del')))
    return <TruncatedFileNotice />;
  // The notes say what has changed. Two equal versions below them would suggest that nothing has.
  if (file.notes && original !== null && modified !== null && visibleText(original) === visibleText(modified))
    return null;
  return (
    <div style={{ height: box.height }} className="[content-visibility:auto]">
      {original === null || modified === null ? (
        <PaneNotice isDelayed>Loading diff…</PaneNotice>
      ) : (
        <CodeDiffViewer
          ref={viewer}
          originalContent={original}
          modifiedContent={modified}
          filePath={path}
          renderSideBySide={sideBySide}
          wordWrap={isProse(path)}
          foldUnchanged
          viewStateKey={key}
          onContentHeight={fit}
        />
      )}
    </div>
  );
}
