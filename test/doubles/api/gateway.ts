// The organization's connectors in the double of the web API: which sign-ins exist, and the tools of each connector.
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { CONSOLE_OAUTH_REDIRECT_URI } from '@/shared/constants/build';
import { passGate } from '../harness/gate';
import { ownOrganization, page, refuse, type Routes } from './routes';
import { readScript } from './script';

/** Two of them share a sign-in, and one doesn't need any. */
const CONNECTORS = [
  { id: 'berths', name: 'Berth Register', appId: 'harbour-office' },
  { id: 'dues', name: 'Harbour Dues', appId: 'harbour-office' },
  { id: 'tides', name: 'Tide Tables', appId: 'tide-service' },
  { id: 'cranes', name: 'Crane Log' },
];
/**
 * A login is kept for `login:complete` only if it starts with exactly this redirect. The console's
 * redirect is also accepted, but completes by itself through `consent`.
 */
const CALLBACK_URI = 'vexel://oauth/callback';
/** How long the user takes in the browser. */
const CONSENT_MS = 1000;

interface Login {
  orgId: string;
  appId: string;
}

/**
 * Lives in the memory of this process, so it starts empty and all requests share it. As a set, it
 * makes signing in twice or disconnecting twice harmless.
 */
const signedIn = new Set<string>();
/**
 * Started logins by their `state`. Completing one removes it, so each state works once.
 */
const logins = new Map<string, Login>();
/**
 * Connectors with the same app and organization get the same key, so one sign-in covers both
 * `berths` and `dues`.
 */
const key = ({ orgId, appId }: Login) => `${orgId}/${appId}`;

/**
 * Reads the script on each call, so a changed count applies to the next request. Only a missing
 * count selects the built-in list: 0 gives no connectors, and 2 gives `c0` with app `a0` and `c1`
 * with app `a1`.
 */
function connectors(): { id: string; name: string; appId?: string }[] {
  const count = readScript().connectors;
  if (count === undefined) return CONNECTORS;
  return Array.from({ length: count }, (_, index) => ({ id: `c${index}`, name: `Ship ${index}`, appId: `a${index}` }));
}

/**
 * A state from the script wins over `signedIn`, so for such an app neither signing in nor
 * disconnecting changes what callers see.
 */
const callerState = (orgId: string, appId: string): string =>
  readScript().callerStates?.[appId] ??
  `CONNECTION_STATE_${signedIn.has(key({ orgId, appId })) ? 'CONNECTED' : 'UNSPECIFIED'}`;

async function consent(login: Login): Promise<void> {
  const { consentGate } = readScript();
  await (consentGate ? passGate(consentGate) : delay(CONSENT_MS));
  signedIn.add(key(login));
}

const ORGANIZATION = '/vandrel/v1beta/organizations/{org}';

export const GATEWAY_ROUTES: Routes = {
  [`GET ${ORGANIZATION}/mcp-gateway-admin/connections`]: ownOrganization(({ query }) => {
    const rows = connectors().map(({ id, name, appId }) => ({
      id,
      name,
      serverUri: `https://${id}.example/mcp`,
      auth: appId ? { oauthApp: { oauthAppId: appId } } : { sharedCredential: {} },
    }));
    return page(rows, query);
  }),

  [`GET ${ORGANIZATION}/oauth-apps`]: ownOrganization(({ orgId, query }) => {
    // `flatMap` drops connectors without an app, and the set removes repetitions: the four
    // built-in connectors yield `harbour-office` and `tide-service`.
    const appIds = [...new Set(connectors().flatMap(({ appId }) => appId ?? []))];
    const rows = appIds.map((id) => ({ id, name: id, clientId: `${id}-client`, callerState: callerState(orgId, id) }));
    return page(rows, query);
  }),

  [`POST ${ORGANIZATION}/oauth-apps/{app}/login:start`]: ownOrganization(({ orgId, params, body }) => {
    const { redirectUri } = JSON.parse(body) as { redirectUri?: string };
    const login = { orgId, appId: params.app ?? '' };
    const state = randomUUID();
    if (redirectUri === CALLBACK_URI) logins.set(state, login);
    else if (redirectUri === CONSOLE_OAUTH_REDIRECT_URI) void consent(login);
    else return refuse(400, 'This redirect is not allowed');
    const origin = readScript().authorizeOrigin ?? 'https://sign-in.invalid';
    return [200, { authorizeUri: `${origin}/connect?state=${state}`, state }];
  }),

  'POST /vandrel/v1beta/oauth-apps/login:complete': ({ body }) => {
    const { code, state = '' } = JSON.parse(body) as { code?: string; state?: string };
    const login = logins.get(state);
    // Checked before the state is deleted, so a request without a code leaves the login open for
    // another attempt.
    if (!login || !code) return refuse(400, 'Unknown state');
    logins.delete(state);
    signedIn.add(key(login));
    return [200, {}];
  },

  [`DELETE ${ORGANIZATION}/oauth-apps/{app}/connection`]: ownOrganization(({ orgId, params }) => {
    signedIn.delete(key({ orgId, appId: params.app ?? '' }));
    return [200, {}];
  }),
};

/** A single MCP server offers the tools of all connectors that the caller has signed in to. */
export async function serveGateway(
  orgId: string,
  body: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (request.method !== 'POST') return void response.writeHead(405).end();
  // Loaded only when needed, because these modules take longer to load than everything else here.
  const [{ McpServer }, { StreamableHTTPServerTransport }] = await Promise.all([
    import('@modelcontextprotocol/sdk/server/mcp.js'),
    import('@modelcontextprotocol/sdk/server/streamableHttp.js'),
  ]);
  // The capability is declared up front, so the server announces tools even if the loop below
  // registers none.
  const server = new McpServer({ name: 'gateway', version: '1.0.0' }, { capabilities: { tools: {} } });
  for (const { id, name, appId } of connectors()) {
    // A connector without an app is offered without any sign-in. At first, the built-in list
    // therefore yields only `cranes_search`; after signing in to `harbour-office`, also
    // `berths_search` and `dues_search`.
    if (appId && callerState(orgId, appId) !== 'CONNECTION_STATE_CONNECTED') continue;
    const answer = async () => ({ content: [{ type: 'text' as const, text: `${name}: all quiet in the harbour.` }] });
    server.registerTool(`${id}_search`, { description: `Searches ${name}` }, answer);
  }
  // Without a session id generator, the transport is stateless. Each request gets its own server
  // and transport, so its tools match the sign-ins at that moment.
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined, enableJsonResponse: true });
  response.on('close', () => void server.close());
  await server.connect(transport);
  // The caller has already consumed the request's stream, so the transport must be given the
  // parsed body.
  await transport.handleRequest(request, response, JSON.parse(body));
}
