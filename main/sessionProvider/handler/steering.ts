// Sends the user's steers to the agent, and notifies the listeners.
import { settledWithin } from '@/main/core/withDeadline';
import { STEER_INJECTED, type SteerResult } from '@/shared/acp/results';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import type { SessionProvider } from '../types';
import type { SteerEvent } from './handlerTypes';

type SteerListener = (event: SteerEvent) => void;

export class Steering {
  /** Requests that the agent hasn't answered yet, by the session id that the caller used. */
  private readonly pendingSteersBySession = new Map<string, Set<Promise<SteerResult>>>();
  private readonly steerSubmittedListeners: SteerListener[] = [];
  private readonly steerInjectedListeners: SteerListener[] = [];

  async steer(provider: SessionProvider, acpSessionId: string, event: SteerEvent): Promise<SteerResult> {
    for (const listener of this.steerSubmittedListeners) listener(event);
    const request = provider.steer(acpSessionId, imageReferenceWireText(event.steerPrompt), event.attachments);
    const pending = this.pendingSteersBySession.get(event.sessionId) ?? new Set();
    this.pendingSteersBySession.set(event.sessionId, pending.add(request));
    try {
      const result = await request;
      if (result.status === STEER_INJECTED) {
        for (const listener of this.steerInjectedListeners) listener(event);
      }
      return result;
    } finally {
      pending.delete(request);
      if (pending.size === 0) this.pendingSteersBySession.delete(event.sessionId);
    }
  }

  onSubmitted(listener: SteerListener): void {
    this.steerSubmittedListeners.push(listener);
  }

  onInjected(listener: SteerListener): void {
    this.steerInjectedListeners.push(listener);
  }

  /** Waits only for the steers that are in flight now, not for later ones. */
  async awaitSettled(sessionId: string, timeoutMs: number): Promise<void> {
    const pending = this.pendingSteersBySession.get(sessionId);
    if (pending) await settledWithin(timeoutMs, Promise.allSettled([...pending]));
  }
}
