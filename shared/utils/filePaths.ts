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
  !root || isAbsolutePath(path) ? path : `${withoutEndSeparators(root)}/${path}`;

/** The part of a path that lies below the folder; null when it lies elsewhere or is the folder itself. */
export function relativeToCwd(cwd: string | null | undefined, absPath: string): string | null {
  const base = withoutEndSeparators(cwd ?? '');
  if (base === '' || !comparable(absPath).startsWith(`${comparable(base)}/`)) return null;
  return absPath.slice(base.length + 1);
}

/** Relative, with forward slashes, where the path lies below the root; else as it is. */
export const relativizeToRoot = (path: string, root: string | null | undefined): string =>
  relativeToCwd(root, path)?.replaceAll('\\', '/') ?? path;

export const fileBaseName = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? path;

/** The path with a leading `~`, `$HOME` or `${HOME}` replaced by the home folder. */
export const expandHomeAnchor = (path: string, home: string): string =>
  path.replace(/^(?:~|\$HOME|\$\{HOME\})(?=[/\\]|$)/, () => withoutEndSeparators(home));
