// The error messages of a request whose connection to the agent was closed, for example by a forced restart.

/** The protocol library's own message. */
export const ACP_CONNECTION_CLOSED_ERROR = 'ACP connection closed';

/** What the user reads instead. */
export const HARNESS_STOPPED = 'The agent has stopped unexpectedly.';
/** The same, if the application itself has ended the agent. */
export const HARNESS_RESTARTED = 'The agent was restarted.';

export const isConnectionClosedMessage = (message: string): boolean =>
  [ACP_CONNECTION_CLOSED_ERROR, HARNESS_STOPPED, HARNESS_RESTARTED].some((text) =>
    message.toLowerCase().includes(text.toLowerCase()),
  );
