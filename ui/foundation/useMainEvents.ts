// Pushed events for the components that need them themselves, at once and unmerged.
import { useEffect } from 'react';
import type { MainEvent } from '@/bridge/events';
import { ipc } from './ipc';

/** Hands every pushed event to a component while it is mounted. The handler keeps its identity, or it subscribes anew. */
export function useMainEvents(handler: (event: MainEvent) => void): void {
  useEffect(() => ipc.onMessage(handler), [handler]);
}
