// Compares paths as text, without accessing the disk. Callers must resolve links themselves.

/**
 * Returns the path relative to `root`, with forward slashes (empty for the root itself), or null if it is outside. Both
 * paths must be absolute; "." and ".." are resolved first.
 */
export function workspaceRelativePath(root: string, path: string): string | null {
  const windows = /^([A-Za-z]:[\\/]|\\\\)/.test(root);
  const rootParts = segments(root, windows);
  const pathParts = segments(path, windows);
  if (!rootParts || !pathParts) return null;
  const same = (a: string | undefined, b: string) => a === b || (windows && a?.toLowerCase() === b.toLowerCase());
  if (!rootParts.every((part, index) => same(pathParts[index], part))) return null;
  return pathParts.slice(rootParts.length).join('/');
}

/** Returns null for a relative path. */
function segments(path: string, windows: boolean): string[] | null {
  if (windows ? !/^([A-Za-z]:)?[\\/]/.test(path) : !path.startsWith('/')) return null;
  const parts: string[] = [];
  for (const part of path.split(windows ? /[\\/]/ : '/')) {
    if (part === '..') parts.pop();
    else if (part !== '' && part !== '.') parts.push(part);
  }
  return parts;
}
