// The bar above the changed files: the scope, the number of changes, and the layout.
import { ChevronsDownUp, ChevronsUpDown, Columns2, GitBranch, GitFork, Rows2 } from 'lucide-react';
import { plural } from '@/shared/utils/plural';
import type { LineStats } from '@/ui/components/diff/lineDiff';
import { CHANGE_SCOPES, type ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { RichSelect } from '@/ui/foundation/kit/RichSelect';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { LineCountBadges } from '../widgets/LineCountBadges';

const SCOPE_LABELS: Record<ChangeScope, string> = { uncommitted: 'Uncommitted', staged: 'Staged', branch: 'Branch' };
const SCOPE_OPTIONS = CHANGE_SCOPES.map((id) => ({ id, label: SCOPE_LABELS[id] }));

interface ScopeSelectProps {
  scope: ChangeScope;
  onChange: (scope: ChangeScope) => void;
}

export const ScopeSelect = ({ scope, onChange }: ScopeSelectProps) => (
  <RichSelect
    mode="single"
    ariaLabel="Change scope"
    options={SCOPE_OPTIONS}
    value={scope}
    onValueChange={(id) => {
      const chosen = CHANGE_SCOPES.find((known) => known === id);
      if (chosen) onChange(chosen);
    }}
    className="h-7 w-29 gap-1 border-transparent bg-transparent px-1.5 font-medium hover:border-transparent hover:bg-hover"
  />
);

interface BranchChipProps {
  isWorktree: boolean;
  branch: string;
}

function BranchChip({ isWorktree, branch }: BranchChipProps) {
  const Icon = isWorktree ? GitFork : GitBranch;
  return (
    <Tooltip side="bottom" content={isWorktree ? 'This session runs in a linked git worktree' : branch}>
      <span className="hidden max-w-60 min-w-0 items-center gap-1.5 text-xs text-muted-foreground @min-[360px]:flex">
        <Icon className="size-3.5 shrink-0" />
        <span className="truncate">{branch}</span>
      </span>
    </Tooltip>
  );
}

interface ChangesHeaderMetaProps extends LineStats {
  isWorktree: boolean;
  /** Null if no branch is checked out. */
  branch: string | null;
  commits: number;
  files: number;
}

/** If there isn't enough space, the least important parts are hidden first. */
export const ChangesHeaderMeta = ({
  isWorktree,
  branch,
  commits,
  files,
  additions,
  deletions,
}: ChangesHeaderMetaProps) => (
  <>
    <span className="flex min-w-0 flex-1">
      {branch !== null && <BranchChip isWorktree={isWorktree} branch={branch} />}
    </span>
    <span className="hidden shrink-0 gap-3 text-xs text-muted-foreground @min-[580px]:flex">
      <span>
        <b className="font-semibold text-foreground">{commits}</b> {plural(commits, 'commit')}
      </span>
      <span>
        <b className="font-semibold text-foreground">{files}</b> {plural(files, 'file')}
      </span>
    </span>
    <span className="hidden px-1 @min-[300px]:block">
      <LineCountBadges additions={additions} deletions={deletions} />
    </span>
  </>
);

interface LayoutButtonsProps {
  sideBySide: boolean;
  onToggleSideBySide: () => void;
  allCollapsed: boolean;
  onToggleAll: () => void;
}

export const LayoutButtons = ({ sideBySide, onToggleSideBySide, allCollapsed, onToggleAll }: LayoutButtonsProps) => (
  <span className="flex shrink-0">
    <IconButton
      size="sm"
      label={sideBySide ? 'Switch to inline view' : 'Switch to split view'}
      icon={sideBySide ? <Columns2 /> : <Rows2 />}
      onClick={onToggleSideBySide}
    />
    <IconButton
      size="sm"
      label={allCollapsed ? 'Expand all files' : 'Collapse all files'}
      aria-pressed={allCollapsed}
      icon={allCollapsed ? <ChevronsUpDown /> : <ChevronsDownUp />}
      onClick={onToggleAll}
      className="aria-pressed:bg-selected aria-pressed:text-foreground"
    />
  </span>
);
