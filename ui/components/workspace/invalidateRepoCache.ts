// What the page knows of a folder grows old when the folder changes: only what the change touches is read again.
import type { Query, QueryClient, QueryFilters } from '@tanstack/react-query';
import { useCallback, useEffect, useState } from 'react';
import type { MainEvent } from '@/bridge/events';
import { isAbsolutePath } from '@/shared/utils/filePaths';
import { isRecord } from '@/shared/utils/unknownValues';
import { isFsWatchIgnored, normalizeRelPath } from '@/shared/utils/watchIgnores';
import { queryClient } from '@/ui/foundation/queryClient';
import { useMainEvents } from '@/ui/foundation/useMainEvents';
import { normalizeCwd } from './queryKeys';

const dirnameOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')));

/** No watch of the folder tells of such a path, so any change may be its own. */
const canNeverBeWatched = (path: string): boolean => isAbsolutePath(path) || isFsWatchIgnored(path);

/** There may be something to read by now. */
function hasFailed({ state }: Query): boolean {
  if (state.status === 'error') return true;
  const { data } = state;
  return isRecord(data) && (data.content === '' || data.base64 === null || data.dataUrl === null);
}

/** What is being read just now may be older than the change. It still comes, or endless changes would let none come. */
function readAnew(client: QueryClient, filters: QueryFilters): void {
  const once = { cancelRefetch: false };
  for (const query of client.getQueryCache().findAll({ ...filters, fetchStatus: 'fetching' })) {
    const again = () => client.invalidateQueries({ queryKey: query.queryKey, exact: true }, once);
    void query.fetch().then(again, again);
  }
  void client.invalidateQueries(filters, once);
}

/** The paths are relative to the folder; without them, anything may have changed. */
export function invalidateRepoCache(client: QueryClient, cwd: string, changedPaths?: Iterable<string>): void {
  const folder = normalizeCwd(cwd);
  readAnew(client, { queryKey: ['git', folder] });
  if (!changedPaths) {
    readAnew(client, { queryKey: ['fs', folder] });
    return;
  }
  const changed = new Set(Array.from(changedPaths, normalizeRelPath));
  const changedDirs = new Set(Array.from(changed, dirnameOf));
  readAnew(client, {
    queryKey: ['fs', folder],
    predicate(query) {
      const [, , operation, path = ''] = query.queryKey as string[];
      if (canNeverBeWatched(path) || hasFailed(query)) return true;
      return (operation === 'listDir' ? changedDirs : changed).has(normalizeRelPath(path));
    },
  });
}

/** Changes come in bursts: they are taken together until so long nothing has come, */
const REPO_EVENT_DEBOUNCE_MS = 300;
/** but what changes without end is shown every so often. */
const MAX_WAIT_MS = 2000;

interface PendingChange {
  cwd: string;
  /** Absent once something changed that nobody named. */
  paths: Set<string> | undefined;
  since: number;
  timer?: ReturnType<typeof setTimeout>;
}

class RepoChanges {
  readonly #pending = new Map<string, PendingChange>();

  note(event: MainEvent): void {
    if (event.type !== 'repoStateChanged' && event.type !== 'filesChanged' && event.type !== 'workspaceChanged') return;
    const key = normalizeCwd(event.cwd);
    const change = this.#pending.get(key) ?? { cwd: event.cwd, paths: new Set<string>(), since: Date.now() };
    this.#pending.set(key, change);
    if (event.type === 'filesChanged' && event.paths) for (const path of event.paths) change.paths?.add(path);
    else change.paths = undefined;

    clearTimeout(change.timer);
    const rest = change.since + MAX_WAIT_MS - Date.now();
    change.timer = setTimeout(
      () => {
        this.#pending.delete(key);
        invalidateRepoCache(queryClient, change.cwd, change.paths);
      },
      Math.min(REPO_EVENT_DEBOUNCE_MS, Math.max(0, rest)),
    );
  }

  forget(): void {
    for (const { timer } of this.#pending.values()) clearTimeout(timer);
    this.#pending.clear();
  }
}

/** Keeps everything that is shown of files and git up to date. `App` calls it once. */
export function useRepoEventInvalidation(): void {
  const [changes] = useState(() => new RepoChanges());
  useMainEvents(useCallback((event) => changes.note(event), [changes]));
  useEffect(() => () => changes.forget(), [changes]);
}
