// Converts thrown values to messages for the user and for the console.

/**
 * The main process starts its message with this when it rejects a payload. The text after it names the invalid value.
 */
const REFUSED_PAYLOAD = /^Invalid IPC payload for channel "[^"]*": /;

/** The text of a thrown value that is shown to the user. */
export const errorMessage = (error: unknown): string =>
  (error instanceof Error ? error.message : String(error)).replace(REFUSED_PAYLOAD, '');

export interface IpcError extends Error {
  code: string;
}

/** Whether a failure came through the bridge. Only those have a `code`. */
export const isIpcError = (error: unknown): error is IpcError =>
  error instanceof Error && 'code' in error && typeof error.code === 'string';

/**
 * A failure in the form that may be logged to the console. Console output can end up in crash reports, so it must not
 * contain the failure's message: that may quote a title, a prompt or unparsable text.
 */
export function loggableError(error: unknown): unknown {
  if (isIpcError(error)) return error.code;
  return error instanceof SyntaxError ? error.name : error;
}
