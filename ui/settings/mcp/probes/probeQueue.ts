// Sends probes one at a time, when the agent is ready for them. A timeout or a cancellation doesn't withdraw the
// request: the agent still completes it, but its answer is ignored.
import { createStore } from 'zustand';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { isConnectionClosedMessage } from '@/shared/acp/connectionClosed';
import type { StoredMcpServer } from '@/shared/mcp/servers';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { isSavingOrReloading, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';

export const READINESS_TIMEOUT_MS = 30_000;
export const PROBE_TIMEOUT_MS = 120_000;
export const PROBE_CANCELLED = 'Probe cancelled';

export interface ProbeProgress {
  status: 'idle' | 'waiting' | 'probing';
  isReady: boolean;
}

interface ProbeQueueItem {
  server: StoredMcpServer;
  serverId: string;
  /** If undefined, the agent may start a sign-in. */
  skipAuth: boolean | undefined;
  resolve(result: ProbeMcpServerResult): void;
  reject(error: unknown): void;
}

export class ProbeQueue {
  readonly progress = createStore<ProbeProgress>(() => ({ status: 'idle', isReady: false }));
  /** The first item stays in the queue until it is settled. */
  private items: ProbeQueueItem[] = [];
  /** What the first item is waiting for. While it waits for a save to finish, there is no timeout. */
  private wait?: { for: 'readiness' | 'answer'; timer: ReturnType<typeof setTimeout> };
  private readinessKnown = false;
  /** The last item for which an agent was started. */
  private startedFor?: ProbeQueueItem;

  /**
   * Sends probes until the returned function is called. A probe that is running by then still settles, but the others
   * are never sent.
   */
  listen(): () => void {
    let listening = true;
    const setReady = (isReady: boolean) => {
      if (!listening) return;
      this.readinessKnown = true;
      this.progress.setState({ isReady });
      this.advance();
    };
    const stopEvents = ipc.onMessage((event) => {
      if (event.type === 'acpReadiness') setReady(event.ready);
    });
    const stopSaves = useHarnessMcpStore.subscribe(() => this.advance());
    // If this fails, the next event reports whether the agent is ready.
    ipc.getAcpReadiness().then(setReady, () => {});
    return () => {
      listening = false;
      stopEvents();
      stopSaves();
      this.items.length = this.wait?.for === 'answer' ? 1 : 0;
      if (this.items.length === 0) this.endWait();
    };
  }

  readonly enqueueProbe = (server: StoredMcpServer, serverId: string, skipAuth?: boolean) =>
    new Promise<ProbeMcpServerResult>((resolve, reject) => {
      this.items.push({ server, serverId, skipAuth, resolve, reject });
      this.advance();
    });

  /**
   * Cancels all probes of the server, because several parts of a screen may have requested one. Starts with the last,
   * because removing the first one sends the next.
   */
  readonly cancelProbe = (serverId: string): void =>
    this.items
      .filter((item) => item.serverId === serverId)
      .reverse()
      .forEach((item) => this.fail(item, new Error(PROBE_CANCELLED)));

  private advance(): void {
    const [item] = this.items;
    if (!item) return this.progress.setState({ status: 'idle' });
    if (this.wait?.for === 'answer') return;
    const { isReady } = this.progress.getState();
    // A probe keeps the agent busy, which would delay the restart after a save.
    const isHeld = isSavingOrReloading(useHarnessMcpStore.getState());
    if (isReady && !isHeld) return this.send(item);
    if (this.readinessKnown && !isHeld) this.startAgent(item);
    this.progress.setState({ status: 'waiting' });
    if (isReady) this.endWait();
    else if (!this.wait) this.limit(item, 'readiness', READINESS_TIMEOUT_MS, 'Timed out waiting for ACP connection');
  }

  /**
   * Starts the agent again if it has died, once per probe. Waiting for it is not enough: it starts only when a request
   * needs it.
   */
  private startAgent(item: ProbeQueueItem): void {
    if (this.startedFor === item) return;
    this.startedFor = item;
    // If no agent starts, the timeout reports it.
    ipc.getCapabilities().catch(() => {});
  }

  private send(item: ProbeQueueItem): void {
    const { server, serverId, skipAuth } = item;
    this.progress.setState({ status: 'probing' });
    this.limit(item, 'answer', PROBE_TIMEOUT_MS, 'Probe timed out');
    ipc
      .probeMcpServer({ server, serverId, skipAuth })
      .catch((thrown: unknown) => {
        const error = errorMessage(thrown);
        if (!isConnectionClosedMessage(error)) throw thrown;
        return { tools: [], needsAuth: false, error };
      })
      .then(
        (result) => {
          item.resolve(result);
          this.remove(item);
        },
        (thrown: unknown) => this.fail(item, thrown),
      );
  }

  private limit(item: ProbeQueueItem, what: 'readiness' | 'answer', ms: number, message: string): void {
    this.endWait();
    this.wait = { for: what, timer: setTimeout(() => this.fail(item, new Error(message)), ms) };
  }

  private endWait(): void {
    clearTimeout(this.wait?.timer);
    this.wait = undefined;
  }

  private fail(item: ProbeQueueItem, error: unknown): void {
    item.reject(error);
    this.remove(item);
  }

  private remove(item: ProbeQueueItem): void {
    if (item === this.items[0]) this.endWait();
    this.items = this.items.filter((each) => each !== item);
    this.advance();
  }
}
