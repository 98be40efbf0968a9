// Folders whose changes are not reported: data of version control systems, dependencies and caches. They may contain
// more files than everything else, and change constantly. The list leaves out names that some projects put under
// version control.

const FS_WATCH_IGNORES = [
  ...['.git', '.hg', '.svn', '.jj'],
  ...['node_modules', 'bower_components', '.pnpm-store', '.venv', 'venv', '.terraform', '.direnv'],
  ...['.cache', '.parcel-cache', '.turbo', '.nx/cache', '.gradle', '.next', '.nuxt', '.svelte-kit'],
  ...['__pycache__', '.mypy_cache', '.pytest_cache', '.ruff_cache', '.tox', '.nox'],
  // Data of package managers in the user's home.
  ...['.npm', '.nvm', '.rustup', '.cargo/registry', '.cargo/git', '.m2/repository', 'go/pkg/mod', 'Library/Caches'],
  // Files to which the application and the agent write constantly.
  ...['.config/vexel/desktop', '.config/vexel/harness/sessions'],
];

/** Normalises a relative path, whichever separators it uses. */
export const normalizeRelPath = (path: string): string =>
  path
    .split(/[/\\]/)
    .filter((part) => part !== '' && part !== '.')
    .join('/');

export function isFsWatchIgnored(path: string): boolean {
  const inside = `/${normalizeRelPath(path)}/`;
  return FS_WATCH_IGNORES.some((name) => inside.includes(`/${name}/`));
}
