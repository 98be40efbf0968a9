// Resolves the links and images of a Markdown file that refer to other files, relative to the file's own folder.
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import { isAbsolutePath, relativizeToRoot } from '@/shared/utils/filePaths';
import { normalizePath, toForwardSlashes } from '@/ui/components/markdown/fileReferences';

const SCHEME_RE = /^[a-z][a-z\d+.-]*:/i;

/** False for a link within the text, and for an address with a scheme. */
export function isFileLink(href: string): boolean {
  if (href.startsWith('#')) return false;
  return isAbsolutePath(href) || !(isSafeExternalUrl(href) || SCHEME_RE.test(href));
}

/** Returns the path without the query and the anchor. */
function stripLinkDecorations(href: string): string | undefined {
  try {
    return decodeURIComponent(href.replace(/[#?].*$/s, '')) || undefined;
  } catch {
    return undefined;
  }
}

/** Returns a path that is relative to the session's folder or absolute, or undefined if the link leads nowhere. */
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
