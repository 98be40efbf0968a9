// Closes a dialog and moves the focus to a conversation that opens behind it.
import { useEffect, useEffectEvent, useRef } from 'react';
import { ipc } from './ipc';

const dialogs = new Set<() => void>();

/**
 * Closes every open dialog that uses `useExitToConversation`. Call this when the user has chosen a conversation in
 * something above the dialogs, such as the search.
 */
export const closeDialogs = (): void => dialogs.forEach((close) => close());

/** Focuses the composer or terminal of the conversation on screen. */
export const focusConversation = (): void =>
  document.querySelector<HTMLElement>('main :is([contenteditable="true"], .xterm-helper-textarea)')?.focus();

/** For a list that disappears with its last row: if the focus was in the list, it moves to the conversation. */
export function useFocusAfterList(isShown: boolean): void {
  useEffect(() => {
    if (!isShown) return undefined;
    return () => {
      if (document.activeElement === document.body) focusConversation();
    };
  }, [isShown]);
}

/**
 * For a dialog behind which a conversation can open. `close` is called when the user clicks a notification,
 * when something calls `closeDialogs`, or when the dialog itself calls `goToConversation`. Pass `onCloseAutoFocus` to
 * the dialog's content, so that the conversation receives the focus.
 */
export function useExitToConversation(open: boolean, close: () => void) {
  const isExiting = useRef(false);
  function goToConversation(): void {
    isExiting.current = true;
    close();
  }
  const onExit = useEffectEvent(() => {
    if (open) goToConversation();
  });
  useEffect(() => {
    const exitDialog = () => onExit();
    const unsubscribe = ipc.onMessage(({ type }) => type === 'navigateToSession' && exitDialog());
    dialogs.add(exitDialog);
    return () => {
      unsubscribe();
      dialogs.delete(exitDialog);
    };
  }, []);
  function onCloseAutoFocus(event: Event): void {
    if (!isExiting.current) return;
    isExiting.current = false;
    event.preventDefault();
    focusConversation();
  }
  return { goToConversation, onCloseAutoFocus };
}
