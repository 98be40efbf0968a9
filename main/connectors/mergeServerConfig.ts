// Adds the stored secrets to a server that the page wants to probe, because the page doesn't have them. Values that the
// user has entered take precedence.
import { SECRET_MAP_KEYS, type StoredMcpServer } from '@/shared/mcp/servers';
import { isRecord } from '@/shared/utils/unknownValues';

/** `raw` is the stored entry, if there is one. The result contains secrets, so only send it to the agent. */
export function mergeServerConfig(submitted: StoredMcpServer, raw: unknown): StoredMcpServer {
  if (!isRecord(raw)) return submitted;
  const merged = fillScalarSecret(submitted, raw, 'bearerToken');
  for (const key of SECRET_MAP_KEYS) mergeObjectSecret(merged, raw, key);
  if (isRecord(merged.oauth) && isRecord(raw.oauth)) {
    merged.oauth = fillScalarSecret(merged.oauth, raw.oauth, 'clientSecret');
  }
  return merged;
}

function mergeObjectSecret(merged: StoredMcpServer, raw: StoredMcpServer, key: string): void {
  const [given, stored] = [merged[key], raw[key]];
  if (isRecord(stored)) merged[key] = { ...stored, ...(isRecord(given) && given) };
}

const fillScalarSecret = (given: StoredMcpServer, stored: StoredMcpServer, key: string): StoredMcpServer => ({
  ...given,
  ...(!given[key] && !!stored[key] && { [key]: stored[key] }),
});
