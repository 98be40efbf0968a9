// The ways to save a change. Each reports an error, or has the saved server probed after the agent has reloaded.
import { useState } from 'react';
import type { HarnessMcpApplyResult, HarnessMcpChange } from '@/shared/mcp/config';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import type { StagedMcpChange } from '@/ui/foundation/stores/stagedMcpChanges';

function summarizeFailure(result: HarnessMcpApplyResult): string | undefined {
  if (result.status === 'error') return `Couldn't save: ${result.error}`;
  if (result.status === 'applied') return undefined;
  return 'Configuration changed on disk. Click Rebase & retry or Discard change to recover.';
}

/** Returns undefined for several changes: they are an import, which must not start a sign-in for each server. */
const savedServerId = ([change, ...others]: readonly HarnessMcpChange[]) =>
  change && change.op !== 'remove' && others.length === 0 ? change.id : undefined;

export function useSaveActions() {
  const [actionMessage, setActionMessage] = useState<string>();
  /** The server whose next probe may start a sign-in. It is not probed until the save has finished. */
  const [autoConnect, setAutoConnect] = useState<{ id: string | undefined; due: boolean }>();
  const store = useHarnessMcpStore.getState;

  async function save(changes: readonly HarnessMcpChange[], apply: () => Promise<HarnessMcpApplyResult>) {
    const id = savedServerId(changes);
    setActionMessage(undefined);
    setAutoConnect({ id, due: false });
    const result = await apply();
    setActionMessage(summarizeFailure(result));
    if (result.status === 'applied') announce('Saved');
    setAutoConnect(result.status === 'applied' ? { id, due: true } : undefined);
    return result;
  }

  return {
    actionMessage,
    autoConnect,
    acknowledgeAutoConnect: () => setAutoConnect(undefined),
    applyChange: (change: StagedMcpChange) => save([change], () => store().queueAndApply(change)),
    retrySave: () => void save(store().pendingChanges, store().applyChanges),
    rebaseAndRetrySave: () => void save(store().pendingChanges, store().rebaseAndRetry),
    discardChanges(): void {
      setActionMessage(undefined);
      store().discardChanges();
    },
  };
}

export type SaveActions = ReturnType<typeof useSaveActions>;
