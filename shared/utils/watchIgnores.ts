// Folders whose changes nobody is told of: a version control's own, dependencies and caches. They may hold more files
// than everything else, and change without end. No name is here that some projects keep under version control.

const IGNORED_FOLDERS = [
  ...['.git', '.hg', '.svn'],
  ...['node_modules', 'bower_components', '.pnpm-store', '.venv', 'venv', '.terraform'],
  ...[
    '.cache',
    '.parcel-cache',
    '.turbo',
    '.gradle',
    '__pycache__',
    '.mypy_cache',
    '.pytest_cache',
    '.ruff_cache',
    '.tox',
  ],
  // The application's own data, which it changes whenever something happens: its log above all.
  '.config/vexel/desktop',
];

/** As patterns of paths relative to the watched folder. */
export const FS_WATCH_IGNORES: readonly string[] = IGNORED_FOLDERS.flatMap((name) => [`**/${name}`, `**/${name}/**`]);

/** One spelling for a relative path, whichever separators it was written with. */
export const normalizeRelPath = (path: string): string =>
  path
    .split(/[/\\]/)
    .filter((part) => part !== '' && part !== '.')
    .join('/');

export function isFsWatchIgnored(path: string): boolean {
  const inside = `/${normalizeRelPath(path)}/`;
  return IGNORED_FOLDERS.some((name) => inside.includes(`/${name}/`));
}
