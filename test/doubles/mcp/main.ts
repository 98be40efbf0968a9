// A stand-in for MCP servers that are reached by URL: open, behind a token, behind OAuth, and silent. See the README.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js';
import { getOAuthProtectedResourceMetadataUrl, mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { announce, listen } from '../frame';
import { MCP_DOUBLE_TOKEN } from './facts';
import { consentingProvider } from './oauth';

type Request = IncomingMessage & { body?: unknown };

/** Keeps no session: each request gets a server of its own. */
async function serveTools(request: Request, response: ServerResponse): Promise<void> {
  if (request.method !== 'POST') return void response.writeHead(405).end();
  const server = new McpServer({ name: 'library', version: '1.0.0' });
  const answer = (text: string) => () => ({ content: [{ type: 'text' as const, text }] });
  server.registerTool('search', { title: 'Search', description: 'Finds things' }, answer('Found three things.'));
  server.registerTool('fetch', { description: 'Gets one thing' }, answer('Here is the thing.'));
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined, enableJsonResponse: true });
  response.on('close', () => void server.close());
  await server.connect(transport);
  await transport.handleRequest(request, response, request.body);
}

function requireToken(request: Request, response: ServerResponse, next: () => void): void {
  if (request.headers.authorization === `Bearer ${MCP_DOUBLE_TOKEN}`) next();
  else response.writeHead(401).end();
}

const app = createMcpExpressApp();
const server = createServer(app);
// Where the wanted port is taken, any other does.
const origin = await listen(server, Number(process.argv[2] ?? 0)).catch(() => listen(server));

const provider = consentingProvider();
/** One sign-in for all that lies behind it. */
const resourceServerUrl = new URL(origin);
const resourceMetadataUrl = getOAuthProtectedResourceMetadataUrl(resourceServerUrl);
const unlimited = { rateLimit: false } as const;
app.use(
  mcpAuthRouter({
    provider,
    issuerUrl: new URL(origin),
    resourceServerUrl,
    authorizationOptions: unlimited,
    clientRegistrationOptions: unlimited,
    tokenOptions: unlimited,
  }),
);
app.all('/open', serveTools);
app.all('/bearer', requireToken, serveTools);
// After the first one, the paths of the connectors' services.
app.all(['/oauth', '/v2/mcp', '/mcp', '/'], requireBearerAuth({ verifier: provider, resourceMetadataUrl }), serveTools);
app.all('/silent', () => {});

announce(origin);
