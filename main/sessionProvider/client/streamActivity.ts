// Observes a stream without changing who receives it.
import type { StreamCallbacks } from '../types';

type CallbackName = keyof StreamCallbacks;

const REPORTS_WORK: Record<CallbackName, boolean> = {
  onUserToken: false,
  onToken: true,
  onThinkToken: true,
  onArtifact: true,
  onToolCall: true,
  onToolCallUpdate: true,
  onPlan: true,
  onDone: false,
  onError: false,
  onAuthRequired: false,
};
/** The callbacks that report the agent's work. */
const STREAMING_CALLBACK_KEYS = (Object.keys(REPORTS_WORK) as CallbackName[]).filter((name) => REPORTS_WORK[name]);

export const isStreaming = (callbacks: StreamCallbacks): boolean =>
  STREAMING_CALLBACK_KEYS.some((name) => callbacks[name]);

/** Returns the same callbacks, but calls `onActivity` before each one that reports the agent's work. */
export function withActivity(callbacks: StreamCallbacks, onActivity: () => void): StreamCallbacks {
  const active = STREAMING_CALLBACK_KEYS.map((name) => {
    const callback = callbacks[name] as ((...args: unknown[]) => void) | undefined;
    return [
      name,
      (...args: unknown[]) => {
        onActivity();
        callback?.(...args);
      },
    ];
  });
  return { ...callbacks, ...Object.fromEntries(active) };
}
