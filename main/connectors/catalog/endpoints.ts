// The MCP endpoints of the connectors that are reached by URL.
import { testOrigin } from '@/main/core/testOrigin';
import { CONNECTOR_ORIGINS } from '@/shared/constants/build';

/**
 * Only `endpoint` creates values of this type. It replaces the origin in tests and the demo, so no connector can reach
 * its real service there.
 */
export type Endpoint = string & { readonly isEndpoint: true };

/** In tests and the demo, one server on this machine replaces all services. */
const endpoint = (service: keyof typeof CONNECTOR_ORIGINS, rest: string) =>
  ((testOrigin('VEXEL_TEST_CONNECTOR_ORIGIN') ?? CONNECTOR_ORIGINS[service]) + rest) as Endpoint;

export const ATLASSIAN_MCP_URL = endpoint('atlassian', '/v2/mcp?tools=all');
export const NORVEX_MCP_URL = endpoint('norvex', '/mcp');
export const NORVEX_EU_MCP_URL = endpoint('norvex-eu', '/mcp');
export const NORVEX_INDIA_MCP_URL = endpoint('norvex-india', '/mcp');
export const GRANOLA_MCP_URL = endpoint('granola', '/mcp');
export const PYLON_MCP_URL = endpoint('pylon', '/');
