// Manages the entry in the agent's MCP configuration that gives access to all connectors of the organization. It uses
// the user's own credential, so it is updated after every sign-in and sign-out.
import { isDeepStrictEqual } from 'node:util';
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { apiBaseUrlForCredential } from '@/main/remote/api/regions';
import { ORGANIZATION_HEADER } from '@/shared/constants/build';
import { MODEL_PROVIDER_ID } from '@/shared/constants/models';
import type { HarnessMcpChange, HarnessMcpConfigView } from '@/shared/mcp/config';
import { type HarnessMcpServer, ORG_GATEWAY_MCP_SERVER_ID } from '@/shared/mcp/servers';
import { bearerHeader } from '@/shared/mcp/tavrinServer';
import type { Credential, CredentialSource } from '@/shared/types/account';
import { isRecord } from '@/shared/utils/unknownValues';
import type { HarnessMcpConfigService } from '../mcpConfig/configService';

const log = createLogger('orgConnectors');

const AUTHORIZATION = 'authorization';
const CREDENTIAL_HEADERS = [AUTHORIZATION, ORGANIZATION_HEADER.toLowerCase()];
/**
 * Other ways to sign in, which a user may have added to the entry. They are removed, because the entry uses the user's
 * current credential.
 */
const SECRET_CONFIG_KEYS = ['bearerToken', 'bearerTokenEnv', 'oauth'];
const APPLY_RETRY_LIMIT = 3;

const REMOVAL: HarnessMcpChange = { op: 'remove', id: ORG_GATEWAY_MCP_SERVER_ID };

export interface GatewayEntryFailure {
  status: 'error';
  kind: 'config-write' | 'missing-api-key';
  message: string;
}
export type GatewayEntryResult = { status: 'ok'; changed: boolean } | GatewayEntryFailure;

export interface GatewayEntryOptions {
  config: Pick<HarnessMcpConfigService, 'getConfig' | 'getRawServer' | 'applyChanges'>;
  credentials: Pick<CredentialSource, 'current'>;
  emit: Emit;
}

export type GatewayEntryManager = ReturnType<typeof createGatewayEntryManager>;

const failure = (kind: GatewayEntryFailure['kind'], message: string): GatewayEntryFailure => ({
  status: 'error',
  kind,
  message,
});
const noCredential = () => failure('missing-api-key', 'no credential resolved for the gateway entry');

/** With single sign-on, the agent uses its own token, because any token that is written here would expire earlier. */
function gatewayServer(credential: Credential) {
  const server = { type: 'http', url: `${apiBaseUrlForCredential(credential)}/mcp` };
  if (credential.type === 'oauth') {
    return { ...server, auth: { provider: MODEL_PROVIDER_ID }, headers: { [ORGANIZATION_HEADER]: credential.orgId } };
  }
  const { name, value } = bearerHeader(credential.key);
  return { ...server, headers: { [name]: value } };
}

/** Keeps other fields that the user has added to the entry. */
function desiredGatewayServer(raw: unknown, credential: Credential): HarnessMcpServer {
  const desired = gatewayServer(credential);
  if (!isRecord(raw)) return desired;
  const without = (record: Record<string, unknown>, names: string[]) =>
    Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)));
  const headers = Object.entries(isRecord(raw.headers) ? raw.headers : {}).filter(
    ([name]) => !CREDENTIAL_HEADERS.includes(name.toLowerCase()),
  );
  return {
    ...without(raw, [...SECRET_CONFIG_KEYS, 'auth']),
    ...desired,
    headers: { ...(Object.fromEntries(headers) as Record<string, string>), ...desired.headers },
  };
}

const entryPresent = (view: HarnessMcpConfigView): boolean =>
  view.servers.some(({ id }) => id === ORG_GATEWAY_MCP_SERVER_ID);

const removal = (view: HarnessMcpConfigView): HarnessMcpChange[] => (entryPresent(view) ? [REMOVAL] : []);

/** Returns the headers that identify the user and the organization that the entry belongs to. */
function credentialHeaders(server: unknown): Record<string, unknown> {
  const headers = isRecord(server) && isRecord(server.headers) ? Object.entries(server.headers) : [];
  return Object.fromEntries(
    headers
      .map(([name, value]) => [name.toLowerCase(), value] as const)
      .filter(([name]) => CREDENTIAL_HEADERS.includes(name)),
  );
}

export function createGatewayEntryManager({ config, credentials, emit }: GatewayEntryOptions) {
  async function gatewayEntryChanges(view: HarnessMcpConfigView, credential: Credential): Promise<HarnessMcpChange[]> {
    const add = (server: HarnessMcpServer): HarnessMcpChange => ({ op: 'add', id: ORG_GATEWAY_MCP_SERVER_ID, server });
    if (!entryPresent(view)) return [add(gatewayServer(credential))];
    const raw = await config.getRawServer(ORG_GATEWAY_MCP_SERVER_ID);
    const desired = desiredGatewayServer(raw, credential);
    // An update would keep the stored headers, so the entry is removed and added again.
    return isDeepStrictEqual(raw, desired) ? [] : [REMOVAL, add(desired)];
  }

  /** Applies the changes. If another program has changed the file since it was read, reads it again and retries. */
  async function syncEntry(
    doing: 'writing' | 'removing' | 'reconciling',
    changesFor: (view: HarnessMcpConfigView) => Promise<HarnessMcpChange[]> | HarnessMcpChange[] | undefined,
  ): Promise<GatewayEntryResult> {
    for (let attempt = 1; attempt <= APPLY_RETRY_LIMIT; attempt++) {
      const view = await config.getConfig().catch((error: unknown) => ({ error: errorMessage(error) }));
      if (!('revision' in view) || view.error) {
        return failure('config-write', `the harness MCP config is unreadable: ${view.error}`);
      }
      const changes = await changesFor(view);
      if (!changes) return noCredential();
      if (changes.length === 0) return { status: 'ok', changed: false };
      const result = await config.applyChanges({ baseRevision: view.revision, changes });
      if (result.status === 'applied') {
        // Update the page's view. Otherwise the user's next change to a server would be based on an outdated revision
        // and cause a conflict.
        emit({ type: 'harnessMcpConfigChanged', view: result.view });
        return { status: 'ok', changed: true };
      }
      if (result.status === 'error') return failure('config-write', result.error);
      log.info(`mcp.json revision conflict ${doing} the gateway entry; retrying`);
    }
    return failure('config-write', `the harness MCP config kept changing while ${doing} the gateway entry`);
  }

  return {
    /** Creates the entry, or updates it to the current credential. */
    async ensure(): Promise<GatewayEntryResult> {
      const credential = await credentials.current();
      return credential ? syncEntry('writing', (view) => gatewayEntryChanges(view, credential)) : noCredential();
    },

    remove: (): Promise<GatewayEntryResult> => syncEntry('removing', removal),

    async reconcile(connected: boolean): Promise<GatewayEntryResult> {
      if (!connected) return syncEntry('reconciling', removal);
      const credential = await credentials.current();
      return syncEntry('reconciling', (view) => credential && gatewayEntryChanges(view, credential));
    },

    /** Removes an entry that belongs to another user or organization than the current one. */
    async removeForeign(): Promise<GatewayEntryResult> {
      const stored = () => config.getRawServer(ORG_GATEWAY_MCP_SERVER_ID);
      // This is also undefined if the file is malformed, but then the agent can't read an entry from it either.
      if ((await stored()) === undefined) return { status: 'ok', changed: false };
      return syncEntry('removing', async () => {
        const entry = await stored();
        if (entry === undefined) return [];
        const credential = await credentials.current();
        const headers = credentialHeaders(entry);
        // After a sign-out, an entry without a key gives nobody access. Keep it, because the same user may sign in
        // again.
        const isForeign = credential
          ? !isDeepStrictEqual(headers, credentialHeaders(gatewayServer(credential)))
          : AUTHORIZATION in headers;
        return isForeign ? [REMOVAL] : [];
      });
    },
  };
}
