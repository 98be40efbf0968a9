// What tests, the bench and the demo need to know of the MCP servers that they use.
import { fileURLToPath } from 'node:url';

/** The one token that the double's `/bearer` takes. */
export const MCP_DOUBLE_TOKEN = 'open-sesame';

/** The protocol's reference server as a local process: 13 tools, of which `get-env` tells its environment. */
export const REFERENCE_SERVER = {
  command: process.execPath,
  args: [
    fileURLToPath(
      new URL('../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js', import.meta.url),
    ),
  ],
};
