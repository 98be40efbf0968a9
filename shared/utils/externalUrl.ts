// Checks and completes external URLs. The page uses this before it displays a link, and the main process before it
// opens anything.
export const ALLOWED_PROTOCOLS: readonly string[] = ['http:', 'https:', 'mailto:', 'tel:', 'file:'];

export function isSafeExternalUrl(text: string): boolean {
  return URL.canParse(text) && ALLOWED_PROTOCOLS.includes(new URL(text).protocol);
}

/** Adds "http://" if there is no scheme, because users often omit it. */
export function normalizeUrl(text: string): string {
  const address = text.trim();
  return /^[a-z][a-z\d+.-]*:\/\//i.test(address) ? address : `http://${address}`;
}
