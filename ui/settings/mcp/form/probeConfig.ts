// Converts the form's state into a server, so that it can be probed before it is saved. The main process adds the
// stored secrets.
import type { HarnessMcpServer } from '@/shared/mcp/servers';
import { applyAuthMode, buildOauthObject, whenFilled } from './buildChange';
import type { McpServerFormState, SecretEntryRow, UrlFormState } from './formState';

function getTransportFields(state: McpServerFormState): HarnessMcpServer {
  if (state.kind === 'url') return { url: state.url.trim() };
  const args = state.args.filter((argument) => argument.trim());
  return { command: state.command.trim(), ...(args.length > 0 && { args }) };
}

function buildSecretRecord(key: 'env' | 'headers', rows: SecretEntryRow[]): HarnessMcpServer {
  const pairs = rows.map(({ name, value }) => [name.trim(), value.trim()] as const);
  const filled = pairs.filter(([name, value]) => name && value);
  return filled.length > 0 ? { [key]: Object.fromEntries(filled) } : {};
}

const applyAuthToServer = (state: UrlFormState): HarnessMcpServer => ({
  ...applyAuthMode(state),
  ...(state.authMode === 'bearer' && whenFilled('bearerToken', state.bearerToken)),
  ...(state.authMode === 'oauth' && {
    oauth: { ...buildOauthObject(state), ...whenFilled('clientSecret', state.oauthClientSecret) },
  }),
});

export const buildServerConfig = (state: McpServerFormState): HarnessMcpServer => ({
  ...getTransportFields(state),
  ...(state.kind === 'stdio'
    ? { ...whenFilled('cwd', state.cwd), ...buildSecretRecord('env', state.env) }
    : { ...applyAuthToServer(state), ...buildSecretRecord('headers', state.headers) }),
});

/** Identifies the secrets that a probe would send, as far as the form knows them. */
export function deriveCredentialsKey(state: McpServerFormState): string {
  const { env, headers, bearerToken, bearerTokenEnv } = buildServerConfig(state);
  return JSON.stringify([env, headers, bearerToken, bearerTokenEnv]);
}

/** Identifies the server that a probe would reach. Null if there is nothing to reach yet. */
export function deriveCacheKey(state: McpServerFormState): string | null {
  const transport = getTransportFields(state);
  return transport.command || transport.url ? JSON.stringify({ type: state.kind, ...transport }) : null;
}
