// Facts about the MCP servers that tests, the bench and the demo use.
import { fileURLToPath } from 'node:url';

/** The only token that the double's `/bearer` accepts. */
export const MCP_DOUBLE_TOKEN = 'open-sesame';

/** The protocol's reference server as a local process. It has 13 tools, including `get-env` for its environment. */
export const REFERENCE_SERVER = {
  command: process.execPath,
  args: [
    fileURLToPath(
      new URL('../../../node_modules/@modelcontextprotocol/server-everything/dist/index.js', import.meta.url),
    ),
  ],
};
