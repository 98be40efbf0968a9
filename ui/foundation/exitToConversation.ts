// Closes a dialog and moves the focus to a conversation that opens behind it.
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { ipc } from './ipc';
import { focusConversation } from './kit/returnFocus';

const dialogs = new Set<() => void>();

/**
 * Closes every open dialog that uses `useExitToConversation`. Call this when the user has chosen a conversation in
 * something above the dialogs, such as the search.
 */
export const closeDialogs = (): void => dialogs.forEach((close) => close());

/**
 * For a list that disappears with its last row: if the focus was in the list, it moves to the list's heading or, if there
 * is none, to the conversation.
 */
export function useFocusAfterList(isShown: boolean, heading?: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    if (!isShown) return undefined;
    const next = heading?.current;
    return () => {
      if (document.activeElement === document.body) next?.focus();
      // There is no heading, or it has disappeared too.
      if (document.activeElement === document.body) focusConversation();
    };
  }, [isShown, heading]);
}

/**
 * For a dialog that ends in the conversation behind it. Pass `onCloseAutoFocus` to the dialog's content, so that the
 * conversation receives the focus after `goToConversation`.
 */
export function useGoToConversation(close: () => void) {
  const isExiting = useRef(false);
  return {
    goToConversation(): void {
      isExiting.current = true;
      close();
    },
    onCloseAutoFocus(event: Event): void {
      if (!isExiting.current) return;
      isExiting.current = false;
      event.preventDefault();
      focusConversation();
    },
  };
}

/**
 * For a dialog behind which a conversation can open. It also closes when the user clicks a notification, and when
 * something calls `closeDialogs`.
 */
export function useExitToConversation(open: boolean, close: () => void) {
  const exit = useGoToConversation(close);
  const onExit = useEffectEvent(() => {
    if (open) exit.goToConversation();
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
  return exit;
}
