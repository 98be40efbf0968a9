// The errors that the main process means the page to understand, and the small functions that turn any thrown
// value into text or into the failing half of a reply. Code that reacts to a failure tests `code`, never the message.
import type { IpcResult } from '@/bridge/operations';
import { saysConnectionClosed } from '@/shared/acp/connectionClosed';
import { ACP_METHOD_NOT_FOUND_CODE, AGENT_UNSUPPORTED } from '@/shared/acp/protocol';
import { isRecord } from '@/shared/utils/unknownValues';

/** Base of every error meant for the page. Its name is that of the concrete class. */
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
    super('This conversation is open in its terminal. Choose "Switch to UI" there to go on with it here.');
  }
}

export class RemoteWorkspacesNotConfiguredError extends MainError {
  readonly code = 'REMOTE_WORKSPACES_NOT_CONFIGURED';
}

export class RemoteWorkspaceUnreachableError extends MainError {
  readonly code = 'REMOTE_WORKSPACE_UNREACHABLE';
}

/** The harness was stopped before it was ready, or not started any more: a restart or the quit came first. */
export class StartAbandonedError extends Error {}

/** The harness ended before it answered. Where it did so by itself, the log has that already. */
export const isHarnessGone = (error: unknown): boolean =>
  error instanceof StartAbandonedError || saysConnectionClosed(errorMessage(error));

/** How loud the log is about something that the harness was asked for in vain. */
export const unansweredLevel = (error: unknown): 'info' | 'warn' => (isHarnessGone(error) ? 'info' : 'warn');

/** The harness answered in another shape than agreed. The message is for the log. */
export class InvalidResultError extends Error {}

/** Those known today are in shared/acp/vendor.ts; the harness may send others. */
type SsoErrorCode = `SSO_${string}`;

/** A failed single-sign-on call of the harness, with the harness's own code. */
export class SsoError extends MainError {
  constructor(
    readonly code: SsoErrorCode,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause);
  }
}

/** The list of codes belongs to the harness, so every code of the family counts, newer ones too. */
export function isSsoErrorCode(value: unknown): value is SsoErrorCode {
  return typeof value === 'string' && /^SSO_[A-Z0-9_]+$/.test(value);
}

/** An `SsoError` for a JSON-RPC error whose data carries a single-sign-on code; any other value as it is. */
export function ssoErrorFrom(value: unknown): unknown {
  if (!isRecord(value) || !isRecord(value.data) || !isSsoErrorCode(value.data.code)) return value;
  const { message } = value;
  const error = new SsoError(value.data.code, typeof message === 'string' ? message : errorMessage(value), value);
  if (value instanceof Error && value.stack) error.stack = value.stack;
  return error;
}

/** The plain string form of a value. Objects that cannot be turned into text give their type's tag. */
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

/** Their words quote the text that could not be parsed, or name the user's files. */
const QUOTING_ERRORS = [SyntaxError, GitCheckoutError, GitWorktreeError];

/**
 * What a log may say of a failure. Logs leave with bug reports, so no words may quote a conversation or a file. Those of
 * another program may, and its errors have a number for a code. The names of files go too.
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

/** For the user, in place of the system's own words. `what` begins the sentence. */
export const notStored = (what: string, cause?: unknown): Error =>
  new Error(`${what} could not be stored. Check that the disk has room and can be written to, then try again.`, {
    cause,
  });

/** Whether the system refused a call with one of these codes. */
export const hasSystemCode = (value: unknown, ...codes: readonly string[]): boolean =>
  isRecord(value) && typeof value.code === 'string' && codes.includes(value.code);

/** True for the failure of a file operation whose file or directory does not exist. */
export const isEnoent = (value: unknown): boolean => hasSystemCode(value, 'ENOENT');

/** The failing half of a bridge reply. */
export function serializeError(value: unknown): Extract<IpcResult, { ok: false }> {
  const failed = (code: string, message: string) => ({ ok: false as const, error: { code, message } });
  if (value instanceof InvalidResultError) return failed('UNKNOWN', "The agent's answer could not be read.");
  if (isRecord(value) && value.code === ACP_METHOD_NOT_FOUND_CODE) {
    return failed(AGENT_UNSUPPORTED, 'The installed agent does not support this. Update it, and try again.');
  }
  return failed(value instanceof MainError ? value.code : 'UNKNOWN', errorMessage(value));
}
