// The way from a dialog to a conversation that opens behind it.
import { useEffect, useEffectEvent, useRef } from 'react';
import { ipc } from './ipc';

const dialogs = new Set<() => void>();

/** Clears the way for a conversation that was chosen in whatever lies above these dialogs. */
export const leaveDialogs = (): void => dialogs.forEach((leave) => leave());

/** The user goes on in the conversation on screen, or begins one there. */
export const focusConversation = (): void =>
  document.querySelector<HTMLElement>('main :is([contenteditable="true"], .xterm-helper-textarea)')?.focus();

/** For a list that disappears with its last row. If the focus was in it, the user goes on in the conversation. */
export function useFocusAfterList(isThere: boolean): void {
  useEffect(() => {
    if (!isThere) return undefined;
    return () => {
      if (document.activeElement === document.body) focusConversation();
    };
  }, [isThere]);
}

/**
 * For a dialog behind which a conversation can open: when a notification is clicked or `leaveDialogs` is called, which
 * call `leave`, or through `goToConversation`. The user goes on there, so `onCloseAutoFocus` belongs on the dialog's content.
 */
export function useWayToConversation(open: boolean, leave: () => void) {
  const isOnWay = useRef(false);
  function goToConversation(): void {
    isOnWay.current = true;
    leave();
  }
  const onLeave = useEffectEvent(() => {
    if (open) goToConversation();
  });
  useEffect(() => {
    const leaveDialog = () => onLeave();
    const unsubscribe = ipc.onMessage(({ type }) => type === 'navigateToSession' && leaveDialog());
    dialogs.add(leaveDialog);
    return () => {
      unsubscribe();
      dialogs.delete(leaveDialog);
    };
  }, []);
  function onCloseAutoFocus(event: Event): void {
    if (!isOnWay.current) return;
    isOnWay.current = false;
    event.preventDefault();
    focusConversation();
  }
  return { goToConversation, onCloseAutoFocus };
}
