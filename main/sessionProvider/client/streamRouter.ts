// Which callbacks receive the stream of each session at this moment: those of the running prompt, or the session's
// own ones, which get what the agent does between prompts.
import type { StreamCallbacks } from '../types';

export class StreamCallbackRouter {
  private readonly routing = new Map<string, StreamCallbacks>();
  private readonly owned = new Map<string, StreamCallbacks>();
  private readonly diverted = new Map<string, StreamCallbacks>();

  /** Every session with callbacks, each once. */
  get sessionIds(): string[] {
    return [...new Set([...this.routing.keys(), ...this.owned.keys()])];
  }

  /** A prompt that already streams keeps its updates. */
  attachSessionOwned(sessionId: string, callbacks: StreamCallbacks): void {
    this.owned.set(sessionId, callbacks);
    if (!this.routing.has(sessionId)) this.routing.set(sessionId, callbacks);
  }

  promotePromptBag(sessionId: string, callbacks: StreamCallbacks): void {
    this.routing.set(sessionId, callbacks);
  }

  /**
   * At once for a turn that ended normally. What trickles in after a cancel, a refusal or an error still belongs to that
   * turn for a while.
   */
  completePromptBag(sessionId: string): void {
    const owned = this.owned.get(sessionId);
    if (owned) this.routing.set(sessionId, owned);
  }

  lookup(sessionId: string): StreamCallbacks | undefined {
    return this.diverted.get(sessionId) ?? this.routing.get(sessionId);
  }

  /** Until the operation has ended, only `callbacks` receive the session's stream. */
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
