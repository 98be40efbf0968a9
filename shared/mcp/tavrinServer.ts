// Name of the application's own MCP server, and how the agent's sessions authenticate to it.

export const TAVRIN_MCP_SERVER_ID = 'tavrin';
/** Prefix of the names of all its tools. */
export const TAVRIN_TOOL_NAME_PREFIX = 'tavrin_';

export const bearerHeader = (token: string) => ({ name: 'Authorization', value: `Bearer ${token}` });

/** Returns the token from an `Authorization` header, if it contains one. */
export const parseBearerToken = (authorization = ''): string | undefined =>
  /^\s*bearer\s+(\S+)\s*$/i.exec(authorization)?.[1];
