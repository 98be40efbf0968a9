// All pages of a PDF file in one column.
import { memo, type RefObject } from 'react';
import { LazyPdfPage } from './LazyPdfPage';
import { type PdfDocument, scaled, type Size } from './pdfRenderer';

interface ContinuousPdfListProps {
  doc: PdfDocument;
  pageCount: number;
  scale: number;
  scrollRoot: HTMLElement | null;
  /** At scale 1. The other pages are taken to be as large until they are painted. */
  pageOneSize: Size;
  /** Gets the row of each page. */
  pageElsRef: RefObject<Map<number, HTMLElement>>;
  onVisibleChange: (pageNumber: number, ratio: number) => void;
}

/** Not drawn again while one scrolls from page to page. */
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
          // A margin, not padding: after a jump to a page, the one before no longer touches the viewport.
          className="mx-auto w-fit not-first:mt-3"
        >
          <LazyPdfPage {...page} pageNumber={pageNumber} estimateSize={estimateSize} />
        </div>
      ))}
    </div>
  );
});
