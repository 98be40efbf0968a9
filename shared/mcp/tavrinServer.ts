// The application's own MCP server, as the agent's sessions know it: its name, and how they present their token to it.

export const TAVRIN_MCP_SERVER_ID = 'tavrin';
/** Begins the name of each of its tools. */
export const TAVRIN_TOOL_NAME_PREFIX = 'tavrin_';

export const bearerHeader = (token: string) => ({ name: 'Authorization', value: `Bearer ${token}` });

/** The token of an `Authorization` header that carries one. */
export const parseBearerToken = (authorization = ''): string | undefined =>
  /^\s*bearer\s+(\S+)\s*$/i.exec(authorization)?.[1];
