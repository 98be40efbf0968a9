// Addresses of the web, as people type them and as they may leave for the operating system: the page asks before it shows
// a link as one, the main process before it opens anything.
export const ALLOWED_PROTOCOLS: readonly string[] = ['http:', 'https:', 'mailto:', 'tel:', 'file:'];

export function isSafeExternalUrl(text: string): boolean {
  return URL.canParse(text) && ALLOWED_PROTOCOLS.includes(new URL(text).protocol);
}

/** What a user types has no scheme as often as not. */
export function normalizeUrl(text: string): string {
  const address = text.trim();
  return /^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `http://${address}`;
}
