// Determines which URLs rendered Markdown may contain. Anything that a browser could run (`javascript:`, `data:`,
// unknown schemes) becomes an empty string.
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';

/** Windows paths and names with a line number look like schemes but are files: `C:\a.c`, `guide.md:12-20`. */
const FILE_LIKE = /^(?:[a-z]:(?:[/\\]|%5c)|[^:]+\.[a-z0-9]+:L?\d+(?:-L?\d+)?$)/i;

export function filterUrl(url: string): string {
  // A colon after the first slash, question mark or hash belongs to a path. Anything can be part of a scheme before it,
  // because browsers skip control characters and spaces there.
  const hasScheme = /^[^/?#]*:/.test(url);
  return !hasScheme || isSafeExternalUrl(url) || FILE_LIKE.test(url) ? url : '';
}
