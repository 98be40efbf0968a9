// Paths as text, of any system: nothing here touches a disk. Drive and network paths compare without regard to case.

/** Also true for a path that starts at the user's home (`~`, `$HOME`, `${HOME}`). */
export const isAbsolutePath = (path: string): boolean =>
  /^(?:[/\\]|[A-Za-z]:[/\\]|(?:~|\$HOME|\$\{HOME\})(?:[/\\]|$))/.test(path);

const withoutEndSeparators = (path: string): string => path.replace(/[/\\]+$/, '');

const comparable = (path: string): string => {
  const slashed = path.replaceAll('\\', '/');
  return /^(?:[A-Za-z]:|\/\/)/.test(slashed) ? slashed.toLowerCase() : slashed;
};

export const toAbsolutePath = (root: string | null | undefined, path: string): string =>
  !root || isAbsolutePath(path) ? path : `${withoutEndSeparators(root)}/${path.replace(/^\.\//, '')}`;

/**
 * Marks a relative path as one. A folder may hold a file named `~` or `$HOME`, which would otherwise be taken for the
 * user's home.
 */
export const markRelative = (path: string): string => (isAbsolutePath(path) ? `./${path}` : path);

/** The part of a path that lies below the folder; null when it lies elsewhere or is the folder itself. */
export function relativeToCwd(cwd: string | null | undefined, absPath: string): string | null {
  const base = withoutEndSeparators(cwd ?? '');
  if (base === '' || !comparable(absPath).startsWith(`${comparable(base)}/`)) return null;
  return markRelative(absPath.slice(base.length + 1));
}

/** Relative, with forward slashes, where the path lies below the root; else as it is. */
export const relativizeToRoot = (path: string, root: string | null | undefined): string =>
  relativeToCwd(root, path)?.replaceAll('\\', '/') ?? path;

/** What the menus of a file copy. */
export const buildCopyPaths = (cwd: string | null | undefined, absolute: string) => ({
  absolute,
  relative: relativeToCwd(cwd, absolute),
});

export const fileBaseName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path;

/** The path with a leading `~`, `$HOME` or `${HOME}` replaced by the home folder. */
export const expandHomeAnchor = (path: string, home: string): string =>
  path.replace(/^(?:~|\$HOME|\$\{HOME\})(?=[/\\]|$)/, () => withoutEndSeparators(home));

/** The path of a "file:" address; null for any other one, and for a file on another computer. */
export function fileUriToPath(uri: string): string | null {
  const url = URL.canParse(uri) ? new URL(uri) : undefined;
  // "localhost" is read as no host.
  if (url?.protocol !== 'file:' || url.host !== '') return null;
  try {
    const path = decodeURIComponent(url.pathname);
    return /^\/[A-Za-z]:(?:[/\\]|$)/.test(path) ? path.slice(1).replaceAll('/', '\\') : path;
  } catch {
    return null;
  }
}
