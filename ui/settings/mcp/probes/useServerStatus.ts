// Whether the agent can reach a saved server. Probes the server automatically or on request.
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { createStore, useStore } from 'zustand';
import type { HarnessMcpServerView } from '@/shared/mcp/config';
import type { ProbeResultClass } from '@/shared/mcp/probe';
import { describeUnsupportedHarnessMcpServer, isSupportedHarnessMcpServer } from '@/shared/mcp/servers';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { useProbeCoordinator } from './ProbeCoordinator';
import { PROBE_CANCELLED } from './probeQueue';
import {
  recordServerStatus,
  type ServerStatusEntry,
  stableJsonStringify,
  useServerStatusStore,
} from './serverStatusStore';

export type ServerStatus = ProbeResultClass | 'unknown' | 'probing' | 'malformed';

interface TriggerOptions {
  skipAuth?: boolean;
  /** Keeps showing the last result during the probe, unless that was a failure. */
  background?: boolean;
}

export interface ServerStatusResult {
  status: ServerStatus;
  probeable: boolean;
  toolCount: number | null;
  enabledToolCount: number | null;
  message: string | null;
  tools: ServerStatusEntry['tools'];
  /** Probes the server. If the entry is malformed, this reads the file again instead. */
  trigger(options?: TriggerOptions): void;
  cancel(): void;
}

interface ServerStatusOptions {
  /** Probes the server once for each version of its entry. */
  autoProbe?: boolean;
  autoProbeSkipAuth?: boolean;
  /**
   * Whether the known result is outdated although the entry may look the same, for example after a change of a secret.
   * Another automatic probe then runs visibly. The caller resets this in `onAutoProbeStarted`.
   */
  outdated?: boolean;
  onAutoProbeStarted?: () => void;
}

interface PendingProbe {
  configKey: string;
  manual: boolean;
}

export function deriveEnabledToolCount(directTools: unknown, tools: readonly { name: string }[]): number {
  if (!Array.isArray(directTools)) return tools.length;
  return new Set(directTools.filter((name) => tools.some((tool) => tool.name === name))).size;
}

function probeStatus(probeable: boolean, showProbing: boolean, entryStatus?: ProbeResultClass): ServerStatus {
  if (!probeable) return 'malformed';
  return showProbing ? 'probing' : (entryStatus ?? 'unknown');
}

const outcomeOf = (entry: ServerStatusEntry | undefined, configKey: string) =>
  entry?.configKey === configKey ? entry : undefined;

export function useServerStatus(
  { id, server }: HarnessMcpServerView,
  { autoProbe = false, autoProbeSkipAuth = false, outdated = false, onAutoProbeStarted }: ServerStatusOptions = {},
): ServerStatusResult {
  const { enqueueProbe, cancelProbe } = useProbeCoordinator();
  const probeable = isSupportedHarnessMcpServer(server);
  const configKey = useMemo(() => stableJsonStringify(server), [server]);
  const entry = useServerStatusStore(({ results }) => outcomeOf(results.get(id), configKey));

  // A store instead of React state, so that a second request sees the first one before the next render.
  const [pending] = useState(() => createStore<PendingProbe | null>(() => null));
  const shownPending = useStore(pending);

  function cancel(): void {
    cancelProbe(id);
    pending.setState(null, true);
  }

  async function probe({ skipAuth, background }: TriggerOptions): Promise<void> {
    if (pending.getState()) cancel();
    if (!probeable) return useHarnessMcpStore.getState().loadConfig();
    const mine = { configKey, manual: !background };
    pending.setState(mine, true);
    const result = await enqueueProbe(server, id, skipAuth).catch((thrown: unknown) => {
      const error = errorMessage(thrown);
      if (error === PROBE_CANCELLED) return undefined;
      // If the request itself failed, keep what is known about the need to sign in.
      const known = outcomeOf(useServerStatusStore.getState().results.get(id), configKey);
      return { tools: [], needsAuth: known?.needsAuth ?? false, error };
    });
    if (pending.getState() !== mine) return;
    if (result) recordServerStatus(id, configKey, result);
    pending.setState(null, true);
  }

  function trigger(options: TriggerOptions = {}): void {
    const running = pending.getState();
    if (running?.manual && running.configKey === configKey) return;
    void probe(options);
  }

  const cancelOutdated = useEffectEvent(() => {
    const running = pending.getState();
    if (running && running.configKey !== configKey) cancel();
  });
  // A probe for an older version of the entry would send the current secrets to the old address.
  useEffect(() => cancelOutdated(), [configKey]);

  const lastAutoProbe = useRef<{ id: string; configKey: string }>(undefined);
  const probeAutomatically = useEffectEvent(() => {
    if (!outdated && lastAutoProbe.current?.id === id && lastAutoProbe.current.configKey === configKey) return;
    lastAutoProbe.current = { id, configKey };
    onAutoProbeStarted?.();
    const skipAuth = autoProbeSkipAuth || undefined;
    if (outdated) void probe({ skipAuth });
    else trigger({ skipAuth, background: true });
  });
  useEffect(() => {
    if (autoProbe) probeAutomatically();
  }, [autoProbe, id, configKey, outdated]);

  // A server that failed may never answer and hold up the others, so show the probe and let the user cancel it.
  const isKnown = entry !== undefined && entry.status !== 'error';
  const showProbing = shownPending?.configKey === configKey && (shownPending.manual || !isKnown);
  const tools = entry?.tools ?? null;
  return {
    status: probeStatus(probeable, showProbing, entry?.status),
    probeable,
    tools,
    toolCount: tools && tools.length,
    enabledToolCount: tools && deriveEnabledToolCount(server.directTools, tools),
    message: probeable ? (entry?.message ?? null) : describeUnsupportedHarnessMcpServer(server),
    trigger,
    cancel,
  };
}
