// The changed files as a list. A click on a file scrolls to its diff.
import { useMemo } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { rowStopProps, useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { selectChangeScope, useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { LineCountBadges } from '../widgets/LineCountBadges';
import { useChangesFiles } from './changedFiles';
import { ChangesFileLabel, splitPath } from './ChangesFileLabel';
import { useGrowingList } from './useGrowingList';
import { FADES_WHILE_BUSY, GapNotice, NoRepositoryNotice } from './notices';

export interface ChangesPanelListProps {
  sessionId: string;
  cwd: string;
  baseRef: string;
}

/** The message to show instead of the files, or null if there are any. */
export function resolveChangesPanelState(loading: boolean, isRepo: boolean | null, files: number): string | null {
  if (loading || isRepo === null) return 'Loading…';
  return files === 0 ? 'No changes in this scope.' : null;
}

export const ChangesPanelList = (props: ChangesPanelListProps) => <FolderChanges key={props.cwd} {...props} />;

function FolderChanges({ sessionId, cwd, baseRef }: ChangesPanelListProps) {
  const scope = useWorkPanelExplorerStore((state) => selectChangeScope(state, sessionId));
  const navigateToChange = useWorkPanelExplorerStore((state) => state.navigateToChange);
  const { fileTree, listedScope, gap, isRepo, problem, loading } = useChangesFiles(cwd, scope, true, baseRef);
  const files = useMemo(() => fileTree.toSorted((a, b) => a.path.localeCompare(b.path)), [fileTree]);
  const { rendered, end } = useGrowingList(files.length);
  const paths = useMemo(() => files.slice(0, rendered).map(({ path }) => path), [files, rendered]);
  const { stop, listProps } = useRowFocus(paths);

  if (!loading && isRepo === false) return <NoRepositoryNotice problem={problem} />;
  const message = resolveChangesPanelState(loading, isRepo, files.length);
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {gap && <GapNotice message={gap} />}
      {message ? (
        !gap && <PaneNotice isDelayed={loading || isRepo === null}>{message}</PaneNotice>
      ) : (
        <div
          {...listProps}
          aria-busy={listedScope !== scope}
          className={cn('min-h-0 flex-1 overflow-y-auto p-1', FADES_WHILE_BUSY)}
        >
          <ul>
            {files.slice(0, rendered).map(({ path, additions, deletions }) => (
              <li key={path} data-row={path}>
                <button
                  type="button"
                  title={path}
                  {...rowStopProps(path === stop)}
                  onClick={() => navigateToChange(sessionId, path)}
                  className="flex h-7 w-full items-center justify-between gap-2 rounded-md px-2 text-left -outline-offset-2 hover:bg-hover"
                >
                  <ChangesFileLabel {...splitPath(path)} />
                  <LineCountBadges additions={additions} deletions={deletions} hideZero />
                </button>
              </li>
            ))}
            {end}
          </ul>
        </div>
      )}
    </div>
  );
}
