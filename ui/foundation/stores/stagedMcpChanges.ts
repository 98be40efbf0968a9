// The changes that wait to be written to the MCP file, at most one per server.
import type { HarnessMcpChange, HarnessMcpRedactedEntry, HarnessMcpServerView } from '@/shared/mcp/config';
import {
  MANAGED_KEYS,
  MANAGED_OAUTH_METADATA_KEYS,
  SECRET_PATCH_KEYS,
  type StoredMcpServer,
} from '@/shared/mcp/servers';
import { isRecord } from '@/shared/utils/unknownValues';

export type StagedMcpChange = HarnessMcpChange & {
  /** For an update: the server as it was when the user began to edit it. */
  before?: HarnessMcpServerView;
};
type ServerChange = Exclude<StagedMcpChange, { op: 'remove' }>;
type Patches = HarnessMcpRedactedEntry[] | undefined;

/** If both lists have a patch for a name, the incoming one replaces the staged one in the same position. */
function makeMergePatches(staged: Patches = [], incoming: Patches = []): Patches {
  const byName = new Map([...staged, ...incoming].map((patch) => [patch.name, patch]));
  return byName.size > 0 ? [...byName.values()] : undefined;
}

const merge = (staged: ServerChange, incoming: ServerChange): ServerChange => ({
  ...staged,
  server: { ...staged.server, ...incoming.server },
  env: makeMergePatches(staged.env, incoming.env),
  headers: makeMergePatches(staged.headers, incoming.headers),
  bearerToken: incoming.bearerToken ?? staged.bearerToken,
  oauthClientSecret: incoming.oauthClientSecret ?? staged.oauthClientSecret,
});

export function replacePending(pending: readonly StagedMcpChange[], incoming: StagedMcpChange): StagedMcpChange[] {
  const staged = pending.find(({ id }) => id === incoming.id);
  if (incoming.op === 'update' && staged && staged.op !== 'remove') {
    return pending.map((change) => (change === staged ? merge(staged, incoming) : change));
  }
  const others = pending.filter((change) => change !== staged);
  // The staged change has not reached the file: the file still lacks an added server, and still contains a removed one.
  if (incoming.op === 'remove' && staged?.op === 'add') return others;
  if (incoming.op === 'add' && staged?.op === 'remove') return [...others, { ...incoming, op: 'update' }];
  return [...others, incoming];
}

const REBASED_KEYS = MANAGED_KEYS.filter((key) => !SECRET_PATCH_KEYS.includes(key));

/**
 * Updates the fields that the user didn't edit, which still have their value from `before`, to their value in `now`.
 */
function rebaseFields(
  keys: readonly string[],
  mine: StoredMcpServer,
  before: StoredMcpServer,
  now: StoredMcpServer,
): StoredMcpServer {
  const rebased = { ...mine };
  for (const key of keys) {
    if (JSON.stringify(mine[key]) !== JSON.stringify(before[key])) continue;
    if (key in now) rebased[key] = now[key];
    else delete rebased[key];
  }
  return rebased;
}

/**
 * Adapts a staged change to the current file, which contains the server as it is `now`. An update names every key of
 * its entry, including those that the user didn't edit. Another program may have changed these since the user began to
 * edit, so they are taken from the file.
 */
export function rebaseOnFile(
  { before, ...change }: StagedMcpChange,
  now: HarnessMcpServerView | undefined,
): HarnessMcpChange {
  if (change.op !== 'update' || !before || !now) return change;
  const server = rebaseFields(REBASED_KEYS, change.server, before.server, now.server);
  const [mine, old, latest] = [server.oauth, before.server.oauth, now.server.oauth];
  if (isRecord(mine) && isRecord(old) && isRecord(latest)) {
    server.oauth = rebaseFields(MANAGED_OAUTH_METADATA_KEYS, mine, old, latest);
  }
  return { ...change, server };
}
