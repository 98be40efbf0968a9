// Closes a dialog and moves the focus to a conversation that opens behind it.
import { useEffect, useEffectEvent, useRef } from 'react';
import { ipc } from './ipc';

const dialogs = new Set<() => void>();

/**
 * Closes all of these dialogs. Call this when the user has chosen a conversation somewhere above them, such as in the
 * search.
 */
export const leaveDialogs = (): void => dialogs.forEach((leave) => leave());

/** Focuses the composer or terminal of the conversation on screen. */
export const focusConversation = (): void =>
  document.querySelector<HTMLElement>('main :is([contenteditable="true"], .xterm-helper-textarea)')?.focus();

/** For a list that disappears with its last row: if the focus was in the list, it moves to the conversation. */
export function useFocusAfterList(isThere: boolean): void {
  useEffect(() => {
    if (!isThere) return undefined;
    return () => {
      if (document.activeElement === document.body) focusConversation();
    };
  }, [isThere]);
}

/**
 * For a dialog behind which a conversation can open. The dialog closes through `leave` when the user clicks a
 * notification, when something calls `leaveDialogs`, or when the dialog itself calls `goToConversation`. Pass
 * `onCloseAutoFocus` to the dialog's content, so that the conversation receives the focus.
 */
export function useWayToConversation(open: boolean, leave: () => void) {
  const isLeaving = useRef(false);
  function goToConversation(): void {
    isLeaving.current = true;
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
    if (!isLeaving.current) return;
    isLeaving.current = false;
    event.preventDefault();
    focusConversation();
  }
  return { goToConversation, onCloseAutoFocus };
}
