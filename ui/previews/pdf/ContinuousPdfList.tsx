// All pages of a PDF file in one column.
import { memo, type RefObject } from 'react';
import { LazyPdfPage } from './LazyPdfPage';
import { type PdfDocument, scaled, type Size } from './pdfRenderer';

interface ContinuousPdfListProps {
  doc: PdfDocument;
  pageCount: number;
  scale: number;
  scrollRoot: HTMLElement | null;
  /**
   * The size of the first page at scale 1. The other pages are assumed to have the same size until they have been
   * painted.
   */
  pageOneSize: Size;
  /** Receives the row of each page. */
  pageElsRef: RefObject<Map<number, HTMLElement>>;
  onVisibleChange: (pageNumber: number, ratio: number) => void;
}

/** Memoised, so that scrolling from page to page doesn't render it again. */
export const ContinuousPdfList = memo(function ContinuousPdfList(props: ContinuousPdfListProps) {
  const { pageCount, pageOneSize, pageElsRef, ...page } = props;
  const estimateSize = scaled(pageOneSize, page.scale);
  return (
    <div className="flow-root">
      {Array.from({ length: pageCount }, (_, index) => index + 1).map((pageNumber) => (
        <div
          key={pageNumber}
          ref={(row) => {
            pageElsRef.current.set(pageNumber, row!);
            return () => void pageElsRef.current.delete(pageNumber);
          }}
          // A margin instead of padding, so that the previous page no longer touches the viewport after a jump to a
          // page.
          className="mx-auto w-fit not-first:mt-3"
        >
          <LazyPdfPage {...page} pageNumber={pageNumber} estimateSize={estimateSize} />
        </div>
      ))}
    </div>
  );
});
