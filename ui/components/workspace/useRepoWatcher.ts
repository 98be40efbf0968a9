// Has the main process report changes in a folder while something on the page shows that folder.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';

type Watch = 'RepoState' | 'Files';

/** If watching fails, the page keeps what it has read last. The main process tries again by itself. */
const ignore = (): void => {};

/** The number of readers for each watch. The main process is only notified of the first and the last one. */
const readers = new Map<string, number>();

function hold(watch: Watch, cwd: string): () => void {
  const key = `${watch}:${cwd}`;
  const count = readers.get(key) ?? 0;
  readers.set(key, count + 1);
  if (count === 0) ipc[`watch${watch}`](cwd).catch(ignore);
  return () => {
    const left = readers.get(key)! - 1;
    readers.set(key, left);
    if (left > 0) return;
    readers.delete(key);
    ipc[`stopWatch${watch}`](cwd).catch(ignore);
  };
}

interface RepoWatcherOptions {
  /** Watches branches and commits. */
  repoState?: boolean;
  files?: boolean;
  active?: boolean;
}

export function useRepoWatcher(
  cwd: string | null | undefined,
  { repoState = false, files = false, active = true }: RepoWatcherOptions,
): void {
  useEffect(() => {
    if (!cwd || !active) return;
    const holds = [repoState && hold('RepoState', cwd), files && hold('Files', cwd)];
    return () => holds.forEach((release) => release && release());
  }, [cwd, repoState, files, active]);
}
