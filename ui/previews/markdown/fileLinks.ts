// Where the links and images of a Markdown file lead: to other files, from the file's own folder.
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import { isAbsolutePath, relativizeToRoot } from '@/shared/utils/filePaths';
import { normalizePath, toForwardSlashes } from '@/ui/components/markdown/fileReferences';

const SCHEME_RE = /^[a-z][a-z\d+.-]*:/i;

/** A place in the text itself, and an address with a scheme, are none. */
export function isFileLink(href: string): boolean {
  if (href.startsWith('#')) return false;
  return isAbsolutePath(href) || !(isSafeExternalUrl(href) || SCHEME_RE.test(href));
}

/** The path without the place in the file and the query behind it. */
function stripLinkDecorations(href: string): string | undefined {
  try {
    return decodeURIComponent(href.replace(/[#?].*$/s, '')) || undefined;
  } catch {
    return undefined;
  }
}

/** Relative to the session's folder, or absolute; nothing for a link that leads nowhere. */
export function resolveMarkdownLink(link: string, mdFilePath: string, cwd: string | null): string | undefined {
  const target = stripLinkDecorations(link);
  if (target === undefined) return undefined;
  if (isAbsolutePath(target)) {
    const inside = relativizeToRoot(target, cwd);
    return inside === target ? target : normalizePath(inside) || undefined;
  }
  const folder = mdFilePath.slice(0, mdFilePath.lastIndexOf('/') + 1);
  const path = normalizePath(folder + toForwardSlashes(target));
  return path === '' || path.startsWith('..') ? undefined : path;
}
