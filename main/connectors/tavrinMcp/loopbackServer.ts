// The HTTP server of the application's own MCP server. Any program on this machine can connect to its port, so every
// request needs a token, which also determines the available tools.
import { once } from 'node:events';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { parseBearerToken } from '@/shared/mcp/tavrinServer';
import type { ToolProvider } from './toolProvider';

const log = createLogger('loopbackMcpServer');

const MCP_PATH = '/mcp';
export const MAX_BODY_BYTES = 1024 * 1024;
/**
 * Each connection is an open file. A client without a token must not use up the files that the application needs for
 * saving the user's data.
 */
const MAX_CONNECTIONS = 256;
const BODY_TOO_LARGE = Symbol('body too large');

type ResolveProvider = (token: string) => ToolProvider | undefined;

export function createLoopbackMcpServer(name: string, resolveProvider: ResolveProvider) {
  let server: http.Server | undefined;
  return {
    async start(): Promise<{ url: string }> {
      server = http.createServer((request, response) => {
        answer(name, resolveProvider, request, response).catch((error: unknown) =>
          log.warn(`MCP request abandoned: ${loggedMessage(error)}`),
        );
      });
      server.maxConnections = MAX_CONNECTIONS;
      server.on('error', (error) => log.warn(`MCP server error: ${loggedMessage(error)}`));
      server.listen(0, '127.0.0.1');
      await once(server, 'listening');
      const address = server.address();
      if (!address || typeof address === 'string') throw new Error('loopback MCP server closed prematurely');
      return { url: `http://127.0.0.1:${address.port}${MCP_PATH}` };
    },
    async stop(): Promise<void> {
      const stopping = server;
      server = undefined;
      if (!stopping) return;
      const closed = once(stopping, 'close');
      stopping.close();
      stopping.closeAllConnections();
      await closed;
    },
  };
}

async function answer(
  name: string,
  resolveProvider: ResolveProvider,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const token = parseBearerToken(request.headers.authorization);
  const provider = token && resolveProvider(token);
  if (!provider) return refuse(response, 401, 'unauthorized');
  if (request.url?.split('?')[0] !== MCP_PATH) return refuse(response, 404, 'not_found');
  if (request.method !== 'POST') return refuse(response, 405, 'method_not_allowed', { allow: 'POST' });
  const body = await readBody(request);
  if (body === BODY_TOO_LARGE) return refuse(response, 413, 'payload_too_large');
  let message: unknown;
  try {
    message = JSON.parse(body);
  } catch {
    return refuse(response, 400, 'invalid_json');
  }
  try {
    const { exchange } = await import('./mcpExchange');
    await exchange(name, provider, request, response, message);
  } catch (error) {
    log.warn(`MCP request failed: ${loggedMessage(error)}`);
    if (response.headersSent) response.end();
    else refuse(response, 500, 'internal');
  }
}

function refuse(response: ServerResponse, status: number, error: string, headers: Record<string, string> = {}): void {
  response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify({ error }));
}

/** Stops reading at the size limit. The request is only paused, because closing it would also lose the response. */
function readBody(request: IncomingMessage): Promise<string | typeof BODY_TOO_LARGE> {
  return new Promise((resolve, reject) => {
    const pieces: Buffer[] = [];
    let size = 0;
    const take = (piece: Buffer) => {
      size += piece.length;
      if (size <= MAX_BODY_BYTES) return void pieces.push(piece);
      request.off('data', take).pause();
      resolve(BODY_TOO_LARGE);
    };
    request.on('data', take);
    request.on('end', () => resolve(Buffer.concat(pieces).toString('utf8')));
    request.on('error', reject);
  });
}
