// The errors that the page must recognise, and functions that convert any thrown value into text or a failed reply.
// Code that handles a failure checks `code`, never the message.
import type { IpcResult } from '@/bridge/operations';
import { isConnectionClosedMessage } from '@/shared/acp/connectionClosed';
import { ACP_METHOD_NOT_FOUND_CODE, AGENT_UNSUPPORTED } from '@/shared/acp/protocol';
import { isRecord } from '@/shared/utils/unknownValues';

/** The base class of all errors for the page. `name` is the name of the concrete class. */
export abstract class MainError extends Error {
  abstract readonly code: string;

  constructor(message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = new.target.name;
  }
}

export class GitCheckoutError extends MainError {
  readonly code = 'GIT_CHECKOUT';
}

export class GitWorktreeError extends MainError {
  readonly code = 'GIT_WORKTREE';

  static from(cause: unknown): GitWorktreeError {
    return new GitWorktreeError(errorMessage(cause), cause);
  }
}

export class AuthInProgressError extends MainError {
  readonly code = 'AUTH_IN_PROGRESS';
}

export class AuthAbortedError extends MainError {
  readonly code = 'AUTH_ABORTED';
}

export class SessionInTerminalError extends MainError {
  readonly code = 'SESSION_IN_TERMINAL';

  constructor() {
    super('This conversation is open in its terminal. Choose "Switch to UI" there to continue it here.');
  }
}

export class RemoteWorkspacesNotConfiguredError extends MainError {
  readonly code = 'REMOTE_WORKSPACES_NOT_CONFIGURED';
}

export class RemoteWorkspaceUnreachableError extends MainError {
  readonly code = 'REMOTE_WORKSPACE_UNREACHABLE';
}

/** The application has stopped the agent, or never started it, because of a restart or an exit. */
export class StartAbandonedError extends Error {}

/**
 * Whether a request failed because the agent had ended. Such a failure needs no warning: if the agent ended
 * unexpectedly, that has already been logged.
 */
export const isHarnessGone = (error: unknown): boolean =>
  error instanceof StartAbandonedError || isConnectionClosedMessage(errorMessage(error));

/** The log level for a request that the agent didn't fulfil. */
export const unansweredLevel = (error: unknown): 'info' | 'warn' => (isHarnessGone(error) ? 'info' : 'warn');

/** The agent's answer had an unexpected format. The message is for the log. */
export class InvalidResultError extends Error {}

/** The known codes are in shared/acp/vendor.ts, but the agent may send others. */
type SsoErrorCode = `SSO_${string}`;

/** A failed single-sign-on request to the agent, with the agent's own code. */
export class SsoError extends MainError {
  constructor(
    readonly code: SsoErrorCode,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause);
  }
}

/** Accepts every code of this form, because the agent may add new ones. */
export function isSsoErrorCode(value: unknown): value is SsoErrorCode {
  return typeof value === 'string' && /^SSO_[A-Z0-9_]+$/.test(value);
}

/** Converts a JSON-RPC error that contains a single-sign-on code into an `SsoError`. Returns other values unchanged. */
export function ssoErrorFrom(value: unknown): unknown {
  if (!isRecord(value) || !isRecord(value.data) || !isSsoErrorCode(value.data.code)) return value;
  const { message } = value;
  const error = new SsoError(value.data.code, typeof message === 'string' ? message : errorMessage(value), value);
  if (value instanceof Error && value.stack) error.stack = value.stack;
  return error;
}

/** Converts a value to text. If an object can't be converted, returns the tag of its type. */
export function plainString(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

export function errorMessage(value: unknown): string {
  return value instanceof Error ? value.message : plainString(value);
}

/** The messages of these errors quote the text that could not be parsed, or contain the names of the user's files. */
const QUOTING_ERRORS = [SyntaxError, GitCheckoutError, GitWorktreeError];

/**
 * Returns what a log may say about a failure. Logs are sent with bug reports, so they must not quote conversations or
 * files. Errors from other programs have a numeric code. Their messages may contain such quotes, so only the code is
 * returned. File names are removed too.
 */
export function loggedMessage(value: unknown): string {
  if (typeof value !== 'object' || value === null) return plainString(value);
  const { code, path, dest, cause } = value as Record<string, unknown>;
  if (typeof code === 'number') return `code ${code}`;
  if (QUOTING_ERRORS.some((kind) => value instanceof kind)) return (value as Error).name;
  let message = errorMessage(value);
  for (const name of [path, dest]) if (typeof name === 'string') message = message.replaceAll(`'${name}'`, '<path>');
  const quoted = cause instanceof Error && cause.message;
  return quoted ? message.replaceAll(quoted, loggedMessage(cause)) : message;
}

/**
 * Creates an error with advice for the user, which replaces the system's own message. `what` is the beginning of the
 * sentence, e.g. "The session".
 */
export const notStored = (what: string, cause?: unknown): Error =>
  new Error(`${what} could not be saved. Check that the disk isn't full or write-protected, then try again.`, {
    cause,
  });

/** Whether the system rejected a call with one of these codes. */
export const hasSystemCode = (value: unknown, ...codes: readonly string[]): boolean =>
  isRecord(value) && typeof value.code === 'string' && codes.includes(value.code);

/** Whether a file operation failed because the file or folder doesn't exist. */
export const isEnoent = (value: unknown): boolean => hasSystemCode(value, 'ENOENT');

/** Converts an error into a failed bridge reply. */
export function serializeError(value: unknown): Extract<IpcResult, { ok: false }> {
  const failed = (code: string, message: string) => ({ ok: false as const, error: { code, message } });
  if (value instanceof InvalidResultError) return failed('UNKNOWN', "The agent's response could not be read.");
  if (isRecord(value) && value.code === ACP_METHOD_NOT_FOUND_CODE) {
    return failed(AGENT_UNSUPPORTED, "The installed agent doesn't support this. Update it, then try again.");
  }
  return failed(value instanceof MainError ? value.code : 'UNKNOWN', errorMessage(value));
}
