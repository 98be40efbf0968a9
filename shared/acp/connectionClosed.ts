// The error messages of a request whose connection to the agent was closed, for example by a forced restart.

/** The protocol library's own message. */
export const ACP_CONNECTION_CLOSED_ERROR = 'ACP connection closed';

/** What the user reads instead. */
export const HARNESS_STOPPED = 'The agent has stopped unexpectedly.';

export const isConnectionClosedMessage = (message: string): boolean =>
  message.includes(HARNESS_STOPPED) || message.toLowerCase().includes(ACP_CONNECTION_CLOSED_ERROR.toLowerCase());
