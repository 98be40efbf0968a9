// Which files in the Changes tab are expanded. The user can change a single file or all of them.
import { useCallback, useState } from 'react';

type BulkKind = 'expand' | 'collapse';

interface Expansion {
  /** Applies to every file that isn't in `known`, including files that change later. */
  bulkKind: BulkKind;
  known: ReadonlyMap<string, boolean>;
}

/** The state of a file is kept while the file isn't listed. */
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
