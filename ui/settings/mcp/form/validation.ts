// Validates the server form. Errors prevent it from being saved, a warning doesn't.
import { MCP_IDLE_TIMEOUT_UNIT } from '@/shared/constants/build';
import { harnessMcpSafeIdSchema, isConnectorManagedServerId, UNSAFE_RECORD_KEYS } from '@/shared/mcp/servers';
import { isWindows } from '@/ui/foundation/kit/platform';
import type { BaseFormState, McpServerFormState, SecretEntryRow, StdioFormState, UrlFormState } from './formState';
import { argumentLabel, LABELS, secretLabel } from './labels';

export interface ValidationError {
  message: string;
  /** The label of the invalid field, if the error is about a field. */
  field?: string;
}

/** `message` comes from the field's rule, and is null if the field is valid. */
const about = (field: string, message: string | null): ValidationError | null =>
  message === null ? null : { message, field };

const NAME_PATTERN = /^[A-Za-z0-9 ._-]+$/;
const URL_PATTERN = /^https?:\/\//;
const DRIVE_OR_SHARE_PATTERN = /^(?:[A-Za-z]:[\\/]|\\\\)/;
/** "npx -y server", but not a path with blanks. */
const COMMAND_LINE_PATTERN = /^[^\s\\/]+\s/;
const PORT_PLACEHOLDER = '{port}';
const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]', '::1'];

/** The name of a saved server isn't checked, because the form can't change it. */
function validateName({ isNew, id }: BaseFormState): string | null {
  const name = id.trim();
  if (!isNew) return null;
  if (!name) return 'Name is required.';
  if (!NAME_PATTERN.test(name)) {
    return 'Name must contain only letters, numbers, spaces, dots, underscores, or dashes.';
  }
  // The list hides the servers of connectors, so a server with such a name would seem to disappear.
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

function validateNames(of: 'env' | 'headers', rows: SecretEntryRow[], message: string): ValidationError | null {
  const nameless = rows.findIndex(({ name }) => !name.trim());
  if (nameless >= 0) return { message, field: secretLabel(of, nameless + 1, 'name') };
  // People paste "KEY=value" or "Header: value". A row without a value isn't saved, so that would be lost.
  const pasted = rows.findIndex(({ name, savedName }) => savedName === undefined && /[=:]/.test(name));
  if (pasted < 0) return null;
  return {
    message: 'Enter only the name in the first field of a row, and the value in the second.',
    field: secretLabel(of, pasted + 1, 'name'),
  };
}

const isAbsoluteHere = (path: string) => path.startsWith('/') || (isWindows() && DRIVE_OR_SHARE_PATTERN.test(path));

function validateStdio({ command, args, env, cwd }: StdioFormState): ValidationError | null {
  if (!command.trim()) return about(LABELS.command, 'Local process requires a non-empty command.');
  if (COMMAND_LINE_PATTERN.test(command.trim())) {
    return about(LABELS.command, 'Enter only the program here, such as npx, and each argument in its own row below.');
  }
  if (args.includes('')) {
    return about(argumentLabel(args.indexOf('') + 1), 'Each argument row must be filled, or removed.');
  }
  const isUsable = !cwd || isAbsoluteHere(cwd.trim());
  return (
    validateNames('env', env, 'Each environment variable row needs a name, or remove the row.') ??
    about(LABELS.cwd, isUsable ? null : 'Working directory must be an absolute path.')
  );
}

/** Replaces the placeholder with any valid port for the checks, because the agent chooses the real one. */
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

function validateUrlAuth(state: UrlFormState): ValidationError | null {
  if (state.authMode === 'bearer' && !state.bearerToken.trim() && !state.bearerTokenStored) {
    return about(LABELS.bearerToken, 'Bearer token is required (or stored from a previous edit).');
  }
  if (state.authMode === 'bearer-env' && !state.bearerTokenEnv.trim()) {
    return about(LABELS.bearerTokenEnv, 'Bearer token environment variable name is required.');
  }
  return state.authMode === 'oauth'
    ? about(LABELS.redirectUri, validateOAuthRedirectUri(state.oauthRedirectUri))
    : null;
}

function validateUrl(state: UrlFormState): ValidationError | null {
  const url = state.url.trim();
  if (!URL_PATTERN.test(url)) return about(LABELS.url, 'Remote URL must start with http:// or https://.');
  if (!URL.canParse(url)) return about(LABELS.url, 'Remote URL is not a valid HTTP(S) URL.');
  return (
    validateUrlAuth(state) ??
    validateNames('headers', state.headers, 'Each header row needs a name, or remove the row.')
  );
}

export const validateForm = (state: McpServerFormState): ValidationError | null =>
  about(LABELS.name, validateName(state)) ??
  (state.kind === 'stdio' ? validateStdio(state) : validateUrl(state)) ??
  about(LABELS.idleTimeout, validateIdleTimeout(state.idleTimeout));

export function computeHttpWarning(state: McpServerFormState): string | null {
  const url = state.kind === 'url' ? state.url.trim() : '';
  if (!url.startsWith('http://') || !URL.canParse(url)) return null;
  const localHosts = [...LOOPBACK_HOSTS, '0.0.0.0'];
  const mayBecomeLocal = localHosts.some((host) => `http://${host}`.startsWith(url));
  if (mayBecomeLocal || localHosts.includes(new URL(url).hostname)) return null;
  return 'Warning: plain HTTP to a non-loopback host is unencrypted. Consider using HTTPS, especially if sending secrets.';
}
