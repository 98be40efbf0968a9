// Applies validated changes to the document of the configuration file. The page never receives stored secrets, so an
// update keeps every secret that no patch names. It also keeps all keys that the server form doesn't control.
import type { HarnessMcpChange, HarnessMcpRedactedEntry, HarnessMcpRedactedSecret } from '@/shared/mcp/config';
import {
  classifyHarnessMcpServer,
  MANAGED_KEYS,
  MANAGED_OAUTH_METADATA_KEYS,
  SECRET_PATCH_KEYS,
  type StoredMcpServer,
} from '@/shared/mcp/servers';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import { type McpDocument, serverMapKey, serversOf } from './configFile';

type Members = Record<string, unknown>;
type ServerChange = Extract<HarnessMcpChange, { server: unknown }>;

const BEARER_KEYS = ['bearerToken', 'bearerTokenEnv'];

const membersOf = (value: unknown): Members => (isRecord(value) ? value : {});

const without = (members: Members, keys: readonly string[]): Members =>
  Object.fromEntries(Object.entries(members).filter(([key]) => !keys.includes(key)));

/** A changed field keeps its position. A field without a value is removed. */
const withMember = (members: Members, key: string, value: unknown): Members =>
  value === undefined ? without(members, [key]) : { ...members, [key]: value };

const unlessEmpty = (members: Members): Members | undefined => (Object.keys(members).length > 0 ? members : undefined);

/** Applies either all changes or none. The given document is not modified. */
export function applyOperations(
  root: McpDocument,
  changes: readonly HarnessMcpChange[],
): { document: McpDocument } | { error: string } {
  const servers = serversOf(root);
  for (const change of changes) {
    const error = applySingleChange(servers, change);
    if (error) return { error };
  }
  return { document: { ...root, [serverMapKey(root)]: Object.fromEntries(servers) } };
}

function applySingleChange(servers: Map<string, unknown>, change: HarnessMcpChange): string | undefined {
  const { id } = change;
  const stored = servers.get(id);
  if (change.op === 'remove') {
    servers.delete(id);
  } else if (change.op === 'add') {
    if (servers.has(id)) return `server id already exists: ${id}`;
    servers.set(id, applySecretPatches(change.server, change));
  } else {
    if (!isRecord(stored)) return `server id does not exist: ${id}`;
    servers.set(id, applySecretPatches(mergeServerUpdate(stored, change.server), change));
  }
  return undefined;
}

function mergeServerUpdate(stored: StoredMcpServer, incoming: StoredMcpServer): StoredMcpServer {
  let merged = without(stored, MANAGED_KEYS);
  for (const [key, value] of Object.entries(incoming)) {
    merged = withMember(merged, key, applyManagedField(key, stored[key], value));
  }
  for (const key of SECRET_PATCH_KEYS) {
    if (!(key in merged)) merged = withMember(merged, key, stored[key]);
  }
  return merged;
}

function applyManagedField(key: string, stored: unknown, incoming: unknown): unknown {
  if (key === 'oauth') return incoming === false ? false : mergeOauthMetadata(membersOf(stored), membersOf(incoming));
  return SECRET_PATCH_KEYS.includes(key) ? stored : incoming;
}

function mergeOauthMetadata(stored: Members, incoming: Members): Members {
  // An empty secret comes from the redacted view, and must not replace the stored one.
  const given = incoming.clientSecret === '' ? without(incoming, ['clientSecret']) : incoming;
  return { ...without(stored, MANAGED_OAUTH_METADATA_KEYS), ...given };
}

function applySecretPatches(entry: StoredMcpServer, change: ServerChange): StoredMcpServer {
  let patched = entry;
  if (classifyHarnessMcpServer(entry) === 'stdio') {
    patched = withMember(patched, 'env', applySecretPatchMap(entry.env, change.env));
  } else {
    patched = withMember(patched, 'headers', applySecretPatchMap(entry.headers, change.headers));
    patched = withMember(patched, 'bearerToken', patchedValue(asText(entry.bearerToken), change.bearerToken));
    if (entry.oauth !== false) {
      const oauth = membersOf(entry.oauth);
      const clientSecret = patchedValue(oauth.clientSecret, change.oauthClientSecret);
      patched = withMember(patched, 'oauth', unlessEmpty(withMember(oauth, 'clientSecret', clientSecret)));
    }
  }
  return cleanupIncompatibleFields(patched, change);
}

const patchedValue = (stored: unknown, patch: HarnessMcpRedactedSecret | undefined): unknown =>
  patch?.clear ? undefined : (patch?.replacement ?? stored);

/** Also keeps stored values that are not strings, because users write `"PORT": 3000`. */
function applySecretPatchMap(stored: unknown, patches: HarnessMcpRedactedEntry[] = []): Members | undefined {
  const values = new Map(Object.entries(membersOf(stored)));
  for (const { name, clear, replacement } of patches) {
    if (clear) values.delete(name);
    else if (replacement !== undefined) values.set(name, replacement);
  }
  return unlessEmpty(Object.fromEntries(values));
}

/** Removes secrets that belong to another type of server or another way of signing in than the entry now has. */
function cleanupIncompatibleFields(entry: StoredMcpServer, change: ServerChange): StoredMcpServer {
  if (classifyHarnessMcpServer(entry) === 'stdio') return without(entry, ['headers', 'auth', ...BEARER_KEYS, 'oauth']);
  const { auth, oauth } = entry;
  return without(entry, [
    ...(change.env ? [] : ['env']),
    ...(auth === false || auth === 'oauth' ? BEARER_KEYS : []),
    ...(auth === 'bearer' || (auth === false && oauth !== false) ? ['oauth'] : []),
  ]);
}
