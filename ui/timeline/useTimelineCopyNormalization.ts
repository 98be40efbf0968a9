// Text copied from a conversation keeps its structure but not the application's styles. Ctrl+A selects the whole
// conversation. While the user selects text with the mouse, the scroller has the attribute `data-selecting`.
import { useEffect, type RefObject } from 'react';
import { CHAT_SCROLLER_ATTR } from '@/shared/constants/app';
import { copySelection } from '@/ui/foundation/copySelection';
import { selectAllOnKey } from '@/ui/foundation/selectAll';
import { renderSelectedPages } from './layout/Pages';

export function useTimelineCopyNormalization(root: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const onCopy = (event: ClipboardEvent) => {
      renderSelectedPages();
      const { anchorNode, focusNode } = document.getSelection()!;
      if (root.current?.contains(anchorNode) || root.current?.contains(focusNode)) copySelection(event);
    };
    const onKeyDown = (event: KeyboardEvent) => root.current && selectAllOnKey(event, root.current);
    const scroller = root.current?.closest<HTMLElement>(`[${CHAT_SCROLLER_ATTR}]`);
    const onSelectionChange = () => {
      if (scroller?.matches(':active') && !getSelection()?.isCollapsed) scroller.dataset.selecting ??= 'drag';
    };
    // Shift+click extends the selection right after this event. Later changes of the page would have no effect on it.
    const onPress = ({ shiftKey, target }: PointerEvent) => {
      const isOnButton = target instanceof Element && target.closest('button');
      if (scroller && shiftKey && !isOnButton) scroller.dataset.selecting = 'click';
    };
    const onRelease = () => delete scroller?.dataset.selecting;
    const listening = new AbortController();
    const { signal } = listening;
    document.addEventListener('selectionchange', onSelectionChange, { signal });
    for (const type of ['pointerup', 'pointercancel']) document.addEventListener(type, onRelease, { signal });
    document.addEventListener('copy', onCopy, { signal });
    scroller?.addEventListener('keydown', onKeyDown, { signal });
    scroller?.addEventListener('pointerdown', onPress, { signal });
    return () => listening.abort();
  }, [root]);
}
