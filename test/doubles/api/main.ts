// A test double of the Norvex web API, for tests, the bench and the demo. See the README.
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { ORGANIZATION_HEADER } from '@/shared/constants/build';
import { announce, httpServer, listen, record } from '../frame';
import { ORGANIZATIONS, readAccount } from '../harness/accountFile';
import { passGate } from '../harness/gate';
import { GATEWAY_ROUTES, serveGateway } from './gateway';
import { ACCOUNT_ROUTES, type Answer, type Call, refuse } from './routes';
import { type ApiScript, readScript, type RecordedRequest } from './script';
import { WORKSPACE_ROUTES } from './workspaces';

/**
 * The keys, a method and a path pattern, are also the names by which the script addresses routes.
 */
const ROUTES = { ...ACCOUNT_ROUTES, ...GATEWAY_ROUTES, ...WORKSPACE_ROUTES };
const MCP_PATH = '/mcp';

/**
 * Turns each route's name into a pattern and returns the first that matches. `GET
 * /v1/organizations/{id}` becomes `^GET /v1/organizations/(?<id>[^/]+)$`, so a placeholder covers
 * exactly one segment of the path.
 */
function findRoute(request: string): { name: string; params: Call['params'] } | undefined {
  for (const name of Object.keys(ROUTES)) {
    const match = new RegExp(`^${name.replace(/\{(\w+)\}/g, '(?<$1>[^/]+)')}$`).exec(request);
    if (!match) continue;
    // Decoded only after matching, so that an encoded slash stays within its segment.
    const params = Object.entries(match.groups ?? {}).map(([key, value]) => [key, decodeURIComponent(value)]);
    return { name, params: Object.fromEntries(params) as Call['params'] };
  }
  return undefined;
}

/** Accepts only credentials that the scripted agent has issued. */
function identify(
  headers: IncomingHttpHeaders,
  script: ApiScript,
  pathname: string,
): Pick<Call, 'credential' | 'orgId'> | Answer {
  const { apiKey, tokens = [], org = ORGANIZATIONS[0] } = readAccount();
  const sentKey = pathname === MCP_PATH ? headers.authorization?.replace('Bearer ', '') : headers['x-api-key'];
  // A key is bound to the account's organization; the organization header is ignored here.
  if (apiKey && sentKey === apiKey) return { credential: 'apiKey', orgId: org.id };
  const token = tokens.find((known) => headers.authorization === `Bearer ${known}`);
  if (!token) return refuse(401, 'Unknown credential');
  if (script.expiredTokens?.includes(token)) return refuse(401, 'The token has run out');
  // Node.js lowercases the names of incoming headers, hence the conversion. Without the header, a
  // token acts for the first organization.
  const wanted = headers[ORGANIZATION_HEADER.toLowerCase()] ?? ORGANIZATIONS[0].id;
  const orgId = ORGANIZATIONS.find(({ id }) => id === wanted)?.id;
  return orgId ? { credential: 'token', orgId } : refuse(403, 'Not a member of this organization');
}

/**
 * Each chunk has 70,000 characters. The pipeline pulls the next one only when the connection can
 * take it, so the list doesn't pile up in memory.
 */
function* endlessList(): Generator<string> {
  yield '[';
  for (;;) yield '"more",'.repeat(10_000);
}

async function serve(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
  const { method = '', url: path = '', headers } = request;
  const body = await text(request);
  // Recorded before any gate or delay, so a test can see the request while its response is still
  // held back.
  record(process.env.VEXEL_API_RECORD, { method, path, headers, body } satisfies RecordedRequest);

  const { pathname, searchParams: query } = new URL(path, 'http://127.0.0.1');
  const route = findRoute(`${method} ${pathname}`);
  const script = readScript();
  // The entries aren't merged: a route with its own entry takes nothing from `*`. Requests that
  // match no route use `*` too.
  const routeScript = script.routes?.[route?.name ?? '*'] ?? script.routes?.['*'] ?? {};
  if (routeScript.gate) await passGate(routeScript.gate);
  if (routeScript.delayMs) await delay(routeScript.delayMs);
  if (routeScript.hangUp) return request.socket.destroy();
  // Neither variant ends the response, so the client keeps waiting. For `wholly`, not even the
  // headers are sent.
  if (routeScript.silent) return routeScript.silent === 'in the body' && response.writeHead(200).write('{"id":');
  // The pipeline rejects when the client disconnects, which is the expected end here.
  if (routeScript.endless) return pipeline(endlessList(), response.writeHead(200)).catch(() => {});
  if (routeScript.redirectTo)
    return response.writeHead(routeScript.status ?? 307, { Location: routeScript.redirectTo }).end();

  const caller = identify(headers, script, pathname);
  // A refusal is an array and an accepted caller an object. Accepted MCP requests leave here, so a
  // scripted `status`, `json` or `text` doesn't affect them.
  if (pathname === MCP_PATH && !Array.isArray(caller)) return serveGateway(caller.orgId, body, request, response);
  const answer = (): Answer => {
    if (Array.isArray(caller)) return caller;
    return route ? ROUTES[route.name]!({ ...caller, params: route.params, query, body }) : refuse(404, 'No such route');
  };
  // A scripted status skips the route's handler and thus its side effects, such as a sign-in. With
  // only `json` or `text`, the handler still runs and just its body is replaced.
  const [status, json] = routeScript.status ? refuse(routeScript.status, 'As the script says') : answer();
  response.writeHead(status, { 'Content-Type': 'application/json' });
  // Testing for the key, not the value, lets the script send `null`.
  return response.end(routeScript.text ?? JSON.stringify('json' in routeScript ? routeScript.json : json));
}

announce(await listen(httpServer(serve)));
