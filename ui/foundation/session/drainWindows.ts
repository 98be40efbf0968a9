// While a queued prompt is on its way to its turn, no second one of the same session follows. The window closes with the
// session's next turn, or when the send ends that opened it. By then the prompt is on the disk, or back on the screen.
import { keepUnwritten, type UnwrittenPrompt } from './unwritten';

const drainInFlight = new Map<string, symbol>();

export const isDraining = (sessionId: string): boolean => drainInFlight.has(sessionId);

export function openDrainWindow(sessionId: string, { id, prompt, attachments, queuedAt }: UnwrittenPrompt): symbol {
  keepUnwritten('sent', sessionId, [{ id, prompt, attachments, queuedAt }]);
  const token = Symbol(sessionId);
  drainInFlight.set(sessionId, token);
  return token;
}

/** Whether the window is still the one that the token opened. */
export const holdsDrainWindow = (sessionId: string, token: symbol): boolean => drainInFlight.get(sessionId) === token;

export function closeDrainWindow(sessionId: string): void {
  if (drainInFlight.delete(sessionId)) keepUnwritten('sent', sessionId, []);
}
