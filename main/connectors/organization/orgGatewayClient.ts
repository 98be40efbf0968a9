// Client for the gateway that stores the user's sign-ins to the organization's connectors.
import type { z } from 'zod';
import type { NorvexApiClient } from '@/main/remote/api/norvexApiClient';
import { NorvexApiError } from '@/main/remote/api/norvexApiError';
import type { OrgConnectorSummary } from '@/shared/mcp/connectors';
import { isRecord } from '@/shared/utils/unknownValues';
import {
  listPageSchema,
  loginStartSchema,
  type McpGatewayConnection,
  mcpGatewayConnectionSchema,
  type OAuthApp,
  oauthAppSchema,
} from './gatewayRecords';

/**
 * Sent as `page.limit`. If the gateway keeps to it, MAX_PAGES allows lists of up to 50 * 100 =
 * 5,000 items.
 */
const PAGE_SIZE = 100;
/** A list with more pages than this is assumed to be endless. */
const MAX_PAGES = 50;

/**
 * `Row` carries the schema's type through to `listParsed`, so that each list method gets the
 * output type of its own schema without a cast.
 */
interface ListEndpoint<Row extends z.ZodType> {
  pathSuffix: string;
  row: Row;
  label: string;
}

const CONNECTIONS = {
  pathSuffix: '/mcp-gateway-admin/connections',
  row: mcpGatewayConnectionSchema,
  label: 'connection row',
};
const OAUTH_APPS = { pathSuffix: '/oauth-apps', row: oauthAppSchema, label: 'OAuth app row' };

/**
 * Encoding keeps the id within one path segment: "a/b" becomes "a%2Fb" and can't address another
 * resource.
 */
const organizationPath = (organizationId: string): string =>
  `/vandrel/v1beta/organizations/${encodeURIComponent(organizationId)}`;

const appPath = (organizationId: string, oauthAppId: string): string =>
  `${organizationPath(organizationId)}/oauth-apps/${encodeURIComponent(oauthAppId)}`;

/**
 * Without a `place`, the message ends after the parenthesis. With one it reads, for example, "MCP
 * gateway response malformed (items not a list): /oauth-apps".
 */
const malformed = (what: string, place = ''): NorvexApiError =>
  new NorvexApiError('invalid-response', `MCP gateway response malformed (${what})${place && `: ${place}`}`);

export class OrgGatewayClient {
  constructor(private readonly options: { norvexApi: Pick<NorvexApiClient, 'readJson' | 'sendJson'> }) {}

  /** The connectors that the user can sign in to, with the state of each sign-in. */
  async listOrgConnectors(organizationId: string): Promise<OrgConnectorSummary[]> {
    // Neither list depends on the other, so they load in parallel. If one fails, the whole call
    // fails, and no partial result is returned.
    const [connections, apps] = await Promise.all([
      this.listMcpConnections(organizationId),
      this.listOAuthApps(organizationId),
    ]);
    // If two apps had the same id, the later one would win.
    const appOfId = new Map(apps.map((app) => [app.id, app]));
    return connections.flatMap(({ id, name, serverUri, auth }) => {
      const app = appOfId.get(auth.oauthApp?.oauthAppId ?? '');
      // The empty array makes `flatMap` drop a connection that has no app or whose app isn't
      // listed. The order of the remaining connections is kept.
      return app ? [{ id, name, serverUri, oauthAppId: app.id, appName: app.name, callerState: app.callerState }] : [];
    });
  }

  listMcpConnections(organizationId: string): Promise<McpGatewayConnection[]> {
    return this.listParsed(organizationId, CONNECTIONS);
  }

  listOAuthApps(organizationId: string): Promise<OAuthApp[]> {
    return this.listParsed(organizationId, OAUTH_APPS);
  }

  /** Returns the URL where the user signs in, and the `state` that identifies this sign-in. */
  async startOAuthLogin(
    organizationId: string,
    oauthAppId: string,
    redirectUri: string,
  ): Promise<{ authorizeUri: string; state: string }> {
    const path = `${appPath(organizationId, oauthAppId)}/login:start`;
    const answer = await this.options.norvexApi.sendJson(path, 'POST', { redirectUri });
    // Checked before the schema, so that an answer of the wrong kind gets a different message from
    // an object that lacks a field.
    if (!isRecord(answer)) throw malformed('login:start', path);
    // `data` is undefined when parsing fails, so the check below covers failure without a separate
    // look at `success`.
    const login = loginStartSchema.safeParse(answer).data;
    if (login) return login;
    const message = `MCP gateway login:start missing authorizeUri or state: ${path}`;
    throw new NorvexApiError('invalid-response', message);
  }

  /**
   * The path names no organization or app; `code` and `state` are all that the gateway receives.
   * The answer only has to be an object, and its content is ignored.
   */
  async completeOAuthLogin(code: string, state: string): Promise<void> {
    const path = '/vandrel/v1beta/oauth-apps/login:complete';
    const answer = await this.options.norvexApi.sendJson(path, 'POST', { code, state });
    if (!isRecord(answer)) throw malformed('login:complete');
  }

  /** Deletes the user's token at the gateway. The service behind the connector is not notified. */
  async disconnectOAuthApp(organizationId: string, oauthAppId: string): Promise<void> {
    // The answer is not examined. A failure shows only if `sendJson` rejects.
    await this.options.norvexApi.sendJson(`${appPath(organizationId, oauthAppId)}/connection`, 'DELETE');
  }

  /**
   * Loads the complete list before it parses the first row. One bad row rejects the whole list,
   * and the error names the kind of row but not its content.
   */
  private async listParsed<Row extends z.ZodType>(
    organizationId: string,
    { pathSuffix, row, label }: ListEndpoint<Row>,
  ): Promise<z.output<Row>[]> {
    const items = await this.listAll(organizationId, pathSuffix);
    return items.map((item) => {
      const parsed = row.safeParse(item);
      if (!parsed.success) throw malformed(label);
      return parsed.data;
    });
  }

  private async listAll(organizationId: string, pathSuffix: string): Promise<unknown[]> {
    const items: unknown[] = [];
    // Undefined for the first request, in which case the spread below adds no `page.cursor` to the
    // query.
    let cursor: string | undefined;
    for (let page = 1; page <= MAX_PAGES; page += 1) {
      const query = new URLSearchParams({ 'page.limit': String(PAGE_SIZE), ...(cursor && { 'page.cursor': cursor }) });
      const path = `${organizationPath(organizationId)}${pathSuffix}?${query}`;
      const list = listPageSchema.safeParse(await this.options.norvexApi.readJson(path)).data;
      if (!list) throw malformed('items not a list', pathSuffix);
      // Rows are still unchecked here; only the page around them has been parsed.
      items.push(...list.items);
      cursor = list.nextPageCursor;
      // A missing cursor and an empty one both mark the last page. An empty page that has a cursor
      // doesn't end the loop.
      if (!cursor) return items;
    }
    // Reached when the 50th page still has a cursor. Throwing keeps callers from taking a
    // truncated list for a complete one; a list that ends exactly on page 50 has already been
    // returned above.
    throw malformed('pages without end', pathSuffix);
  }
}
