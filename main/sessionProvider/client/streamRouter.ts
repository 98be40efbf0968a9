// Decides which callbacks currently receive the stream of each session: those of the running prompt, or the session's
// own, which receive what the agent does between prompts.
import type { StreamCallbacks } from '../types';

export class StreamCallbackRouter {
  private readonly routing = new Map<string, StreamCallbacks>();
  private readonly owned = new Map<string, StreamCallbacks>();
  private readonly diverted = new Map<string, StreamCallbacks>();

  /** All sessions that have callbacks. */
  get sessionIds(): string[] {
    return [...new Set([...this.routing.keys(), ...this.owned.keys()])];
  }

  /** A running prompt keeps receiving the stream. */
  attachSessionOwned(sessionId: string, callbacks: StreamCallbacks): void {
    this.owned.set(sessionId, callbacks);
    if (!this.routing.has(sessionId)) this.routing.set(sessionId, callbacks);
  }

  promotePromptBag(sessionId: string, callbacks: StreamCallbacks): void {
    this.routing.set(sessionId, callbacks);
  }

  /**
   * Called immediately when a turn ends normally. After a cancellation, a refusal or an error it is called later,
   * because late updates still belong to that turn.
   */
  completePromptBag(sessionId: string): void {
    const owned = this.owned.get(sessionId);
    if (owned) this.routing.set(sessionId, owned);
  }

  lookup(sessionId: string): StreamCallbacks | undefined {
    return this.diverted.get(sessionId) ?? this.routing.get(sessionId);
  }

  /** Until the operation has finished, only `callbacks` receive the session's stream. */
  async divert<T>(sessionId: string, callbacks: StreamCallbacks, operation: () => Promise<T>): Promise<T> {
    this.diverted.set(sessionId, callbacks);
    try {
      return await operation();
    } finally {
      this.diverted.delete(sessionId);
    }
  }

  hasActiveRouting(sessionId: string): boolean {
    return this.routing.has(sessionId);
  }

  drop(sessionId: string): void {
    this.routing.delete(sessionId);
    this.owned.delete(sessionId);
  }

  clearAll(): void {
    this.routing.clear();
    this.owned.clear();
  }
}
