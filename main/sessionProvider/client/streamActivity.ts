// Observes a stream without changing who receives it.
import type { StreamCallbacks } from '../types';

/** The callbacks that report the agent's work. */
const STREAMING_CALLBACK_KEYS = [
  'onToken',
  'onThinkToken',
  'onArtifact',
  'onToolCall',
  'onToolCallUpdate',
  'onPlan',
] as const;

export const isStreaming = (callbacks: StreamCallbacks): boolean =>
  STREAMING_CALLBACK_KEYS.some((key) => callbacks[key]);

/** Returns the same callbacks, but calls `onActivity` before each one that reports the agent's work. */
export function withActivity(callbacks: StreamCallbacks, onActivity: () => void): StreamCallbacks {
  const active = STREAMING_CALLBACK_KEYS.map((key) => {
    const callback = callbacks[key] as ((...args: unknown[]) => void) | undefined;
    return [
      key,
      (...args: unknown[]) => {
        onActivity();
        callback?.(...args);
      },
    ];
  });
  return { ...callbacks, ...Object.fromEntries(active) };
}
