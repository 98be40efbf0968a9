// A long list in pages. The browser leaves a page that is out of sight alone: it costs no layout and no paint. When the
// list first shows, only its end is drawn in full; a page further up gets its plain text right after that first frame, and
// keeps it until it comes near the view or is copied. So every item is in the document, and a long list opens as fast as
// a short one.
import { useCallback, useDeferredValue, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { CHAT_SCROLLER_ATTR } from '@/shared/constants/app';
import { cn } from '@/ui/foundation/kit/cn';

/** The pages that still show plain text, each with the function that draws it. */
const plainPages = new Map<Element, () => void>();
/** By the scroller of their conversation: what clips it would clip the margin of an observer of the whole window. */
const observers = new WeakMap<Element, IntersectionObserver>();
const MARGIN = '1200px 0px';

function observerFor(scroller: Element): IntersectionObserver {
  const known = observers.get(scroller);
  if (known) return known;
  const observer = new IntersectionObserver(
    (entries) => entries.filter((entry) => entry.isIntersecting).forEach(({ target }) => plainPages.get(target)?.()),
    { root: scroller, rootMargin: MARGIN, scrollMargin: MARGIN } as IntersectionObserverInit,
  );
  observers.set(scroller, observer);
  return observer;
}

function drawWhenNear(page: Element, draw: () => void): () => void {
  const observer = observerFor(page.closest(`[${CHAT_SCROLLER_ATTR}]`) ?? document.documentElement);
  const forget = () => {
    plainPages.delete(page);
    observer.unobserve(page);
  };
  plainPages.set(page, () => {
    forget();
    draw();
  });
  observer.observe(page);
  return forget;
}

function drawPages(isMeant: (page: Element) => boolean): void {
  const findPlain = () => [...plainPages].filter(([page]) => isMeant(page));
  // A page may contain others.
  for (let pages = findPlain(); pages.length > 0; pages = findPlain()) {
    flushSync(() => pages.forEach(([, draw]) => draw()));
  }
}

/** Draws whatever is selected. Otherwise a copy would hold the source of the messages that nobody has scrolled to. */
export function drawSelectedPages(): void {
  const selection = getSelection();
  if (!selection?.rangeCount || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  drawPages((page) => range.intersectsNode(page));
}

/** Draws what the element is in, before it gets the focus: what replaces the plain text later would lose it. */
export const drawPagesAround = (element: Element): void => drawPages((page) => page.contains(element));

interface PagesProps<T> {
  items: readonly T[];
  /** Items in a page. */
  size: number;
  keyOf: (item: T) => string;
  /** A guess, for as long as the item was never in sight. */
  heightOf: (item: T) => number;
  draw: (item: T, isPlain: boolean) => ReactNode;
  /** The class name that sets the items apart. */
  gap: string;
}

export function Pages<T>({ items, size, keyOf, heightOf, draw, gap }: PagesProps<T>): ReactNode {
  const [atOnce] = useState(() => window.innerHeight);
  const [known] = useState(() => ({ key: items.length > 0 && keyOf(items.at(-1)!), index: items.length - 1 }));
  const knownAt = items.findLastIndex((item) => keyOf(item) === known.key);
  /** Items may also come above the others. */
  const shift = knownAt < 0 ? 0 : (knownAt - known.index) % size;
  const pages: ReactNode[] = [];
  let below = 0;
  // A page never gives an item to another one, so that nothing is built anew when the list grows. If it were, the browser
  // could not hold the place that the user reads.
  for (let start = shift + Math.floor((items.length - 1 - shift) / size) * size; start > -size; start -= size) {
    const page = items.slice(Math.max(0, start), start + size);
    const height = page.reduce((sum, item) => sum + heightOf(item), 0);
    pages.unshift(
      <Page key={keyOf(page[0]!)} isNear={below < atOnce} isOnly={items.length <= size} height={height} gap={gap}>
        {(isPlain) => page.map((item) => draw(item, isPlain))}
      </Page>,
    );
    below += height;
  }
  return pages;
}

interface PageProps {
  /** Counts at the first render. */
  isNear: boolean;
  /** It is always laid out then. */
  isOnly: boolean;
  /** Counts until the browser has seen the page's own. */
  height: number;
  gap: string;
  children: (isPlain: boolean) => ReactNode;
}

export function Page({ isNear, isOnly, height, gap, children }: PageProps) {
  const [isDrawn, setDrawn] = useState(isNear);
  const isFilled = useDeferredValue(true, isNear);

  const ref = useCallback(
    (element: HTMLElement | null) => (isDrawn || !element ? undefined : drawWhenNear(element, () => setDrawn(true))),
    [isDrawn],
  );

  return (
    <div
      ref={ref}
      // What has the focus at the page's edge keeps its outline.
      className={cn(gap, !isOnly && '[content-visibility:auto] [overflow-clip-margin:24px]')}
      style={{ containIntrinsicHeight: `auto ${height}px` }}
    >
      {(isDrawn || isFilled) && children(!isDrawn)}
    </div>
  );
}
