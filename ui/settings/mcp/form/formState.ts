// The state of the server form, and how it is read from a saved server. Of a stored secret, the form only knows that it
// exists.
import type { HarnessMcpRedactedEntry, HarnessMcpServerView } from '@/shared/mcp/config';
import {
  classifyHarnessMcpServer,
  HARNESS_MCP_LIFECYCLES,
  isHarnessStdioServer,
  isHarnessUrlServer,
  isSupportedHarnessMcpServer,
  type HarnessMcpLifecycle,
  type HarnessMcpServer,
  type StoredMcpServer,
} from '@/shared/mcp/servers';
import { asText, isRecord } from '@/shared/utils/unknownValues';

export type ServerKind = 'stdio' | 'url';
export type AuthMode = 'auto' | 'none' | 'bearer' | 'bearer-env' | 'oauth';
export type DirectToolsMode = 'none' | 'explicit-false' | 'empty-list' | 'all' | 'selected';
export type OAuthGrantType = 'authorization_code' | 'client_credentials';

/** An environment variable or a header. */
export interface SecretEntryRow {
  name: string;
  /** The name in the file. The stored value belongs to this name. */
  savedName?: string;
  /** The value that was typed in this dialog. */
  value: string;
  hasStoredValue: boolean;
  /** The stored value will be deleted. */
  clear: boolean;
}

export const NEW_SECRET_ROW: SecretEntryRow = { name: '', value: '', hasStoredValue: false, clear: false };

export interface BaseFormState {
  isNew: boolean;
  id: string;
  lifecycle: HarnessMcpLifecycle | '';
  directToolsMode: DirectToolsMode;
  directToolsList: string[];
  idleTimeout: string;
  exposeResources: boolean;
  /**
   * Whether the file contains, or will contain, a value for `exposeResources`. Without one, the agent uses its default.
   * Changing the checkbox sets a value.
   */
  exposeResourcesExplicit: boolean;
  debug: boolean;
  debugExplicit: boolean;
  excludeTools: string[];
}

export interface StdioFields {
  command: string;
  args: string[];
  env: SecretEntryRow[];
  cwd: string;
}

export interface UrlFields {
  url: string;
  authMode: AuthMode;
  /**
   * Authentication settings of the saved entry that have no field in its mode. They are kept until the mode changes.
   */
  carriedAuth: { mode: AuthMode; fields: Pick<HarnessMcpServer, 'auth' | 'bearerTokenEnv'> };
  bearerToken: string;
  bearerTokenStored: boolean;
  bearerTokenClear: boolean;
  bearerTokenEnv: string;
  oauthGrantType: OAuthGrantType;
  oauthClientId: string;
  oauthClientSecret: string;
  oauthClientSecretStored: boolean;
  oauthClientSecretClear: boolean;
  oauthScope: string;
  oauthRedirectUri: string;
  oauthExplicitFalse: boolean;
  headers: SecretEntryRow[];
}

export type StdioFormState = BaseFormState & StdioFields & { kind: 'stdio' };
export type UrlFormState = BaseFormState & UrlFields & { kind: 'url' };
export type McpServerFormState = StdioFormState | UrlFormState;

const textOf = (value: unknown): string => asText(value) ?? '';
const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : []);

const rowsOf = (entries: HarnessMcpRedactedEntry[] = []): SecretEntryRow[] =>
  entries.map(({ name, hasStoredValue }) => ({ ...NEW_SECRET_ROW, name, savedName: name, hasStoredValue }));

/** Returns the saved entry if it passes the test, and otherwise an empty one, as for a new server. */
const entryOf = (server: HarnessMcpServerView | null, fits: (entry: StoredMcpServer) => boolean): StoredMcpServer =>
  server && fits(server.server) ? server.server : {};

function deriveDirectToolsMode(directTools: unknown): DirectToolsMode {
  if (Array.isArray(directTools)) return directTools.length === 0 ? 'empty-list' : 'selected';
  if (typeof directTools === 'boolean') return directTools ? 'all' : 'explicit-false';
  return 'none';
}

function computeAuthMode(auth: unknown, bearerTokenStored: boolean, bearerTokenEnv: unknown): AuthMode {
  if (auth === 'oauth') return 'oauth';
  if (auth !== 'bearer') return auth === false ? 'none' : 'auto';
  if (bearerTokenStored) return 'bearer';
  return typeof bearerTokenEnv === 'string' ? 'bearer-env' : 'none';
}

function carriedAuthOf({ auth, bearerTokenEnv }: StoredMcpServer, mode: AuthMode): UrlFields['carriedAuth'] {
  const fields: UrlFields['carriedAuth']['fields'] = {};
  if (isRecord(auth) && typeof auth.provider === 'string') fields.auth = { ...auth, provider: auth.provider };
  if (typeof bearerTokenEnv === 'string' && (mode === 'auto' || mode === 'bearer')) {
    fields.bearerTokenEnv = bearerTokenEnv;
  }
  return { mode, fields };
}

function buildBaseFormState(server: HarnessMcpServerView | null): BaseFormState {
  const entry = entryOf(server, isSupportedHarnessMcpServer);
  const isWritten = (key: string) => !isSupportedHarnessMcpServer(entry) || key in entry;
  return {
    isNew: server === null,
    id: server?.id ?? '',
    lifecycle: HARNESS_MCP_LIFECYCLES.find((lifecycle) => lifecycle === entry.lifecycle) ?? '',
    directToolsMode: deriveDirectToolsMode(entry.directTools),
    directToolsList: textsOf(entry.directTools),
    idleTimeout: Number.isFinite(entry.idleTimeout) ? String(entry.idleTimeout) : '',
    exposeResources: entry.exposeResources === true,
    exposeResourcesExplicit: isWritten('exposeResources'),
    debug: entry.debug === true,
    debugExplicit: isWritten('debug'),
    excludeTools: textsOf(entry.excludeTools),
  };
}

function buildStdioFormState(base: BaseFormState, server: HarnessMcpServerView | null): StdioFormState {
  const entry = entryOf(server, isHarnessStdioServer);
  return {
    ...base,
    kind: 'stdio',
    command: textOf(entry.command),
    // Some people write all arguments as one text. Keep it, because saving replaces this key.
    args: textsOf([entry.args ?? []].flat()),
    env: rowsOf(server?.env),
    cwd: textOf(entry.cwd),
  };
}

function buildUrlFormState(base: BaseFormState, server: HarnessMcpServerView | null): UrlFormState {
  const entry = entryOf(server, isHarnessUrlServer);
  const oauth = isRecord(entry.oauth) ? entry.oauth : {};
  const bearerTokenStored = server?.bearerToken?.hasStoredValue === true;
  const authMode = computeAuthMode(entry.auth, bearerTokenStored, entry.bearerTokenEnv);
  return {
    ...base,
    kind: 'url',
    url: textOf(entry.url),
    authMode,
    carriedAuth: carriedAuthOf(entry, authMode),
    bearerToken: '',
    bearerTokenStored,
    bearerTokenClear: false,
    bearerTokenEnv: textOf(entry.bearerTokenEnv),
    oauthGrantType: oauth.grantType === 'client_credentials' ? 'client_credentials' : 'authorization_code',
    oauthClientId: textOf(oauth.clientId),
    oauthClientSecret: '',
    oauthClientSecretStored: server?.oauthClientSecret?.hasStoredValue === true,
    oauthClientSecretClear: false,
    oauthScope: textOf(oauth.scope),
    oauthRedirectUri: textOf(oauth.redirectUri),
    oauthExplicitFalse: entry.oauth === false,
    headers: rowsOf(server?.headers),
  };
}

const FORM_BUILDERS = { stdio: buildStdioFormState, url: buildUrlFormState };

export const deriveServerKind = (server: HarnessMcpServerView | null): ServerKind =>
  server && classifyHarnessMcpServer(server.server) === 'stdio' ? 'stdio' : 'url';

export const defaultFormState = (server: HarnessMcpServerView | null, kind: ServerKind): McpServerFormState =>
  FORM_BUILDERS[kind](buildBaseFormState(server), server);

const pickSharedFields = (state: McpServerFormState): BaseFormState => ({
  isNew: state.isNew,
  id: state.id,
  lifecycle: state.lifecycle,
  directToolsMode: state.directToolsMode,
  directToolsList: state.directToolsList,
  idleTimeout: state.idleTimeout,
  exposeResources: state.exposeResources,
  exposeResourcesExplicit: state.exposeResourcesExplicit,
  debug: state.debug,
  debugExplicit: state.debugExplicit,
  excludeTools: state.excludeTools,
});

/** Resets the fields that belong to a kind, even if the kind doesn't change. */
export const changeServerKind = (kind: ServerKind, state: McpServerFormState): McpServerFormState =>
  FORM_BUILDERS[kind](pickSharedFields(state), null);
