// The MCP endpoints of the connectors that are reached by URL.
import { testOrigin } from '@/main/core/testOrigin';
import { CONNECTOR_ORIGINS } from '@/shared/constants/build';

/** In tests and the demo, one local server replaces all of them. */
const endpoint = (service: keyof typeof CONNECTOR_ORIGINS, rest: string): string =>
  (testOrigin('VEXEL_TEST_CONNECTOR_ORIGIN') ?? CONNECTOR_ORIGINS[service]) + rest;

export const ATLASSIAN_MCP_URL = endpoint('atlassian', '/v2/mcp?tools=all');
export const NORVEX_MCP_URL = endpoint('norvex', '/mcp');
export const NORVEX_EU_MCP_URL = endpoint('norvex-eu', '/mcp');
export const NORVEX_INDIA_MCP_URL = endpoint('norvex-india', '/mcp');
export const GRANOLA_MCP_URL = endpoint('granola', '/mcp');
export const PYLON_MCP_URL = endpoint('pylon', '/');
