// The changed files below each other, each with its diff.
import { memo, useEffect, useRef, useState } from 'react';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { type ChangeScope, useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import type { DiffViewerHandle } from '../editor/CodeDiffViewer';
import { LOADING_BODY_HEIGHT } from './bodyHeights';
import { ChangesDiffBody } from './ChangesDiffBody';
import { ChangesRowHeader } from './ChangesRowHeader';
import { useSight } from './sight';

interface ListProps {
  cwd: string;
  sessionId: string;
  scope: ChangeScope;
  sideBySide: boolean;
  onExpansionChange: (path: string, expanded: boolean) => void;
}

interface ChangesDiffListProps extends ListProps {
  files: readonly FileDiffModel[];
  isExpanded: (path: string) => boolean;
}

export function ChangesDiffList({ files, isExpanded, ...rowProps }: ChangesDiffListProps) {
  const { sessionId, onExpansionChange } = rowProps;
  const list = useRef<HTMLUListElement>(null);
  const target = useWorkPanelExplorerStore(({ changesNavTarget }) => changesNavTarget[sessionId]);
  const clearTarget = useWorkPanelExplorerStore((state) => state.clearChangesNavTarget);

  // A request to show a file waits until there are files, and goes when it is not among them.
  useEffect(() => {
    if (!target || files.length === 0) return;
    const row = list.current!.children[files.findIndex(({ path }) => path === target.path)];
    if (row) {
      list.current!.scrollTop += row.getBoundingClientRect().top - list.current!.getBoundingClientRect().top;
      onExpansionChange(target.path, true);
    }
    clearTarget(sessionId);
  }, [target, files, sessionId, onExpansionChange, clearTarget]);

  return (
    <ul ref={list} className="min-h-0 flex-1 overflow-y-auto">
      {files.map((file) => (
        <ChangesDiffItem key={file.path} {...rowProps} file={file} expanded={isExpanded(file.path)} />
      ))}
    </ul>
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
  if (!hasBody && expanded && sight === 'near') setHasBody(true);

  return (
    <li ref={row} className="border-b">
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
        <div hidden={!expanded}>
          <ChangesDiffBody
            cwd={cwd}
            file={file}
            scope={scope}
            sideBySide={sideBySide}
            isInSight={expanded && sight === 'near'}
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
