// The number of added and deleted lines.
import type { LineStats } from './lineDiff';

export function DiffCounts({ additions, deletions }: LineStats) {
  if (additions + deletions === 0) return null;
  return (
    <span className="shrink-0 font-mono text-xs">
      {additions > 0 && <span className="text-success">+{additions}</span>}
      {additions > 0 && deletions > 0 && ' '}
      {deletions > 0 && <span className="text-destructive">-{deletions}</span>}
    </span>
  );
}
