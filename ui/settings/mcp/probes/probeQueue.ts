// Sends probes one at a time, each when the agent can take it. Ending a wait does not withdraw the request: the
// harness goes on with it, and its answer is dropped.
import { createStore } from 'zustand';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { saysConnectionClosed } from '@/shared/acp/connectionClosed';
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
  /** Absent, the harness may start a sign-in. */
  skipAuth: boolean | undefined;
  resolve(result: ProbeMcpServerResult): void;
  reject(error: unknown): void;
}

export class ProbeQueue {
  readonly progress = createStore<ProbeProgress>(() => ({ status: 'idle', isReady: false }));
  /** The first stays until it is settled. */
  private items: ProbeQueueItem[] = [];
  /** What the first one waits for; for the end of a save it waits without a limit. */
  private wait?: { for: 'readiness' | 'answer'; timer: ReturnType<typeof setTimeout> };
  private readinessKnown = false;
  /** The last one for which an agent was started. */
  private startedFor?: ProbeQueueItem;

  /** Until the returned function is called. A probe that is out by then still settles; the others are never sent. */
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
    // Without an answer the next event tells.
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

  /** All of that server: two parts of a screen may have asked. The last goes first, or the next would be sent. */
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
    // A probe makes the harness busy, and would put off the restart that follows a save.
    const isHeld = isSavingOrReloading(useHarnessMcpStore.getState());
    if (isReady && !isHeld) return this.send(item);
    if (this.readinessKnown && !isHeld) this.startAgent(item);
    this.progress.setState({ status: 'waiting' });
    if (isReady) this.endWait();
    else if (!this.wait) this.limit(item, 'readiness', READINESS_TIMEOUT_MS, 'Timed out waiting for ACP connection');
  }

  /** An agent that has died stays away until something needs it, and waiting for it is no need. One try for a probe. */
  private startAgent(item: ProbeQueueItem): void {
    if (this.startedFor === item) return;
    this.startedFor = item;
    // When none comes, the limit on the wait tells.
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
        if (!saysConnectionClosed(error)) throw thrown;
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
