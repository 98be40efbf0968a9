// Gives a settings screen a queue of probes that lasts as long as the screen.
import { createContext, type ReactNode, use, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { ipc } from '@/ui/foundation/ipc';
import { type ProbeProgress, ProbeQueue } from './probeQueue';

export type ProbeCoordinator = ProbeProgress & Pick<ProbeQueue, 'enqueueProbe' | 'cancelProbe'>;

/** Outside a provider a probe is sent at once, and has no limit. */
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
