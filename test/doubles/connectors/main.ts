// A test double of the programs that the connectors for Slack, Google and computer use start. See the README.
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { agentDir } from '../harness/log';

const [, program = '', verb] = process.argv;
const { SLACK_MCP_SERVER_ENTRY, VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR, WORKSPACE_ENABLED_SERVICES } = process.env;
const isSlack = program.includes('slack-wrapper');

/** The user is signed in while this file exists. Computer use needs no sign-in. */
const grant = isSlack
  ? join(agentDir(), 'scripted-slack-grant')
  : VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR && join(VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR, 'grant');

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

async function serve(): Promise<void> {
  if (isSlack && !existsSync(String(SLACK_MCP_SERVER_ENTRY)))
    fail(`SLACK_MCP_SERVER_ENTRY names no file: ${SLACK_MCP_SERVER_ENTRY}`);
  const name = isSlack ? 'slack' : (WORKSPACE_ENABLED_SERVICES ?? 'screen');
  const server = new McpServer({ name, version: '1.0.0' });
  for (const [tool, answer] of [
    ['search', 'Found three things.'],
    ['read', 'Here is the thing.'],
  ]) {
    server.registerTool(`${name}_${tool}`, { description: `Stands in for a tool of ${name}` }, () => {
      const isError = !!grant && !existsSync(grant);
      return { isError, content: [{ type: 'text', text: isError ? 'Nobody is signed in.' : answer! }] };
    });
  }
  await server.connect(new StdioServerTransport());
}

if (verb === undefined || verb === 'mcp') await serve();
else if (!grant) fail(`Unknown command: ${verb}`);
else if (verb === 'login') {
  // Simulates the time that the user spends in the browser.
  await delay(800);
  mkdirSync(dirname(grant), { recursive: true });
  writeFileSync(grant, '');
} else if (verb === 'verify') process.exitCode = existsSync(grant) ? 0 : 1;
else if (verb === 'logout') rmSync(grant, { force: true });
else fail(`Unknown command: ${verb}`);
