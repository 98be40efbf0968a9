// Which files of the Changes tab are unfolded: each by itself, or all at once.
import { useCallback, useState } from 'react';

type BulkKind = 'expand' | 'collapse';

interface Expansion {
  /** Holds for every file that nothing else is known of, also for one that changes later. */
  bulkKind: BulkKind;
  known: ReadonlyMap<string, boolean>;
}

/** What is known of a file is kept while it is not listed. */
export function useRowExpansionController() {
  const [{ bulkKind, known }, setExpansion] = useState<Expansion>({ bulkKind: 'expand', known: new Map() });

  const isExpanded = (path: string): boolean => known.get(path) ?? bulkKind === 'expand';
  return {
    isExpanded,
    allRowsCollapsed: (paths: readonly string[]): boolean => paths.length > 0 && !paths.some(isExpanded),
    applyBulkCommand: useCallback(
      (kind: BulkKind, paths: readonly string[]) =>
        setExpansion((last) => ({
          bulkKind: kind,
          known: new Map([...last.known, ...paths.map((path) => [path, kind === 'expand'] as const)]),
        })),
      [],
    ),
    onExpansionChange: useCallback(
      (path: string, expanded: boolean) =>
        setExpansion((last) =>
          last.known.get(path) === expanded ? last : { ...last, known: new Map(last.known).set(path, expanded) },
        ),
      [],
    ),
  };
}
