// The header of one changed file. It stays at the top of the list while the file's diff scrolls below it.
import { ArrowDown, ArrowUp, ChevronRight } from 'lucide-react';
import type { MouseEvent, RefObject } from 'react';
import { markRelative, toAbsolutePath } from '@/shared/utils/filePaths';
import type { FileDiffModel } from '@/ui/components/diff/lineDiff';
import { cn } from '@/ui/foundation/kit/cn';
import { CopyIconButton } from '@/ui/foundation/kit/CopyIconButton';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { openWithSystem, revealInFileManager } from '@/ui/foundation/kit/shellActions';
import { useWorkPanelStoreApi } from '@/ui/foundation/panel/workPanelStores';
import type { DiffViewerHandle } from '../editor/CodeDiffViewer';
import { FileActionsMenu } from '../viewer/FileActionsMenu';
import { LineCountBadges } from '../widgets/LineCountBadges';
import { ChangesFileLabel, isFolder, splitPath } from './ChangesFileLabel';

interface ChangesRowHeaderProps {
  cwd: string;
  sessionId: string;
  file: FileDiffModel;
  expanded: boolean;
  onExpandedChange: (expanded: boolean) => void;
  /** The buttons are expensive, so they are only created where the user can reach them. */
  hasTools: boolean;
  viewer: RefObject<DiffViewerHandle | null>;
}

export function ChangesRowHeader({
  cwd,
  sessionId,
  file,
  expanded,
  onExpandedChange,
  hasTools,
  viewer,
}: ChangesRowHeaderProps) {
  const { name, dir } = splitPath(file.path);
  const toggle = () => onExpandedChange(!expanded);
  function toggleFromBar({ target, currentTarget }: MouseEvent) {
    // Clicks in an open menu arrive here too.
    const isOwn = target instanceof Element && currentTarget.contains(target);
    if (isOwn && !target.closest('button, a, [role=menuitem]')) toggle();
  }
  return (
    <div className="sticky top-0 z-10 bg-background">
      <div
        onClick={toggleFromBar}
        className={cn(
          'group flex h-9.25 items-center gap-0.5 border-b pr-2 pl-1 hover:bg-hover',
          !expanded && 'border-transparent',
        )}
      >
        <button
          type="button"
          title={file.path}
          aria-expanded={expanded}
          onClick={toggle}
          className="flex min-w-0 items-center gap-1.5 rounded-md px-1 py-1 text-left"
        >
          <ChevronRight
            className={cn('size-3.5 shrink-0 text-muted-foreground transition-transform', expanded && 'rotate-90')}
          />
          <ChangesFileLabel name={name} dir={dir.slice(0, -1)} />
        </button>
        {hasTools && (
          <CopyIconButton
            label="Copy relative path"
            getText={() => file.path}
            className="size-6 shrink-0 not-group-hover:not-focus-visible:opacity-0 @max-[300px]:hidden"
          />
        )}
        <span className="mr-1 ml-auto pl-1">
          <LineCountBadges additions={file.additions} deletions={file.deletions} hideZero />
        </span>
        {hasTools && (
          <>
            <ChangesHeaderControls expanded={expanded} onExpand={() => onExpandedChange(true)} viewer={viewer} />
            <ChangesHeaderActions cwd={cwd} sessionId={sessionId} path={file.path} />
          </>
        )}
      </div>
    </div>
  );
}

interface ChangesHeaderControlsProps {
  expanded: boolean;
  onExpand: () => void;
  viewer: RefObject<DiffViewerHandle | null>;
}

const ChangesHeaderControls = ({ expanded, onExpand, viewer }: ChangesHeaderControlsProps) => (
  <>
    <IconButton
      size="sm"
      label="Go to previous change"
      icon={<ArrowUp className="size-3.5" />}
      onClick={() => (expanded ? viewer.current?.goToPrevDiff() : onExpand())}
      className="@max-[300px]:hidden"
    />
    <IconButton
      size="sm"
      label="Go to next change"
      icon={<ArrowDown className="size-3.5" />}
      onClick={() => (expanded ? viewer.current?.goToNextDiff() : onExpand())}
      className="@max-[300px]:hidden"
    />
  </>
);

interface ChangesHeaderActionsProps {
  cwd: string;
  sessionId: string;
  path: string;
}

function ChangesHeaderActions({ cwd, sessionId, path: listedPath }: ChangesHeaderActionsProps) {
  const panel = useWorkPanelStoreApi();
  const path = markRelative(listedPath);
  const absolute = toAbsolutePath(cwd, path);
  const canOpen = panel && !isFolder(path);
  return (
    <FileActionsMenu
      iconClassName="size-3.5"
      openFile={canOpen ? { onOpenFile: () => panel.getState().openFileTab(sessionId, path, 'pinned') } : undefined}
      copyPaths={{ absolute, relative: path }}
      onRevealInFileManager={() => void revealInFileManager(absolute)}
      onOpenExternal={() => void openWithSystem(absolute)}
    />
  );
}
