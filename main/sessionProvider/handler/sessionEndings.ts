// Ends a session's work: cancels its turn, removes its binding, or closes its conversation.
import { createLogger } from '@/main/core/logging';
import { reportCancelledPermissions } from '../client/pendingRequests';
import type { LocalSessionProvider, SessionCallbacks } from '../types';
import type { AcpHandlerOptions } from './handlerTypes';
import type { PermissionRequests } from './permissionRequests';
import type { SessionBindings } from './sessionBindings';
import type { SessionOptions } from './sessionOptions';

const log = createLogger('acpHandler');

/** `acpSessionId` is absent if the agent was lost or stopped, which ends only its unprompted turns. */
export type SessionClosedListener = (sessionId: string, acpSessionId?: string) => void;

export interface SessionEndingsDeps extends Pick<
  AcpHandlerOptions,
  'registry' | 'sessionStore' | 'remoteSessionAttach'
> {
  bindings: SessionBindings;
  permissions: PermissionRequests;
  sessionOptions: SessionOptions;
  getProvider(): LocalSessionProvider | null;
  getCallbacks(): SessionCallbacks | null;
}

export class SessionEndings {
  private readonly sessionClosedListeners: SessionClosedListener[] = [];

  constructor(private readonly deps: SessionEndingsDeps) {}

  onSessionClosed(listener: SessionClosedListener): void {
    this.sessionClosedListeners.push(listener);
  }

  /** Includes requests that have outlived their turn, which the connection can no longer cancel. */
  cancelPermissionRequests(acpSessionId: string): void {
    const cancelled = this.deps.permissions.cancelSession(acpSessionId);
    const callbacks = this.deps.getCallbacks();
    if (callbacks) reportCancelledPermissions(callbacks, cancelled, acpSessionId);
  }

  async cancelTurn(acpSessionId: string): Promise<void> {
    this.cancelPermissionRequests(acpSessionId);
    await this.deps.bindings.sessionProvider(acpSessionId)?.cancel(acpSessionId);
  }

  async cancelSession(id: string): Promise<void> {
    const acpSessionId = this.deps.bindings.resolveAcpSessionId(id);
    if (!acpSessionId) return;
    await this.cancelTurn(acpSessionId);
    this.forget(acpSessionId);
  }

  /** Removes the session's binding without notifying its agent. */
  forget(acpSessionId: string): void {
    const { registry, sessionOptions } = this.deps;
    sessionOptions.forget(acpSessionId);
    registry.deleteTracked(acpSessionId);
    registry.deleteRemote(acpSessionId);
  }

  async closeSession(
    sessionId: string,
    acpSessionId = this.deps.bindings.resolveAcpSessionId(sessionId),
  ): Promise<void> {
    const { registry, bindings, remoteSessionAttach } = this.deps;
    // Do this first, so that a start whose conversation the agent closes now doesn't begin another one.
    registry.deleteInFlight(sessionId);
    if (acpSessionId !== undefined) registry.deleteInFlight(acpSessionId);
    try {
      if (acpSessionId !== undefined) this.cancelPermissionRequests(acpSessionId);
      const place = await this.placeOf(sessionId, acpSessionId);
      if (place !== 'here') remoteSessionAttach?.stopSession(sessionId);
      if (acpSessionId === undefined) return;
      if (place === 'remote') bindings.remoteProvider(acpSessionId)?.detachSession(acpSessionId);
      else await this.deps.getProvider()?.closeSession(acpSessionId);
    } finally {
      if (acpSessionId !== undefined) {
        this.forget(acpSessionId);
        bindings.forgetRemoteProvider(acpSessionId);
        this.notifySessionClosed(sessionId, acpSessionId);
      }
    }
  }

  /** Returns where the session runs. While a remote session is being attached, it has no provider yet. */
  private async placeOf(sessionId: string, acpSessionId?: string): Promise<'here' | 'remote' | 'unknown'> {
    const { bindings, registry, sessionStore } = this.deps;
    if (acpSessionId !== undefined) {
      if (bindings.remoteProvider(acpSessionId)) return 'remote';
      if (registry.getTracked(acpSessionId)) return 'here';
    }
    return sessionStore.get(sessionId).then(
      (record) => (record?.environment.kind === 'remote' ? 'remote' : 'here'),
      () => 'unknown',
    );
  }

  /** Ends unprompted turns. */
  releaseAdoptedRuns(acpSessionIds: string[]): void {
    for (const acpSessionId of acpSessionIds) {
      const sessionId = this.deps.registry.getSessionId(acpSessionId);
      if (sessionId !== null) this.notifySessionClosed(sessionId);
    }
  }

  private notifySessionClosed(sessionId: string, acpSessionId?: string): void {
    if (acpSessionId !== undefined) this.deps.getCallbacks()?.onSubagentDisconnected(acpSessionId, sessionId);
    for (const listener of this.sessionClosedListeners) {
      try {
        listener(sessionId, acpSessionId);
      } catch (error) {
        log.error('session close listener failed', error);
      }
    }
  }
}
