// What can go wrong between a session and its remote workspace. The messages are for the user: each names the workspace
// and says what to do next. The classes tell the code whether a retry can help.
import { RemoteWorkspacesNotConfiguredError } from './errors';

export abstract class RemoteSessionTypedError extends Error {
  constructor(message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = new.target.name;
  }
}

/** A step failed for a reason that no other class covers. */
export class RemoteSessionError extends RemoteSessionTypedError {}

/** The workspace did not respond. */
export class RemoteSessionUnreachableError extends RemoteSessionTypedError {}

/** The workspace was suspended. It stays suspended until the user needs it, because running it costs money. */
export class RemoteWorkspaceSuspendedError extends RemoteSessionTypedError {}

/** Another client uses the session now. */
export class RemoteSessionTakenOverError extends RemoteSessionTypedError {}

/** The session's agent has ended. */
export class RemoteSessionHarnessExitedError extends RemoteSessionTypedError {}

/** The session or its conversation is gone for good. */
export class RemoteSessionLostError extends RemoteSessionTypedError {}

/** The workspace was still booting when the wait for it ended. */
export class RemoteSessionNotReadyError extends RemoteSessionTypedError {}

/** Not a failure: the session now exists in its workspace and must be connected next. */
export class RemoteSessionPendingAttachError extends Error {
  override name = 'RemoteSessionPendingAttachError';
}

export type RemoteSessionRefusal =
  | RemoteSessionTypedError
  | RemoteWorkspacesNotConfiguredError
  | RemoteSessionPendingAttachError;

export const isRemoteSessionTypedError = (
  error: unknown,
): error is RemoteSessionTypedError | RemoteWorkspacesNotConfiguredError =>
  error instanceof RemoteSessionTypedError || error instanceof RemoteWorkspacesNotConfiguredError;

/** Whether retrying can't help, until the user does something. */
export const isTerminalError = (error: unknown): boolean =>
  error instanceof RemoteSessionLostError ||
  error instanceof RemoteSessionTakenOverError ||
  error instanceof RemoteSessionHarnessExitedError;

/** Whether the error says why a remote session can't be used now, and not that a turn has failed. */
export const isRemoteSessionStateError = (error: unknown): error is RemoteSessionRefusal =>
  error instanceof RemoteSessionPendingAttachError || isRemoteSessionTypedError(error);

export const retryCopy = (text: string): string =>
  `${text} Retry — if it keeps failing, check the workspace and reconnect it.`;
