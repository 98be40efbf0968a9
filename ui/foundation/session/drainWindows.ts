// Ensures that a session sends only one queued prompt at a time. While its "drain window" is open, no other prompt is
// sent. The window opens when a prompt is sent, and closes when the session's next turn starts or the send ends. By
// then the prompt is either on disk or back on screen.
import { keepSubmitted, type SubmittedPrompt } from './drafts';

const drainInFlight = new Map<string, symbol>();

export const isDraining = (sessionId: string): boolean => drainInFlight.has(sessionId);

export function openDrainWindow(sessionId: string, prompt: SubmittedPrompt): symbol {
  keepSubmitted(sessionId, prompt);
  const token = Symbol(sessionId);
  drainInFlight.set(sessionId, token);
  return token;
}

/** Whether the session's drain window is still the one that returned this token. */
export const holdsDrainWindow = (sessionId: string, token: symbol): boolean => drainInFlight.get(sessionId) === token;

export const closeDrainWindow = (sessionId: string): void => void drainInFlight.delete(sessionId);
