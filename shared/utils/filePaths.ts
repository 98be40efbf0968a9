// Handles paths of any platform as text, without accessing the disk. Drive and network paths are compared
// case-insensitively.

/** Also true for paths that start with the user's home (`~`, `$HOME`, `${HOME}`). */
export const isAbsolutePath = (path: string): boolean =>
  /^(?:[/\\]|[A-Za-z]:[/\\]|(?:~|\$HOME|\$\{HOME\})(?:[/\\]|$))/.test(path);

const withoutEndSeparators = (path: string): string => path.replace(/[/\\]+$/, '');

const comparable = (path: string): string => {
  const slashed = path.replaceAll('\\', '/');
  return /^(?:[A-Za-z]:|\/\/)/.test(slashed) ? slashed.toLowerCase() : slashed;
};

export const toAbsolutePath = (root: string | null | undefined, path: string): string =>
  !root || isAbsolutePath(path) ? path : `${withoutEndSeparators(root)}/${path.replace(/^\.\//, '')}`;

/** Adds "./" to a relative path that looks absolute, because a file may be named `~` or `$HOME`. */
export const markRelative = (path: string): string => (isAbsolutePath(path) ? `./${path}` : path);

/** The path relative to the folder, or null if it is outside the folder or the folder itself. */
export function relativeToCwd(cwd: string | null | undefined, absPath: string): string | null {
  const base = withoutEndSeparators(cwd ?? '');
  if (base === '' || !comparable(absPath).startsWith(`${comparable(base)}/`)) return null;
  return markRelative(absPath.slice(base.length + 1));
}

/** Returns a relative path with forward slashes if the path is inside the root; otherwise returns it unchanged. */
export const relativizeToRoot = (path: string, root: string | null | undefined): string =>
  relativeToCwd(root, path)?.replaceAll('\\', '/') ?? path;

/** The paths that a file's context menu can copy. */
export const buildCopyPaths = (cwd: string | null | undefined, absolute: string) => ({
  absolute,
  relative: relativeToCwd(cwd, absolute),
});

export const fileBaseName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path;

/** Replaces a leading `~`, `$HOME` or `${HOME}` with the home folder. */
export const expandHomeAnchor = (path: string, home: string): string =>
  path.replace(/^(?:~|\$HOME|\$\{HOME\})(?=[/\\]|$)/, () => withoutEndSeparators(home));

/** The path of a "file:" URI. Null for other URIs, and for files on another computer. */
export function fileUriToPath(uri: string): string | null {
  const url = URL.canParse(uri) ? new URL(uri) : undefined;
  // `URL` removes the host if it is "localhost".
  if (url?.protocol !== 'file:' || url.host !== '') return null;
  try {
    const path = decodeURIComponent(url.pathname);
    return /^\/[A-Za-z]:(?:[/\\]|$)/.test(path) ? path.slice(1).replaceAll('/', '\\') : path;
  } catch {
    return null;
  }
}
