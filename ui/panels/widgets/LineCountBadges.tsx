// The number of added and deleted lines, for the lists of changed files.
import type { LineStats } from '@/ui/components/diff/lineDiff';

interface LineCountBadgesProps extends LineStats {
  hideZero?: boolean;
}

export const LineCountBadges = ({ additions, deletions, hideZero = false }: LineCountBadgesProps) => (
  <span className="flex shrink-0 gap-1.5 font-mono text-xs empty:hidden">
    {(additions > 0 || !hideZero) && <span className="text-success">+{additions}</span>}
    {(deletions > 0 || !hideZero) && <span className="text-destructive">−{deletions}</span>}
  </span>
);
