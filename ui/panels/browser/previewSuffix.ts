// The part of an HTML preview's address that isn't the file itself.

/** Returns the query and the anchor with which a view shows the file, or null if it shows something else. */
export function previewSuffix(url: string, previewUrl: string): string | null {
  if (!URL.canParse(url)) return null;
  const shown = new URL(url);
  const { search, hash } = shown;
  shown.search = '';
  shown.hash = '';
  return shown.href === new URL(previewUrl).href ? search + hash : null;
}
