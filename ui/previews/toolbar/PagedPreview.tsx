// The container of a paged preview. It handles the keys that turn the pages, whichever element inside has the focus.
import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { ARROW_KEY_DELTAS, isEditableTarget } from './pageKeys';

/** Surrounds the scroller. The focus ring is drawn above the pages, because they would cover a ring of the scroller. */
export const PagesFrame = ({ children }: { children: ReactNode }) => (
  <div
    className={cn(
      'relative min-h-0 flex-1 after:pointer-events-none after:absolute after:inset-0 after:-outline-offset-2',
      'has-focus-visible:after:outline-2 has-focus-visible:after:outline-accent',
    )}
  >
    {children}
  </div>
);

interface PagedPreviewProps {
  /** Receives the number of pages to turn, which is negative for backwards. */
  onTurn: (pages: number) => void;
  children: ReactNode;
}

export function PagedPreview({ onTurn, children }: PagedPreviewProps) {
  const preview = useRef<HTMLDivElement>(null);
  const hasFocus = useRef(false);

  /** Moves the focus to the pages if the focused element is disabled or gone, or if the user has finished with it. */
  const keepFocus = () => {
    const focused = document.activeElement;
    if (focused !== document.body && focused !== preview.current && !focused?.matches(':disabled')) return;
    const pages = preview.current!.querySelector<HTMLElement>('[tabindex="0"]');
    (pages ?? preview.current!).focus({ preventScroll: true });
  };
  // There is no event when the focused element is disabled or removed, so check this after each render.
  useLayoutEffect(() => {
    if (hasFocus.current) keepFocus();
  });

  const onKeyDown = (event: KeyboardEvent) => {
    // The user has typed a number, and its field has lost the focus.
    if (event.key === 'Enter') keepFocus();
    const step = ARROW_KEY_DELTAS[event.key];
    const isShortcut = event.ctrlKey || event.metaKey || event.altKey || event.shiftKey;
    if (!step || isShortcut || isEditableTarget(event.target)) return;
    event.preventDefault();
    onTurn(step);
  };

  return (
    <div
      ref={preview}
      tabIndex={-1}
      className="flex h-full flex-col outline-none"
      onKeyDown={onKeyDown}
      onFocus={() => (hasFocus.current = true)}
      onBlur={() => (hasFocus.current = false)}
    >
      {children}
    </div>
  );
}
