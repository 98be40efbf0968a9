// Folders whose changes nobody is told of: a version control's own, dependencies and caches. They may hold more files
// than everything else, and change without end. No name is here that some projects keep under version control.

const IGNORED_FOLDERS = [
  ...['.git', '.hg', '.svn', '.jj'],
  ...['node_modules', 'bower_components', '.pnpm-store', '.venv', 'venv', '.terraform', '.direnv'],
  ...['.cache', '.parcel-cache', '.turbo', '.nx/cache', '.gradle', '.next', '.nuxt', '.svelte-kit'],
  ...['__pycache__', '.mypy_cache', '.pytest_cache', '.ruff_cache', '.tox', '.nox'],
  // What package managers keep in the user's home.
  ...['.npm', '.nvm', '.rustup', '.cargo/registry', '.cargo/git', '.m2/repository', 'go/pkg/mod', 'Library/Caches'],
  // What the application and the agent note down themselves whenever something happens.
  ...['.config/vexel/desktop', '.config/vexel/harness/sessions'],
];

/**
 * Patterns of paths relative to the watched folder. One pattern for all names: each is held against every file of the
 * folder, which for a home folder takes seconds.
 */
export const FS_WATCH_IGNORES: readonly string[] = [`**/{${IGNORED_FOLDERS.join(',')}}/**`];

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
