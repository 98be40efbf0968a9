// Runs the double of MCP servers for a test or a measurement.
import { type ServingDouble, serveDouble } from '../serve';

/** Its servers are `/open`, `/bearer`, `/oauth` and `/silent`, relative to `url`. */
export const startMcpServers = (): Promise<ServingDouble> => serveDouble('mcp');
