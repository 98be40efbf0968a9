// Provides a settings screen with a queue of probes, for as long as the screen is mounted.
import { createContext, type ReactNode, use, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { ipc } from '@/ui/foundation/ipc';
import { type ProbeProgress, ProbeQueue } from './probeQueue';

export type ProbeCoordinator = ProbeProgress & Pick<ProbeQueue, 'enqueueProbe' | 'cancelProbe'>;

/** Without a provider, a probe is sent immediately and has no timeout. */
const ProbeCoordinatorContext = createContext<ProbeCoordinator>({
  status: 'idle',
  isReady: true,
  enqueueProbe: (server, serverId, skipAuth) => ipc.probeMcpServer({ server, serverId, skipAuth }),
  cancelProbe: () => {},
});

export function ProbeCoordinatorProvider({ children }: { children: ReactNode }) {
  const [queue] = useState(() => new ProbeQueue());
  useEffect(() => queue.listen(), [queue]);
  const { status, isReady } = useStore(queue.progress);
  const coordinator = useMemo(
    () => ({ status, isReady, enqueueProbe: queue.enqueueProbe, cancelProbe: queue.cancelProbe }),
    [queue, status, isReady],
  );
  return <ProbeCoordinatorContext value={coordinator}>{children}</ProbeCoordinatorContext>;
}

export const useProbeCoordinator = (): ProbeCoordinator => use(ProbeCoordinatorContext);
