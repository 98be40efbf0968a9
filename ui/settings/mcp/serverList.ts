// Determines which servers are listed, and how a card describes them.
import { useMemo } from 'react';
import type { HarnessMcpServerView } from '@/shared/mcp/config';
import { isConnectorManagedServerId, isHarnessStdioServer, isHarnessUrlServer } from '@/shared/mcp/servers';
import { type HarnessMcpState, isSavingOrReloading, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { rebaseOnFile, type StagedMcpChange } from '@/ui/foundation/stores/stagedMcpChanges';

/** Returns the file's servers as they will be after the staged changes are saved. */
function computeEffectiveServers(
  saved: readonly HarnessMcpServerView[],
  pending: readonly StagedMcpChange[],
): HarnessMcpServerView[] {
  const kept = saved.flatMap((view) => {
    const staged = pending.find(({ id }) => id === view.id);
    const change = staged && rebaseOnFile(staged, view);
    if (change?.op === 'remove') return [];
    return change?.op === 'update' ? { ...view, server: { ...view.server, ...change.server } } : view;
  });
  const added = pending.flatMap((change): HarnessMcpServerView[] =>
    change.op === 'add' && !kept.some(({ id }) => id === change.id)
      ? [{ id: change.id, kind: 'command' in change.server ? 'stdio' : 'url', server: change.server }]
      : [],
  );
  return [...kept, ...added];
}

const filterOutConnectors = (servers: HarnessMcpServerView[]) =>
  servers.filter(({ id }) => !isConnectorManagedServerId(id));

function groupServersByKind(servers: HarnessMcpServerView[]) {
  const ofKind = (kind: HarnessMcpServerView['kind']) => servers.filter((server) => server.kind === kind);
  return { stdio: ofKind('stdio'), url: ofKind('url'), unsupported: ofKind('unsupported') };
}

/** Returns the servers in display order. */
export function useVisibleServers(): HarnessMcpServerView[] {
  const saved = useHarnessMcpStore((state) => state.view?.servers);
  const pending = useHarnessMcpStore((state) => state.pendingChanges);
  return useMemo(() => {
    const { stdio, url, unsupported } = groupServersByKind(
      filterOutConnectors(computeEffectiveServers(saved ?? [], pending)),
    );
    return [...stdio, ...url, ...unsupported];
  }, [saved, pending]);
}

/** Allows one change at a time: the next one has to wait until this one is saved or discarded. */
export const deriveMutationsDisabled = (state: HarnessMcpState): boolean =>
  isSavingOrReloading(state) || state.pendingChanges.length > 0 || state.conflictMode;

export function describeServer({ server }: HarnessMcpServerView): string {
  if (isHarnessStdioServer(server)) {
    const args: unknown[] = Array.isArray(server.args) ? server.args : [];
    const parts = [server.command, ...args].map((part) => (typeof part === 'string' ? part : JSON.stringify(part)));
    return parts.filter(Boolean).join(' ');
  }
  if (!isHarnessUrlServer(server)) return 'Unsupported entry (edit the config file directly)';
  // Omit the query, because it contains the key of some servers.
  const url = URL.parse(server.url);
  if (!url) return server.url;
  return url.pathname === '/' ? url.host : url.host + url.pathname;
}

export function kindBadge({ kind }: HarnessMcpServerView): string | undefined {
  if (kind === 'url') return undefined;
  return kind === 'stdio' ? 'Local process' : 'Unsupported';
}

export const lifecycleLabel = ({ server: { lifecycle } }: HarnessMcpServerView): string | undefined =>
  typeof lifecycle === 'string' && lifecycle !== '' ? lifecycle : undefined;

export function directToolsLabel({ server: { directTools } }: HarnessMcpServerView): string | undefined {
  if (directTools === true) return 'all';
  if (!Array.isArray(directTools)) return undefined;
  return directTools.length === 0 ? 'none' : `selected (${directTools.length})`;
}
