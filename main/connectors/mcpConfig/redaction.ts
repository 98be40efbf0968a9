// Creates the page's view of a server entry: secrets are blank, and the view only shows whether a value is stored.
import type { HarnessMcpRedactedEntry, HarnessMcpRedactedSecret, HarnessMcpServerView } from '@/shared/mcp/config';
import { classifyHarnessMcpServer, isSupportedHarnessMcpServer, SECRET_MAP_KEYS } from '@/shared/mcp/servers';
import { isFilledText, isRecord } from '@/shared/utils/unknownValues';

const redactSecret = (value: unknown): HarnessMcpRedactedSecret => ({ hasStoredValue: isFilledText(value) });

export function redactSecretMap(map: unknown): HarnessMcpRedactedEntry[] {
  if (!isRecord(map)) return [{ name: '(malformed)', hasStoredValue: false }];
  return Object.entries(map).map(([name, value]) => ({ name, ...redactSecret(value) }));
}

export function redactServer(entry: unknown, id: string): HarnessMcpServerView {
  if (!isRecord(entry)) return { id, kind: 'unsupported', server: {} };
  const server = { ...entry };
  const kind = isSupportedHarnessMcpServer(server) ? classifyHarnessMcpServer(entry) : 'unsupported';
  const view: HarnessMcpServerView = { id, kind, server };
  for (const key of SECRET_MAP_KEYS) {
    if (!(key in entry)) continue;
    view.server[key] = {};
    view[key] = redactSecretMap(entry[key]);
  }
  if ('bearerToken' in entry) {
    view.server.bearerToken = '';
    view.bearerToken = redactSecret(entry.bearerToken);
  }
  const { oauth = false } = entry;
  if (!isRecord(oauth) && oauth !== false) {
    view.server.oauth = {};
    view.oauthClientSecret = { hasStoredValue: false };
  } else if (oauth && 'clientSecret' in oauth) {
    view.server.oauth = { ...oauth, clientSecret: '' };
    view.oauthClientSecret = redactSecret(oauth.clientSecret);
  }
  return view;
}
