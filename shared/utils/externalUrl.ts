// Which links may leave for the operating system. The page asks before it shows a link as one, the main process
// before it opens anything.
export const ALLOWED_PROTOCOLS: readonly string[] = ['http:', 'https:', 'mailto:', 'tel:', 'file:'];

export function isSafeExternalUrl(text: string): boolean {
  return URL.canParse(text) && ALLOWED_PROTOCOLS.includes(new URL(text).protocol);
}
