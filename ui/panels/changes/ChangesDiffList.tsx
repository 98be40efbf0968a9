// The list of changed files, each with its diff.
import { memo, useEffect, useRef, useState } from 'react';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { type ChangeScope, useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { cn } from '@/ui/foundation/kit/cn';
import type { DiffViewerHandle } from '../editor/CodeDiffViewer';
import { LOADING_BODY_HEIGHT } from './bodyHeights';
import { ChangesDiffBody } from './ChangesDiffBody';
import { ChangesRowHeader } from './ChangesRowHeader';
import { useGrowingList } from './useGrowingList';
import { keepOnTop } from './keepOnTop';
import { FADES_WHILE_BUSY } from './notices';
import { useViewProximity } from './useViewProximity';

const HEADER_HEIGHT = 37;

interface ListProps {
  cwd: string;
  baseRef: string;
  sessionId: string;
  scope: ChangeScope;
  sideBySide: boolean;
  onExpansionChange: (path: string, expanded: boolean) => void;
}

interface ChangesDiffListProps extends ListProps {
  /** Must not be empty. */
  files: readonly FileDiffModel[];
  isExpanded: (path: string) => boolean;
  /** The user has chosen another scope, which is still being read. */
  isOutdated: boolean;
}

export function ChangesDiffList({ files, isExpanded, isOutdated, ...rowProps }: ChangesDiffListProps) {
  const { sessionId, onExpansionChange } = rowProps;
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const stopKeeping = useRef<() => void>(undefined);
  const target = useWorkPanelExplorerStore(({ changesNavTarget }) => changesNavTarget[sessionId]);
  const clearTarget = useWorkPanelExplorerStore((state) => state.clearChangesNavTarget);
  const { rendered, growTo, end } = useGrowingList(files.length);
  useEffect(() => () => stopKeeping.current?.(), []);

  // A request to show a file waits until there are files, and is dropped if the file isn't one of them.
  useEffect(() => {
    if (!target) return;
    const index = files.findIndex(({ path }) => path === target.path);
    if (index >= rendered) return growTo(index);
    const row = list.current!.children[index];
    if (row) {
      stopKeeping.current?.();
      stopKeeping.current = keepOnTop(scroller.current!, list.current!, row);
      onExpansionChange(target.path, true);
      // Focus the button that collapses the file. `keepOnTop` already scrolls to it.
      row.querySelector('button')!.focus({ preventScroll: true });
    }
    clearTarget(sessionId);
  }, [target, files, rendered, growTo, sessionId, onExpansionChange, clearTarget]);

  return (
    <div ref={scroller} aria-busy={isOutdated} className={cn('min-h-0 flex-1 overflow-y-auto', FADES_WHILE_BUSY)}>
      <ul ref={list}>
        {files.slice(0, rendered).map((file) => (
          <ChangesDiffItem key={file.path} {...rowProps} file={file} expanded={isExpanded(file.path)} />
        ))}
        {end}
      </ul>
    </div>
  );
}

interface ChangesDiffItemProps extends ListProps {
  file: FileDiffModel;
  expanded: boolean;
}

const ChangesDiffItem = memo(function ChangesDiffItem({
  cwd,
  baseRef,
  sessionId,
  file,
  scope,
  sideBySide,
  expanded,
  onExpansionChange,
}: ChangesDiffItemProps) {
  const row = useRef<HTMLLIElement>(null);
  const viewer = useRef<DiffViewerHandle>(null);
  const proximity = useViewProximity(row);
  // Once created, the diff stays mounted while it is collapsed, so that it opens again as the user left it.
  const [hasBody, setHasBody] = useState(false);
  const isInView = expanded && proximity === 'near';
  if (!hasBody && isInView) setHasBody(true);
  // Changing an editor's layout is slow, and there may be hundreds. Each one changes when it comes into view.
  const [isSplit, setIsSplit] = useState(sideBySide);
  if (isInView && isSplit !== sideBySide) setIsSplit(sideBySide);

  // The height of an unseen file is known, so the browser doesn't need to lay it out. Later it is as high as its diff.
  const unseen = {
    contentVisibility: 'auto',
    containIntrinsicHeight: HEADER_HEIGHT + (expanded ? LOADING_BODY_HEIGHT : 0),
  } as const;
  return (
    <li ref={row} className="border-b" style={proximity === 'unseen' ? unseen : undefined}>
      <ChangesRowHeader
        cwd={cwd}
        sessionId={sessionId}
        file={file}
        expanded={expanded}
        onExpandedChange={(next) => onExpansionChange(file.path, next)}
        hasTools={proximity !== 'unseen'}
        viewer={viewer}
      />
      {hasBody ? (
        // A collapsed diff keeps its size. Otherwise hundreds of editors would have to be laid out again at the same
        // time.
        <div className={cn(!expanded && 'h-0 overflow-hidden [content-visibility:hidden]')}>
          <ChangesDiffBody
            cwd={cwd}
            baseRef={baseRef}
            file={file}
            scope={scope}
            sideBySide={isSplit}
            isInView={isInView}
            viewer={viewer}
          />
        </div>
      ) : (
        // Reserves space for the diff. Otherwise all files would be in view at first.
        expanded && <div style={{ height: LOADING_BODY_HEIGHT }} />
      )}
    </li>
  );
});
