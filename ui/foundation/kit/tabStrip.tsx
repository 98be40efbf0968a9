// The parts of a strip of closable tabs, used in the work panel and above a conversation.
import { X } from 'lucide-react';
import { useEffect, useLayoutEffect, type MouseEvent, type ReactNode, type RefObject } from 'react';
import { cn } from './cn';
import { oncePerGesture } from './oncePerGesture';
import { rowStopProps } from './useRowFocus';

interface TabChipProps {
  /** Identifies the tab for `useRowFocus`. */
  id: string;
  /** Referenced by the `aria-owns` of the tab list. */
  elementId: string;
  icon: ReactNode;
  label: string;
  /** Defaults to the label. */
  title?: string;
  /** The tab is only a preview, which the next preview replaces. */
  isPreview?: boolean;
  isActive: boolean;
  /** Whether the Tab key stops at this tab. */
  isStop: boolean;
  onActivate(): void;
  onPin?(): void;
  /** Omitted for a tab that can't be closed. */
  onClose?(): void;
}

export function TabChip(props: TabChipProps) {
  const { id, elementId, icon, label, title = label, isPreview, isActive, isStop, onActivate, onPin, onClose } = props;
  const onMouseDown = (event: MouseEvent) => {
    if (event.button !== 1 || !onClose) return;
    event.preventDefault();
    // On Linux, the browser would paste the text that was selected last into the field that has the focus.
    window.addEventListener('mouseup', (release) => release.preventDefault(), { capture: true, once: true });
    onClose();
  };
  return (
    <div
      data-row={id}
      data-active={isActive || undefined}
      onMouseDown={onMouseDown}
      className={cn(
        'group flex h-7 max-w-40 shrink-0 items-center rounded-md pr-0.5 transition-colors',
        isActive ? 'bg-selected text-foreground' : 'text-muted-foreground hover:bg-hover hover:text-foreground',
      )}
    >
      <button
        type="button"
        role="tab"
        id={elementId}
        aria-selected={isActive}
        title={title}
        {...rowStopProps(isStop)}
        onClick={onActivate}
        onDoubleClick={onPin}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pr-0.5 pl-2 -outline-offset-2"
      >
        {icon}
        <span className={cn('truncate', isPreview && 'pr-0.5 italic')}>{label}</span>
      </button>
      {onClose && (
        <button
          type="button"
          aria-label={`Close ${label}`}
          tabIndex={isStop ? 0 : -1}
          {...oncePerGesture(onClose)}
          className={cn(
            'grid size-6 shrink-0 place-items-center rounded-sm text-muted-foreground transition-colors',
            'hover:bg-selected hover:text-foreground [&_.lucide]:size-3.5',
          )}
        >
          <X />
        </button>
      )}
    </div>
  );
}

/** The strip fades out over this many pixels at an edge beyond which there are more tabs. */
const FADED_WIDTH = 16;

/** `ref` is the element that scrolls. Its last child contains the tabs. */
export function useTabStrip(ref: RefObject<HTMLElement | null>, activeTabId: string): void {
  useLayoutEffect(() => {
    // The element that opened the tab is in the one that is now hidden.
    if (!document.activeElement?.closest('[inert]')) return;
    ref.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus({ preventScroll: true });
  }, [ref, activeTabId]);

  useEffect(() => {
    const strip = ref.current!;

    // The vertical wheel scrolls the strip sideways too.
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      strip.scrollBy({ left: event.deltaX + event.deltaY, behavior: 'instant' });
    };

    const fadeEdges = () => {
      const { scrollLeft, clientWidth, scrollWidth } = strip;
      strip.dataset.scrollLeft = String(scrollLeft > 1);
      strip.dataset.scrollRight = String(scrollLeft + clientWidth < scrollWidth - 1);
    };

    // Keeps the active tab in view when the strip gets narrower.
    const showActive = () => {
      const tab = strip.querySelector('[data-active]')?.getBoundingClientRect();
      const { left, right } = strip.getBoundingClientRect();
      if (!tab) return;
      strip.scrollLeft += Math.min(0, tab.left - left - FADED_WIDTH) + Math.max(0, tab.right - right + FADED_WIDTH);
    };

    // React's own wheel listener couldn't prevent the browser from scrolling too.
    strip.addEventListener('wheel', onWheel, { passive: false });
    strip.addEventListener('scroll', fadeEdges, { passive: true });
    const stripResizes = new ResizeObserver(showActive);
    stripResizes.observe(strip);
    const resizes = new ResizeObserver(fadeEdges);
    resizes.observe(strip);
    resizes.observe(strip.lastElementChild!);
    return () => {
      strip.removeEventListener('wheel', onWheel);
      strip.removeEventListener('scroll', fadeEdges);
      stripResizes.disconnect();
      resizes.disconnect();
    };
  }, [ref]);
}
