// Where in its file an HTML preview stands.

/** The query and the anchor at which a view shows the file; null while it shows something else. */
export function previewSuffix(url: string, previewUrl: string): string | null {
  if (!URL.canParse(url)) return null;
  const shown = new URL(url);
  const { search, hash } = shown;
  shown.search = '';
  shown.hash = '';
  return shown.href === new URL(previewUrl).href ? search + hash : null;
}
