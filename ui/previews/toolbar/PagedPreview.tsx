// What a paged preview stands in. Wherever in it the focus is, the keys turn the pages.
import { useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { ARROW_KEY_DELTAS, isEditableTarget } from './pageKeys';

/** Around what scrolls. Its ring for the focus is drawn over the pages, which would hide one of their own. */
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
  /** By so many pages, backwards if it is less than 0. */
  onTurn: (pages: number) => void;
  children: ReactNode;
}

export function PagedPreview({ onTurn, children }: PagedPreviewProps) {
  const preview = useRef<HTMLDivElement>(null);
  const hasFocus = useRef(false);

  /** The pages get the focus when what had it is disabled, gone or done with. */
  const keepFocus = () => {
    const focused = document.activeElement;
    if (focused !== document.body && focused !== preview.current && !focused?.matches(':disabled')) return;
    const pages = preview.current!.querySelector<HTMLElement>('[tabindex="0"]');
    (pages ?? preview.current!).focus({ preventScroll: true });
  };
  // An element that is disabled or taken away while it has the focus tells nobody.
  useLayoutEffect(() => {
    if (hasFocus.current) keepFocus();
  });

  const onKeyDown = (event: KeyboardEvent) => {
    // A number was typed, and its field left.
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
