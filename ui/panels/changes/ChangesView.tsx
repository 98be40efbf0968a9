// Shows everything that differs from the state in git, file by file.
import { useMemo } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { useGitCommitsAhead } from '@/ui/components/workspace/gitQueries';
import { useWorktreeCwd } from '@/ui/components/workspace/useWorktreeCwd';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { selectChangeScope, useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { useConfig } from '@/ui/foundation/useConfig';
import { useChangesFiles } from './changedFiles';
import { ChangesDiffList } from './ChangesDiffList';
import { ChangesHeaderMeta, LayoutButtons, ScopeSelect } from './ChangesHeader';
import { GapNotice, NoRepositoryNotice } from './notices';
import { useRowExpansionController } from './useRowExpansionController';

export interface ChangesViewProps {
  session: SessionMeta;
  /** The key under which the panel keeps the session's tabs. */
  sessionId: string;
  /** Whether the tab is visible. */
  active?: boolean;
}

export function ChangesView(props: ChangesViewProps) {
  const { cwd, loading } = useWorktreeCwd(props.session);
  return (
    <div className="@container flex h-full min-h-0 flex-col">
      {cwd ? (
        <FolderChanges key={`${props.sessionId} ${cwd}`} {...props} cwd={cwd} />
      ) : (
        <PaneNotice isDelayed={loading}>
          {loading ? 'Loading…' : 'No repo root — start a conversation in this session first'}
        </PaneNotice>
      )}
    </div>
  );
}

function FolderChanges({ session, sessionId, active = true, cwd }: ChangesViewProps & { cwd: string }) {
  const scope = useWorkPanelExplorerStore((state) => selectChangeScope(state, sessionId));
  const setChangeScope = useWorkPanelExplorerStore((state) => state.setChangeScope);
  const { fileTree, listedScope, gap, isRepo, problem, branch, isDetached, loading } = useChangesFiles(
    cwd,
    scope,
    active,
    session.baseRef,
  );
  const commits = useCommitCount(session, cwd, isRepo);
  const { sideBySide, toggleSideBySide } = useDiffSideBySide(sessionId);
  const { isExpanded, allRowsCollapsed, applyBulkCommand, onExpansionChange } = useRowExpansionController();
  const paths = useMemo(() => fileTree.map(({ path }) => path), [fileTree]);
  const totals = useMemo(
    () => ({
      additions: fileTree.reduce((sum, file) => sum + file.additions, 0),
      deletions: fileTree.reduce((sum, file) => sum + file.deletions, 0),
    }),
    [fileTree],
  );

  if (!loading && isRepo === false) return <NoRepositoryNotice problem={problem} />;

  const allCollapsed = allRowsCollapsed(paths);
  return (
    <>
      <div className="flex h-9.25 shrink-0 items-center gap-2 overflow-hidden border-b px-2">
        <ScopeSelect scope={scope} onChange={(next) => setChangeScope(sessionId, next)} />
        {isRepo && (
          <ChangesHeaderMeta
            isWorktree={session.isWorktree}
            branch={isDetached ? null : branch}
            commits={commits}
            files={paths.length}
            {...totals}
          />
        )}
        {paths.length > 0 && (
          <LayoutButtons
            sideBySide={sideBySide}
            onToggleSideBySide={toggleSideBySide}
            allCollapsed={allCollapsed}
            onToggleAll={() => applyBulkCommand(allCollapsed ? 'expand' : 'collapse', paths)}
          />
        )}
      </div>
      {gap && <GapNotice message={gap} />}
      {paths.length > 0 ? (
        <ChangesDiffList
          cwd={cwd}
          baseRef={session.baseRef}
          sessionId={sessionId}
          files={fileTree}
          scope={listedScope}
          isOutdated={listedScope !== scope}
          sideBySide={sideBySide}
          isExpanded={isExpanded}
          onExpansionChange={onExpansionChange}
        />
      ) : (
        !gap && <PaneNotice isDelayed={loading}>{loading ? 'Loading…' : 'No changes in this view.'}</PaneNotice>
      )}
    </>
  );
}

/** The number of commits since the session's base or, if that isn't known, the number that the session has counted. */
function useCommitCount({ baseRef, commits }: SessionMeta, cwd: string, isRepo: boolean | null): number {
  const { commitsAhead } = useGitCommitsAhead(cwd, baseRef, isRepo);
  return commitsAhead ?? commits;
}

/** The session's own choice, or else the one in the settings. */
function useDiffSideBySide(sessionId: string) {
  const { codeDefaults } = useConfig();
  const choice = useWorkPanelExplorerStore((state) => state.sideBySide[sessionId]);
  const setSideBySide = useWorkPanelExplorerStore((state) => state.setSideBySide);
  const sideBySide = choice ?? codeDefaults.diffView === 'split';
  return { sideBySide, toggleSideBySide: () => setSideBySide(sessionId, !sideBySide) };
}
