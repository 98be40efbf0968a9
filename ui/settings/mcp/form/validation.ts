// What keeps the server form from being saved, and what only earns a warning. Each rule gives its message, or null.
import { MCP_IDLE_TIMEOUT_UNIT } from '@/shared/constants/build';
import { harnessMcpSafeIdSchema, isConnectorManagedServerId, UNSAFE_RECORD_KEYS } from '@/shared/mcp/servers';
import { isWindows } from '@/ui/foundation/kit/platform';
import type { BaseFormState, McpServerFormState, SecretEntryRow, StdioFormState, UrlFormState } from './formState';

const NAME_PATTERN = /^[A-Za-z0-9 ._-]+$/;
const URL_PATTERN = /^https?:\/\//;
const DRIVE_OR_SHARE_PATTERN = /^(?:[A-Za-z]:[\\/]|\\\\)/;
const PORT_PLACEHOLDER = '{port}';
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]', '::1'];

/** The name of a saved server is not checked: the form cannot change it. */
function validateName({ isNew, id }: BaseFormState): string | null {
  const name = id.trim();
  if (!isNew) return null;
  if (!name) return 'Name is required.';
  if (!NAME_PATTERN.test(name)) {
    return 'Name must contain only letters, numbers, spaces, dots, underscores, or dashes.';
  }
  // The list leaves out what belongs to a connector, so such a server would seem to vanish.
  if (isConnectorManagedServerId(name) || UNSAFE_RECORD_KEYS.includes(name)) {
    return `The name "${name}" is reserved. Choose another one.`;
  }
  return harnessMcpSafeIdSchema.safeParse(name).success ? null : 'Name is too long.';
}

function validateIdleTimeout(typed: string): string | null {
  const text = typed.trim();
  if (/^\d*$/.test(text) && Number.isSafeInteger(Number(text))) return null;
  return `Idle timeout must be a non-negative integer (${MCP_IDLE_TIMEOUT_UNIT}).`;
}

const hasNamelessRow = (rows: SecretEntryRow[]) => rows.some(({ name }) => !name.trim());

const isAbsoluteHere = (path: string) => path.startsWith('/') || (isWindows() && DRIVE_OR_SHARE_PATTERN.test(path));

function validateStdio(state: StdioFormState): string | null {
  if (!state.command.trim()) return 'Local process requires a non-empty command.';
  if (state.args.includes('')) return 'Each argument row must be filled, or removed.';
  if (hasNamelessRow(state.env)) return 'Each environment variable row needs a name, or remove the row.';
  if (state.cwd && !isAbsoluteHere(state.cwd.trim())) return 'Working directory must be an absolute path.';
  return null;
}

/** The harness chooses the port; any will do for the checks. */
function substituteDynamicPort(uri: string): { uri: string; dynamic: boolean } | { error: string } {
  const placeholders = uri.split(PORT_PLACEHOLDER).length - 1;
  if (placeholders === 0) return { uri, dynamic: false };
  if (placeholders > 1) return { error: 'Redirect URI may contain at most one {port} placeholder.' };
  const authority = /^https?:\/\/([^/?#]*)/.exec(uri)?.[1];
  if (!authority?.endsWith(`:${PORT_PLACEHOLDER}`)) {
    return { error: 'Redirect URI {port} placeholder must be the URL port.' };
  }
  return { uri: uri.replace(PORT_PLACEHOLDER, '1'), dynamic: true };
}

function validateOAuthRedirectUri(typed: string): string | null {
  if (!typed.trim()) return null;
  const substituted = substituteDynamicPort(typed.trim());
  if ('error' in substituted) return substituted.error;
  if (!URL.canParse(substituted.uri)) return 'Redirect URI is not a valid URL.';
  const url = new URL(substituted.uri);
  if (url.username || url.password) return 'Redirect URI must not include credentials.';
  if (url.hash) return 'Redirect URI must not include a fragment.';

  const loopback = LOOPBACK_HOSTS.includes(url.hostname.toLowerCase());
  if (substituted.dynamic && !(url.protocol === 'http:' && loopback)) {
    return 'Redirect URI {port} placeholder requires a loopback http:// host (localhost, 127.0.0.1, [::1]).';
  }
  if (url.protocol === 'https:') {
    return loopback
      ? 'https:// loopback redirect URIs are not supported; use http:// with an explicit loopback port.'
      : null;
  }
  if (url.protocol !== 'http:') return 'Redirect URI must use http: or https: protocol.';
  if (!loopback) return 'http:// redirect URIs must target localhost or a loopback address.';
  if (!url.port) return 'Redirect URI must include an explicit port (e.g. :19876).';
  return url.port === '0' ? 'Redirect URI port must be between 1 and 65535.' : null;
}

function validateUrlAuth(state: UrlFormState): string | null {
  if (state.authMode === 'bearer' && !state.bearerToken.trim() && !state.bearerTokenStored) {
    return 'Bearer token is required (or stored from a previous edit).';
  }
  if (state.authMode === 'bearer-env' && !state.bearerTokenEnv.trim()) {
    return 'Bearer token environment variable name is required.';
  }
  return state.authMode === 'oauth' ? validateOAuthRedirectUri(state.oauthRedirectUri) : null;
}

function validateUrl(state: UrlFormState): string | null {
  const url = state.url.trim();
  if (!URL_PATTERN.test(url)) return 'Remote URL must start with http:// or https://.';
  if (!URL.canParse(url)) return 'Remote URL is not a valid HTTP(S) URL.';
  return (
    validateUrlAuth(state) ??
    (hasNamelessRow(state.headers) ? 'Each header row needs a name, or remove the row.' : null)
  );
}

export const validateForm = (state: McpServerFormState): string | null =>
  validateName(state) ??
  (state.kind === 'stdio' ? validateStdio(state) : validateUrl(state)) ??
  validateIdleTimeout(state.idleTimeout);

export function computeHttpWarning(state: McpServerFormState): string | null {
  const url = state.kind === 'url' ? state.url.trim() : '';
  if (!url.startsWith('http://') || !URL.canParse(url)) return null;
  if ([...LOOPBACK_HOSTS, '0.0.0.0'].includes(new URL(url).hostname)) return null;
  return 'Warning: plain HTTP to a non-loopback host is unencrypted. Consider using HTTPS, especially if sending secrets.';
}
