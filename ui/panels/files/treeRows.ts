// The file tree as a flat list of the rows in its open folders.
import { useMemo } from 'react';
import type { DirEntry } from '@/shared/types/files';
import { useListDir, useListDirs } from '@/ui/components/workspace/fileQueries';
import { ancestorDirs, useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';

export interface TreeRow extends Pick<DirEntry, 'path' | 'name' | 'type'> {
  depth: number;
  isExpanded: boolean;
  /** Whether the folder's own listing is still being read. */
  isLoading: boolean;
}

const NO_DIRS: ReadonlySet<string> = new Set();

export function useTreeRows(cwd: string, sessionId: string) {
  const expanded = useWorkPanelExplorerStore((state) => state.expandedDirs[sessionId]) ?? NO_DIRS;
  // Folders inside a collapsed folder aren't read.
  const shownDirs = useMemo(
    () => [...expanded].filter((dir) => ancestorDirs(dir).every((above) => expanded.has(above))),
    [expanded],
  );
  const { entries: root, loading } = useListDir(cwd);
  const listings = useListDirs(cwd, shownDirs);

  return useMemo(() => {
    const rows: TreeRow[] = [];
    const add = (entries: readonly DirEntry[], depth: number) => {
      for (const { path, name, type } of entries) {
        const isExpanded = type === 'dir' && expanded.has(path);
        const listing = isExpanded ? listings.get(path) : undefined;
        rows.push({ path, name, type, depth, isExpanded, isLoading: isExpanded && !listing });
        if (listing) add(listing, depth + 1);
      }
    };
    add(root, 0);
    return { rows, isComplete: !loading && !rows.some(({ isLoading }) => isLoading) };
  }, [root, loading, listings, expanded]);
}
