// How a request tells that the harness's connection went away beneath it, as at a forced restart.

export const ACP_CONNECTION_CLOSED_ERROR = 'ACP connection closed';

export const saysConnectionClosed = (message: string): boolean =>
  message.toLowerCase().includes(ACP_CONNECTION_CLOSED_ERROR.toLowerCase());
