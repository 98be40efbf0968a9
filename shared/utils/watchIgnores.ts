// Folders whose changes are not reported: data of version control systems, dependencies and caches. They may contain
// more files than everything else, and change constantly. The list leaves out names that some projects put under
// version control.

const IGNORED_FOLDERS = [
  ...['.git', '.hg', '.svn', '.jj'],
  ...['node_modules', 'bower_components', '.pnpm-store', '.venv', 'venv', '.terraform', '.direnv'],
  ...['.cache', '.parcel-cache', '.turbo', '.nx/cache', '.gradle', '.next', '.nuxt', '.svelte-kit'],
  ...['__pycache__', '.mypy_cache', '.pytest_cache', '.ruff_cache', '.tox', '.nox'],
  // Data of package managers in the user's home.
  ...['.npm', '.nvm', '.rustup', '.cargo/registry', '.cargo/git', '.m2/repository', 'go/pkg/mod', 'Library/Caches'],
  // Files to which the application and the agent write constantly.
  ...['.config/vexel/desktop', '.config/vexel/harness/sessions'],
];

/** Only what is inside `.git` is ignored, so that a new or deleted repository is reported. */
const IGNORED_TREES = IGNORED_FOLDERS.map((name) => (name === '.git' ? '.git/*' : name));

/**
 * Patterns for paths relative to the watched folder. All names are in one pattern, because each pattern is compared
 * with every file, which takes seconds in a home folder.
 */
export const FS_WATCH_IGNORES: readonly string[] = [`**/{${IGNORED_TREES.join(',')}}/**`];

/** Normalises a relative path, whichever separators it uses. */
export const normalizeRelPath = (path: string): string =>
  path
    .split(/[/\\]/)
    .filter((part) => part !== '' && part !== '.')
    .join('/');

export function isFsWatchIgnored(path: string): boolean {
  const inside = `/${normalizeRelPath(path)}/`;
  return IGNORED_FOLDERS.some((name) => inside.includes(`/${name}/`));
}
