// Pushed events for the components that need them themselves, at once and unmerged.
import { useEffect, useEffectEvent, useRef } from 'react';
import type { MainEvent } from '@/bridge/events';
import { ipc } from './ipc';

/** Hands every pushed event to a component while it is mounted. The handler keeps its identity, or it subscribes anew. */
export function useMainEvents(handler: (event: MainEvent) => void): void {
  useEffect(() => ipc.onMessage(handler), [handler]);
}

/**
 * For a dialog behind which a conversation can open: when a notification is clicked, which calls `leave`, or through
 * `goToConversation`. The user goes on there, so `onCloseAutoFocus` belongs on the dialog's content.
 */
export function useWayToConversation(open: boolean, leave: () => void) {
  const isOnWay = useRef(false);
  function goToConversation(): void {
    isOnWay.current = true;
    leave();
  }
  const onEvent = useEffectEvent((event: MainEvent) => {
    if (open && event.type === 'navigateToSession') goToConversation();
  });
  useEffect(() => ipc.onMessage((event) => onEvent(event)), []);
  function onCloseAutoFocus(event: Event): void {
    if (!isOnWay.current) return;
    isOnWay.current = false;
    event.preventDefault();
    document.querySelector<HTMLElement>('main :is([contenteditable="true"], .xterm-helper-textarea)')?.focus();
  }
  return { goToConversation, onCloseAutoFocus };
}
