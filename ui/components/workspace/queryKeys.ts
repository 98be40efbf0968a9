// The keys of the page's query cache for everything about a folder: first "git" or "fs", then the folder, then the
// operation. So all data about one folder can be refreshed together.
import type { GitDiffScope } from '@/shared/types/git';

type Folder = string | null | undefined;

/** Returns the same spelling for every way to write a folder. Requests and watches use the original spelling. */
export const normalizeCwd = (cwd: string): string => cwd.replace(/\/+/g, '/').replace(/\/$/, '');

const inArea =
  (area: 'git' | 'fs', operation: string) =>
  (cwd: Folder, ...args: string[]) =>
    [area, normalizeCwd(cwd ?? ''), operation, ...args] as const;

export const gitKeys = {
  status: inArea('git', 'status'),
  repoInfo: inArea('git', 'repoInfo'),
  /** An empty path means all files. */
  diff: (cwd: Folder, scope: GitDiffScope, file = '', baseRef = '') => inArea('git', 'diff')(cwd, scope, file, baseRef),
  untrackedLineCounts: (cwd: Folder, paths: readonly string[]) =>
    inArea('git', 'untrackedLineCounts')(cwd, paths.join('\0')),
  showFile: (cwd: Folder, ref: string, path: string) => inArea('git', 'showFile')(cwd, ref, path),
  mergeBase: (cwd: Folder, baseRef = '') => inArea('git', 'mergeBase')(cwd, baseRef),
  branches: inArea('git', 'branches'),
  commitsAhead: (cwd: Folder, baseRef: string) => inArea('git', 'commitsAhead')(cwd, baseRef),
};

export const FS_READ_KINDS = ['readFile', 'readDocument', 'readPdf', 'readSlides', 'readSheet', 'readImage'] as const;
export type FsReadKind = (typeof FS_READ_KINDS)[number];

/** Each key ends with the path. */
export const fsKeys = {
  listDir: (cwd: Folder, dirPath = '') => inArea('fs', 'listDir')(cwd, dirPath),
  read: (kind: FsReadKind, cwd: Folder, path: string) => inArea('fs', kind)(cwd, path),
};
