// While a queued prompt is on its way to its turn, no second one of the same session follows. The window closes with the
// session's next turn, or when the send ends that opened it.

const drainInFlight = new Map<string, symbol>();

export const isDraining = (sessionId: string): boolean => drainInFlight.has(sessionId);

export function openDrainWindow(sessionId: string): symbol {
  const token = Symbol(sessionId);
  drainInFlight.set(sessionId, token);
  return token;
}

/** Whether the window is still the one that the token opened. */
export const holdsDrainWindow = (sessionId: string, token: symbol): boolean => drainInFlight.get(sessionId) === token;

export function closeDrainWindow(sessionId: string): void {
  drainInFlight.delete(sessionId);
}
