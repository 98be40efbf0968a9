// The error message of a request whose connection to the agent was closed, for example by a forced restart.

export const ACP_CONNECTION_CLOSED_ERROR = 'ACP connection closed';

export const isConnectionClosedMessage = (message: string): boolean =>
  message.toLowerCase().includes(ACP_CONNECTION_CLOSED_ERROR.toLowerCase());
