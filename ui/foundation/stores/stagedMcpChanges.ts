// The list of changes that wait to be written to the MCP file: never more than one for a server.
import type { HarnessMcpChange, HarnessMcpRedactedEntry } from '@/shared/mcp/config';

type ServerChange = Exclude<HarnessMcpChange, { op: 'remove' }>;
type Patches = HarnessMcpRedactedEntry[] | undefined;

/** A name that both lists have keeps its place and takes the incoming patch. */
function makeMergePatches(staged: Patches = [], incoming: Patches = []): Patches {
  const byName = new Map([...staged, ...incoming].map((patch) => [patch.name, patch]));
  return byName.size > 0 ? [...byName.values()] : undefined;
}

const merge = (staged: ServerChange, incoming: ServerChange): ServerChange => ({
  op: staged.op,
  id: staged.id,
  server: { ...staged.server, ...incoming.server },
  env: makeMergePatches(staged.env, incoming.env),
  headers: makeMergePatches(staged.headers, incoming.headers),
  bearerToken: incoming.bearerToken ?? staged.bearerToken,
  oauthClientSecret: incoming.oauthClientSecret ?? staged.oauthClientSecret,
});

export function replacePending(pending: readonly HarnessMcpChange[], incoming: HarnessMcpChange): HarnessMcpChange[] {
  const staged = pending.find(({ id }) => id === incoming.id);
  if (incoming.op === 'update' && staged && staged.op !== 'remove') {
    return pending.map((change) => (change === staged ? merge(staged, incoming) : change));
  }
  const others = pending.filter((change) => change !== staged);
  // Neither of the staged ones has reached the file: it still lacks the added server, and still has the removed one.
  if (incoming.op === 'remove' && staged?.op === 'add') return others;
  if (incoming.op === 'add' && staged?.op === 'remove') return [...others, { ...incoming, op: 'update' }];
  return [...others, incoming];
}
