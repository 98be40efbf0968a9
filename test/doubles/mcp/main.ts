// A test double of MCP servers with a URL: one is open, one needs a token, one uses OAuth, and one never
// responds. See the README.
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

/** Keeps no sessions: each request gets its own server. */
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
// If the requested port is in use, any other will do.
const origin = await listen(server, Number(process.argv[2] ?? 0)).catch(() => listen(server));

const provider = consentingProvider();
/** One sign-in for all servers that use OAuth. */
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
// The other paths are those at which connectors expect their servers.
app.all(['/oauth', '/v2/mcp', '/mcp', '/'], requireBearerAuth({ verifier: provider, resourceMetadataUrl }), serveTools);
app.all('/silent', () => {});

announce(origin);
