// Handles one request of the Model Context Protocol. The library for the protocol is large, so this file is only loaded
// for the first request.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import {
  CallToolRequestSchema,
  type CallToolResult,
  ListToolsRequestSchema,
  type Tool,
} from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import type { TavrinToolResult, ToolProvider } from './toolProvider';

const SERVER_VERSION = '0.1.0';

/** Creates a server and a transport for this request only, and closes them with the response. */
export async function exchange(
  name: string,
  provider: ToolProvider,
  request: IncomingMessage,
  response: ServerResponse,
  message: unknown,
): Promise<void> {
  const server = buildMcpServer(name, provider);
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined, enableJsonResponse: true });
  response.on('close', () => void server.close());
  await server.connect(transport);
  await transport.handleRequest(request, response, message);
}

function buildMcpServer(name: string, provider: ToolProvider): Server {
  const server = new Server({ name, version: SERVER_VERSION }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: provider.listTools().map(({ name, description, inputSchema }) => ({
      name,
      description,
      inputSchema: z.toJSONSchema(z.object(inputSchema), { io: 'input' }) as Tool['inputSchema'],
    })),
  }));
  server.setRequestHandler(CallToolRequestSchema, async ({ params }) =>
    toCallToolResult(await provider.callTool(params.name, params.arguments)),
  );
  return server;
}

function toCallToolResult(result: TavrinToolResult): CallToolResult {
  const item = (text: string) => ({ type: 'text' as const, text });
  return result.ok
    ? { content: [item(result.text), item(JSON.stringify(result.data))] }
    : { content: [item(JSON.stringify({ error: result.error }))], isError: true };
}
