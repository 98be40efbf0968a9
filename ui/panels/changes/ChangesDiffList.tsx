// The changed files below each other, each with its diff.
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
import { useSight } from './useSight';

const HEADER_HEIGHT = 37;

interface ListProps {
  cwd: string;
  sessionId: string;
  scope: ChangeScope;
  sideBySide: boolean;
  onExpansionChange: (path: string, expanded: boolean) => void;
}

interface ChangesDiffListProps extends ListProps {
  /** At least one. */
  files: readonly FileDiffModel[];
  isExpanded: (path: string) => boolean;
}

export function ChangesDiffList({ files, isExpanded, ...rowProps }: ChangesDiffListProps) {
  const { sessionId, onExpansionChange } = rowProps;
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const letGo = useRef<() => void>(undefined);
  const target = useWorkPanelExplorerStore(({ changesNavTarget }) => changesNavTarget[sessionId]);
  const clearTarget = useWorkPanelExplorerStore((state) => state.clearChangesNavTarget);
  const { drawn, growTo, end } = useGrowingList(files.length);
  useEffect(() => () => letGo.current?.(), []);

  // A request to show a file waits until there are files, and goes when it is not among them.
  useEffect(() => {
    if (!target) return;
    const index = files.findIndex(({ path }) => path === target.path);
    if (index >= drawn) return growTo(index);
    const row = list.current!.children[index];
    if (row) {
      letGo.current?.();
      letGo.current = keepOnTop(scroller.current!, list.current!, row);
      onExpansionChange(target.path, true);
      // Its first button folds it. The list moves it into view.
      row.querySelector('button')!.focus({ preventScroll: true });
    }
    clearTarget(sessionId);
  }, [target, files, drawn, growTo, sessionId, onExpansionChange, clearTarget]);

  return (
    <div ref={scroller} className="min-h-0 flex-1 overflow-y-auto">
      <ul ref={list}>
        {files.slice(0, drawn).map((file) => (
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
  sessionId,
  file,
  scope,
  sideBySide,
  expanded,
  onExpansionChange,
}: ChangesDiffItemProps) {
  const row = useRef<HTMLLIElement>(null);
  const viewer = useRef<DiffViewerHandle>(null);
  const sight = useSight(row);
  // Once there, the diff stays while it is folded away: it opens again as the user left it.
  const [hasBody, setHasBody] = useState(false);
  const isInSight = expanded && sight === 'near';
  if (!hasBody && isInSight) setHasBody(true);
  // An editor takes long to change its layout, and there may be hundreds: those out of sight do so on their return.
  const [isSplit, setIsSplit] = useState(sideBySide);
  if (isInSight && isSplit !== sideBySide) setIsSplit(sideBySide);

  // Its height is known, so that a file out of sight need not be laid out. A later one is as high as its diff.
  const unseen = {
    contentVisibility: 'auto',
    containIntrinsicHeight: HEADER_HEIGHT + (expanded ? LOADING_BODY_HEIGHT : 0),
  } as const;
  return (
    <li ref={row} className="border-b" style={sight === 'unseen' ? unseen : undefined}>
      <ChangesRowHeader
        cwd={cwd}
        sessionId={sessionId}
        file={file}
        expanded={expanded}
        onExpandedChange={(next) => onExpansionChange(file.path, next)}
        hasTools={sight !== 'unseen'}
        viewer={viewer}
      />
      {hasBody ? (
        // Folded away it keeps its size: hundreds of editors would have to be laid out anew at once.
        <div className={cn(!expanded && 'h-0 overflow-hidden [content-visibility:hidden]')}>
          <ChangesDiffBody
            cwd={cwd}
            file={file}
            scope={scope}
            sideBySide={isSplit}
            isInSight={isInSight}
            viewer={viewer}
          />
        </div>
      ) : (
        // Room for the diff to come: without it, all the files would be in sight at first.
        expanded && <div style={{ height: LOADING_BODY_HEIGHT }} />
      )}
    </li>
  );
});
