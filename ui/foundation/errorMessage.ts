// Thrown values as texts: for the user, and for the console.

/** How the main process begins when it refuses what the page sent. What follows says which value is wrong. */
const REFUSED_PAYLOAD = /^Invalid IPC payload for channel "[^"]*": /;

/** What a thrown value says to the user. */
export const errorMessage = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(REFUSED_PAYLOAD, '');

export interface IpcError extends Error {
  code: string;
}

/** Whether a failure came through the bridge; any other error has no text for a `code`. */
export const isIpcError = (error: unknown): error is IpcError =>
  error instanceof Error && 'code' in error && typeof error.code === 'string';

/**
 * A failure as the console may tell it. What the console says can leave with crash reports, and the words of a failure
 * are the user's to read: they may quote a title, a prompt, or the text that could not be parsed.
 */
export function withoutWords(error: unknown): unknown {
  if (isIpcError(error)) return error.code;
  return error instanceof SyntaxError ? error.name : error;
}
