// Has the main process tell of changes below a folder for as long as something on the page shows it.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';

type Watch = 'RepoState' | 'Files';

/** Without a watch, what shows is as it was last read. The main process tries again by itself. */
const ignore = (): void => {};

/** How many readers there are; the main process is told of the first and the last. */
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
  /** Branches and commits. */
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
