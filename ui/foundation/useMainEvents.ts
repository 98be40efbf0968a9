// Pushed events for components that need them directly, unbuffered and unmerged.
import { useEffect } from 'react';
import type { MainEvent } from '@/bridge/events';
import { ipc } from './ipc';

/**
 * Passes every pushed event to `handler` while the component is mounted. Keep the handler's identity stable: a new one
 * resubscribes.
 */
export function useMainEvents(handler: (event: MainEvent) => void): void {
  useEffect(() => ipc.onMessage(handler), [handler]);
}
