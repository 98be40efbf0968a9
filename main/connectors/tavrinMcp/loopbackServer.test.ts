import { once } from 'node:events';
import net from 'node:net';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createLoopbackMcpServer, MAX_BODY_BYTES } from './loopbackServer';
import type { ToolProvider } from './toolProvider';

const TOKEN = 'known';
const noTools: ToolProvider = { listTools: () => [], callTool: () => Promise.reject(new Error('not called')) };

let server: ReturnType<typeof createLoopbackMcpServer>;
let url = '';
beforeEach(async () => {
  server = createLoopbackMcpServer('test', (token) => (token === TOKEN ? noTools : undefined));
  ({ url } = await server.start());
});
afterEach(() => server.stop());

const authorized = { authorization: `Bearer ${TOKEN}` };
const accepted = { ...authorized, 'content-type': 'application/json', accept: 'application/json, text/event-stream' };
const listTools = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' });
const longText = (length: number) => listTools.padEnd(length);

it.each<[string, string, RequestInit, number, string]>([
  ['no token', '/mcp', { method: 'POST', body: listTools }, 401, 'unauthorized'],
  ['no token, another path', '/', {}, 401, 'unauthorized'],
  ['an unknown token', '/mcp', { headers: { authorization: 'Bearer other' } }, 401, 'unauthorized'],
  ['another path', '/mcp/', { method: 'POST', headers: authorized, body: listTools }, 404, 'not_found'],
  ['another method', '/mcp', { headers: authorized }, 405, 'method_not_allowed'],
  ['no body', '/mcp', { method: 'POST', headers: authorized }, 400, 'invalid_json'],
  [
    'a body that is too long',
    '/mcp',
    { method: 'POST', headers: authorized, body: longText(MAX_BODY_BYTES + 1) },
    413,
    'payload_too_large',
  ],
])('rejects %s', async (_case, path, init, status, error) => {
  const response = await fetch(new URL(path, url), init);
  expect(response.status).toBe(status);
  expect(response.headers.get('allow')).toBe(status === 405 ? 'POST' : null);
  expect(await response.text()).toBe(JSON.stringify({ error }));
});

it('accepts a body of exactly the maximum length, and ignores the query string', async () => {
  const response = await fetch(`${url}?from=test`, {
    method: 'POST',
    headers: accepted,
    body: longText(MAX_BODY_BYTES),
  });
  expect(await response.json()).toEqual({ jsonrpc: '2.0', id: 1, result: { tools: [] } });
});

it('responds to an upload that never ends', async () => {
  const socket = net.connect(Number(new URL(url).port), '127.0.0.1');
  socket.write(`POST /mcp HTTP/1.1\r\nHost: x\r\nAuthorization: Bearer ${TOKEN}\r\nContent-Length: 9000000000\r\n\r\n`);
  socket.write(longText(MAX_BODY_BYTES * 3));
  const [reply] = (await once(socket, 'data')) as [Buffer];
  expect(reply.toString()).toMatch(/^HTTP\/1\.1 413 /);
  socket.destroy();
});

it('closes all connections when it stops, even idle ones, and can be stopped twice', async () => {
  const socket = net.connect(Number(new URL(url).port), '127.0.0.1');
  await once(socket, 'connect');
  await fetch(url, { headers: authorized });
  const closed = once(socket, 'close');
  await server.stop();
  await closed;
  await server.stop();
  await expect(fetch(url)).rejects.toThrow();
});
