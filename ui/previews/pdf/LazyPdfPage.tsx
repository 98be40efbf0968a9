// Reserves the space of one page in the scrolling column. The page itself is only rendered near the visible part.
import { useCallback, useEffect, useRef, useState } from 'react';
import { PdfPageCanvas } from './PdfPageCanvas';
import { type PdfDocument, scaled, type Size } from './pdfRenderer';

/** Pages are rendered up to one viewport above and below the visible part. */
const LAZY_ROOT_MARGIN = '100% 0px';

/**
 * Practically zero. With 0, a page that first only touches the viewport's edge would not be reported when it scrolls
 * into view.
 */
const ANY_PART = 1e-6;

interface LazyPdfPageProps {
  doc: PdfDocument;
  pageNumber: number;
  scale: number;
  scrollRoot: HTMLElement | null;
  /** Used until the page has been painted. */
  estimateSize: Size;
  /** Called with the visible fraction of the page, from 0 to 1. */
  onVisibleChange?: (pageNumber: number, ratio: number) => void;
}

/** Calls back whenever the box enters or leaves the area in `options`. Ignores changes while the panel is hidden. */
function observe(
  box: HTMLElement,
  options: IntersectionObserverInit,
  onChange: (entry: IntersectionObserverEntry) => void,
) {
  const observer = new IntersectionObserver((entries) => {
    if (box.checkVisibility({ visibilityProperty: true })) onChange(entries.at(-1)!);
  }, options);
  observer.observe(box);
  return () => observer.disconnect();
}

export function LazyPdfPage(props: LazyPdfPageProps) {
  const { doc, pageNumber, scale, scrollRoot, estimateSize, onVisibleChange } = props;
  const box = useRef<HTMLDivElement>(null);
  const [isNear, setIsNear] = useState(false);
  const [baseSize, setBaseSize] = useState<Size>();

  useEffect(
    () =>
      observe(box.current!, { root: scrollRoot, rootMargin: LAZY_ROOT_MARGIN }, ({ isIntersecting }) =>
        setIsNear(isIntersecting),
      ),
    [scrollRoot],
  );
  useEffect(
    () =>
      observe(box.current!, { root: scrollRoot, threshold: ANY_PART }, ({ intersectionRatio }) =>
        onVisibleChange?.(pageNumber, intersectionRatio),
      ),
    [scrollRoot, pageNumber, onVisibleChange],
  );
  const rememberSize = useCallback((_: number, size: Size) => setBaseSize(size), []);

  return (
    <div ref={box} className="light bg-surface" style={baseSize ? scaled(baseSize, scale) : estimateSize}>
      {isNear && <PdfPageCanvas {...{ doc, pageNumber, scale }} onRendered={rememberSize} />}
    </div>
  );
}
