// Pushed events for the components that need them themselves, at once and unmerged.
import { useEffect, useEffectEvent } from 'react';
import type { MainEvent } from '@/bridge/events';
import { ipc } from './ipc';

/** Hands every pushed event to a component while it is mounted. The handler keeps its identity, or it subscribes anew. */
export function useMainEvents(handler: (event: MainEvent) => void): void {
  useEffect(() => ipc.onMessage(handler), [handler]);
}

/** For a dialog: a notification was clicked, and the conversation that it leads to opens behind the dialog. */
export function useCalledAway(leave: () => void): void {
  const onEvent = useEffectEvent((event: MainEvent) => {
    if (event.type === 'navigateToSession') leave();
  });
  useEffect(() => ipc.onMessage((event) => onEvent(event)), []);
}
