// Splits a long list into pages. The browser neither lays out nor paints a page that is out of view. When the list
// first appears, only its end is rendered in full. The pages above it receive their plain text right after that first
// frame, and keep it until they come near the view or are copied. So every item is in the document, but a long list
// opens as fast as a short one.
import { useCallback, useDeferredValue, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { CHAT_SCROLLER_ATTR } from '@/shared/constants/app';
import { cn } from '@/ui/foundation/kit/cn';

/** The pages that still show plain text, each with the function that renders it in full. */
const plainPages = new Map<Element, () => void>();
/**
 * One observer for each conversation's scroller. If it observed the whole window, the scroller would clip its margin.
 */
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

function renderWhenNear(page: Element, render: () => void): () => void {
  const observer = observerFor(page.closest(`[${CHAT_SCROLLER_ATTR}]`) ?? document.documentElement);
  const forget = () => {
    plainPages.delete(page);
    observer.unobserve(page);
  };
  plainPages.set(page, () => {
    forget();
    render();
  });
  observer.observe(page);
  return forget;
}

function renderPages(isMeant: (page: Element) => boolean): void {
  const findPlain = () => [...plainPages].filter(([page]) => isMeant(page));
  // A page may contain other pages.
  for (let pages = findPlain(); pages.length > 0; pages = findPlain()) {
    flushSync(() => pages.forEach(([, render]) => render()));
  }
}

/**
 * Renders everything that is selected. Otherwise a copy would contain the Markdown source of messages that were never
 * in view.
 */
export function renderSelectedPages(): void {
  const selection = getSelection();
  if (!selection?.rangeCount || selection.isCollapsed) return;
  const range = selection.getRangeAt(0);
  renderPages((page) => range.intersectsNode(page));
}

/**
 * Renders the pages around an element before it receives the focus, which it would lose when the plain text is
 * replaced.
 */
export const renderPagesAround = (element: Element): void => renderPages((page) => page.contains(element));

interface PagesProps<T> {
  items: readonly T[];
  /** The number of items in a page. */
  size: number;
  keyOf: (item: T) => string;
  /** An estimate, used until the item has been in view. */
  heightOf: (item: T) => number;
  render: (item: T, isPlain: boolean) => ReactNode;
  /** The class name that sets the gap between items. */
  gap: string;
}

/**
 * In each frame, the browser checks which pages are near the view. It ignores those inside a group that is far away, so
 * a long conversation doesn't slow down typing.
 */
const PAGES_IN_GROUP = 16;

/** The clip margin keeps the outline of a focused element at the edge visible. */
const SKIPPED_PAGE = '[content-visibility:auto] [overflow-clip-margin:24px]';
/**
 * The clip margin makes the browser lay out a group long before its pages come near the view. Otherwise, the browser
 * would notice the pages too late, and the text in view would jump.
 */
const SKIPPED_GROUP = '[content-visibility:auto] [overflow-clip-margin:2400px]';

export function Pages<T>({ items, size, keyOf, heightOf, render, gap }: PagesProps<T>): ReactNode {
  const [atOnce] = useState(() => window.innerHeight);
  const [known] = useState(() => ({ key: items.length > 0 && keyOf(items.at(-1)!), index: items.length - 1 }));
  const knownAt = items.findLastIndex((item) => keyOf(item) === known.key);
  /** Page 0 begins here. Pages above it were added later and have negative numbers. */
  const origin = knownAt < 0 ? 0 : knownAt - known.index;
  const first = Math.floor(-origin / size);
  const groups: { number: number; height: number; pages: ReactNode[] }[] = [];
  let below = 0;
  // An item never moves to another page, so nothing is rebuilt when the list grows. Otherwise the browser could not
  // keep the user's scroll position.
  for (let number = Math.floor((items.length - 1 - origin) / size); number >= first; number--) {
    const start = origin + number * size;
    const page = items.slice(Math.max(0, start), start + size);
    const height = page.reduce((sum, item) => sum + heightOf(item), 0);
    const groupNumber = Math.floor(number / PAGES_IN_GROUP);
    if (groups[0]?.number !== groupNumber) groups.unshift({ number: groupNumber, height: 0, pages: [] });
    groups[0]!.height += height;
    groups[0]!.pages.unshift(
      <Page key={number} isNear={below < atOnce} isOnly={items.length <= size} height={height} gap={gap}>
        {(isPlain) => page.map((item) => render(item, isPlain))}
      </Page>,
    );
    below += height;
  }
  return groups.map(({ number, height, pages }, index) => (
    <div
      key={number}
      // The last group can still grow, which the browser wouldn't notice if it skipped the group.
      className={cn(gap, index < groups.length - 1 && SKIPPED_GROUP)}
      style={{ containIntrinsicHeight: `auto ${height}px` }}
    >
      {pages}
    </div>
  ));
}

interface PageProps {
  /** Renders the page in full immediately. Only the first value counts. */
  isNear: boolean;
  /** The only page of a list is always laid out. */
  isOnly: boolean;
  /** An estimate, used until the browser has laid out the page. */
  height: number;
  gap: string;
  children: (isPlain: boolean) => ReactNode;
}

export function Page({ isNear, isOnly, height, gap, children }: PageProps) {
  const [isRendered, setRendered] = useState(isNear);
  const isFilled = useDeferredValue(true, isNear);

  const ref = useCallback(
    (element: HTMLElement | null) =>
      isRendered || !element ? undefined : renderWhenNear(element, () => setRendered(true)),
    [isRendered],
  );

  return (
    <div
      ref={ref}
      // Otherwise, users who jump to the page would see its Markdown source until it is rendered.
      className={cn(gap, !isOnly && SKIPPED_PAGE, !isRendered && 'opacity-0')}
      style={{ containIntrinsicHeight: `auto ${height}px` }}
    >
      {(isRendered || isFilled) && children(!isRendered)}
    </div>
  );
}
