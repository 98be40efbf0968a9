// Refreshes what the page has cached about a folder when the folder changes. Only what the change affects is read
// again.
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

/** If a folder was moved or replaced, only the folder itself is reported, and not what it contains. */
const isWithin = (changed: ReadonlySet<string>, path: string): boolean =>
  path !== '' && (changed.has(path) || isWithin(changed, dirnameOf(path)));

/** Changes to such a path are never reported, so it has to be read again after every other change. */
const canNeverBeWatched = (path: string): boolean => isAbsolutePath(path) || isFsWatchIgnored(path);

/** A read that has failed may succeed now. */
function hasFailed({ state }: Query): boolean {
  if (state.status === 'error') return true;
  const { data } = state;
  return isRecord(data) && (data.content === '' || data.base64 === null || data.dataUrl === null);
}

/**
 * A query that is already running may return outdated data, so it is repeated. It isn't cancelled, because during
 * continuous changes none would ever finish.
 */
function refetch(client: QueryClient, filters: QueryFilters): void {
  const once = { cancelRefetch: false };
  for (const query of client.getQueryCache().findAll({ ...filters, fetchStatus: 'fetching' })) {
    const again = () => client.invalidateQueries({ queryKey: query.queryKey, exact: true }, once);
    void query.fetch().then(again, again);
  }
  void client.invalidateQueries(filters, once);
}

/** The paths are relative to the folder. Without them, anything may have changed. */
export function invalidateRepoCache(client: QueryClient, cwd: string, changedPaths?: Iterable<string>): void {
  const folder = normalizeCwd(cwd);
  refetch(client, { queryKey: ['git', folder] });
  if (!changedPaths) {
    refetch(client, { queryKey: ['fs', folder] });
    return;
  }
  const changed = new Set(Array.from(changedPaths, normalizeRelPath));
  const changedDirs = new Set(Array.from(changed, dirnameOf));
  refetch(client, {
    queryKey: ['fs', folder],
    predicate(query) {
      const [, , operation, path = ''] = query.queryKey as string[];
      if (canNeverBeWatched(path) || hasFailed(query)) return true;
      const place = normalizeRelPath(path);
      return isWithin(changed, place) || (operation === 'listDir' && changedDirs.has(place));
    },
  });
}

/** Changes come in bursts, so they are collected until none has arrived for this long. */
const REPO_EVENT_DEBOUNCE_MS = 300;
/** If changes never stop, they are applied at this interval. */
const MAX_WAIT_MS = 2000;

interface PendingChange {
  cwd: string;
  /** Undefined once a change has arrived that doesn't name its files. */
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

/** Keeps everything that is shown of files and git up to date. Only `App` calls this, once. */
export function useRepoEventInvalidation(): void {
  const [changes] = useState(() => new RepoChanges());
  useMainEvents(useCallback((event) => changes.note(event), [changes]));
  useEffect(() => () => changes.forget(), [changes]);
}
