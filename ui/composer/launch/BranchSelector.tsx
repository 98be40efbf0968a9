// The menu of branches that a new code session can start from.
import { ChevronDown, GitBranch, Globe, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import type { BranchDrift } from '@/shared/types/git';
import { gitKeys } from '@/ui/components/workspace/queryKeys';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { ChoiceMark, DropdownMenuItem } from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { MiddleEllipsisText } from '@/ui/foundation/kit/MiddleEllipsisText';
import { SearchableSelect } from '@/ui/foundation/kit/SearchableSelect';
import { queryClient } from '@/ui/foundation/queryClient';
import { showToast } from '@/ui/foundation/toast';
import { SELECTOR_TRIGGER } from '../selectors/SelectorFrame';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import type { BranchOption } from './branches';

const showFailure = (why: string): void => showToast('error', `Couldn't fetch branches: ${why}`);

function useBranchActions(repoPath: string) {
  const [busy, setBusy] = useState(false);
  async function fetchAll() {
    setBusy(true);
    try {
      const result = await ipc.gitFetch(repoPath);
      if (result.ok) return await queryClient.invalidateQueries({ queryKey: gitKeys.branches(repoPath) });
      // Git's message contains addresses and folders, so only the user may see it.
      console.error('[useBranchActions] gitFetch failed');
      showFailure(result.stderr || 'unknown error');
    } catch (error) {
      console.error('[useBranchActions] gitFetch threw', loggableError(error));
      showFailure(errorMessage(error));
    } finally {
      setBusy(false);
    }
  }
  return { busy, fetchAll };
}

interface BranchSelectorProps {
  repoPath: string;
  options: readonly BranchOption[];
  /** An option's id, or a branch that no longer exists. */
  selected: string;
  onSelect(ref: string): void;
}

export function BranchSelector({ repoPath, options, selected, onSelect }: BranchSelectorProps) {
  const { busy, fetchAll } = useBranchActions(repoPath);
  return (
    <SearchableSelect
      options={options}
      value={selected}
      onValueChange={onSelect}
      ariaLabel={`Branch: ${selected}`}
      renderTrigger={() => (
        <button
          type="button"
          title={`Branch: ${selected}`}
          className={cn(SELECTOR_TRIGGER, 'h-6.5 min-w-0 rounded-full')}
        >
          <GitBranch className="size-3.5" />
          <span {...USER_CONTENT} className="truncate">
            {selected}
          </span>
          <ChevronDown aria-hidden className="size-3 transition-transform group-aria-expanded:rotate-180" />
        </button>
      )}
      renderOption={(option, isSelected) => (
        <BranchRow key={option.id} item={option} isSelected={isSelected} busy={busy} onPick={onSelect} />
      )}
      searchAction={
        <IconButton
          label="Fetch from all remotes"
          icon={<RefreshCw className={cn('size-3.5', busy && 'animate-spin')} />}
          size="sm"
          disabled={busy}
          onClick={() => void fetchAll()}
        />
      }
      searchPlaceholder="Search branches"
      emptyLabel="No branches"
      noMatchLabel="No branches match"
      menuClassName="w-96"
    />
  );
}

interface BranchRowProps {
  item: BranchOption;
  isSelected: boolean;
  busy: boolean;
  onPick(ref: string): void;
}

const BranchRow = ({ item, isSelected, busy, onPick }: BranchRowProps) => (
  <DropdownMenuItem
    disabled={busy}
    aria-current={isSelected || undefined}
    title={item.label}
    onSelect={() => onPick(item.id)}
  >
    {item.isRemoteOnly ? <Globe className="size-3.5" /> : <GitBranch className="size-3.5" />}
    <span className="flex min-w-0 flex-1">
      <MiddleEllipsisText text={item.label} />
    </span>
    <BranchDriftBadge drift={item.drift} />
    <ChoiceMark isChosen={isSelected} />
  </DropdownMenuItem>
);

function BranchDriftBadge({ drift }: { drift: BranchDrift | undefined }) {
  if (!drift || drift.gone || drift.ahead + drift.behind === 0) return null;
  return (
    <span className="shrink-0 font-mono text-xs text-muted-foreground">
      {drift.ahead > 0 && `↑${drift.ahead}`}
      {drift.behind > 0 && `↓${drift.behind}`}
    </span>
  );
}
