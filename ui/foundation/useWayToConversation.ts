// The way from a dialog to a conversation that opens behind it.
import { useEffect, useEffectEvent, useRef } from 'react';
import type { MainEvent } from '@/bridge/events';
import { ipc } from './ipc';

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
