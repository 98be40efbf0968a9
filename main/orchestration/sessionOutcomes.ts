// Delays the outcome of a turn until no more work is going on in its session.

export type TurnOutcome = 'completed' | 'aborted' | 'errored';

export interface SessionOutcomeDeps {
  isStreaming(sessionId: string): boolean;
  /** Called without an outcome if the work that ended didn't belong to a turn. */
  applyOutcome(sessionId: string, outcome?: TurnOutcome): Promise<void>;
}

export function createSessionOutcomeScheduler({ isStreaming, applyOutcome }: SessionOutcomeDeps) {
  const deferred = new Map<string, TurnOutcome>();

  const applyDeferred = async (sessionId: string) => {
    const outcome = deferred.get(sessionId);
    deferred.delete(sessionId);
    await applyOutcome(sessionId, outcome);
  };

  return {
    async turnEnded(sessionId: string, outcome: TurnOutcome, backgroundActive: boolean): Promise<void> {
      deferred.set(sessionId, outcome);
      if (!backgroundActive && !isStreaming(sessionId)) await applyDeferred(sessionId);
    },
    async backgroundWorkEnded(sessionId: string, backgroundActive: boolean, promptWaiting: boolean): Promise<void> {
      if (!backgroundActive && !promptWaiting && !isStreaming(sessionId)) await applyDeferred(sessionId);
    },
    hasDeferredOutcome: (sessionId: string): boolean => deferred.has(sessionId),
    clear: (sessionId: string): void => void deferred.delete(sessionId),
  };
}
