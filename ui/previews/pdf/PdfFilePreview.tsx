// Shows a PDF file, with all pages in one column or one at a time.
import { FileText } from 'lucide-react';
import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useReadBytes } from '@/ui/components/workspace/fileQueries';
import { copyAsPlainText } from '@/ui/foundation/copySelection';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { PreviewUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';
import { PagedPreview, PagesFrame } from '../toolbar/PagedPreview';
import { PreviewToolbar } from '../toolbar/PreviewToolbar';
import { steadySelection } from '../toolbar/steadySelection';
import { usePinchZoom } from '../toolbar/usePinchZoom';
import { clampScale, DEFAULT_SCALE, type ScrollMode } from '../toolbar/zoom';
import { ContinuousPdfList } from './ContinuousPdfList';
import { PdfPageCanvas } from './PdfPageCanvas';
import { scaled, type Size } from './pdfRenderer';
import { usePdfDocument } from './usePdfDocument';

/** The MIME types that the main process may report for a PDF file. */
const PDF_MIMES: readonly string[] = ['application/pdf'];

const PdfUnavailableNotice = ({ onOpenExternal }: Pick<FilePreviewProps, 'onOpenExternal'>) => (
  <PreviewUnavailableNotice
    icon={<FileText />}
    message="This PDF can't be previewed here."
    onOpenExternal={onOpenExternal}
  />
);

export function PdfFilePreview({ cwd, filePath, inactive, onOpenExternal }: FilePreviewProps) {
  const { base64, mimeType, loading } = useReadBytes('pdf', cwd, filePath, !inactive);
  const content = mimeType && !PDF_MIMES.includes(mimeType) ? null : base64;
  const { doc, pageOneSize, hasFailed } = usePdfDocument(content, loading);

  const [currentPage, setCurrentPage] = useState(1);
  const [scale, setScale] = useState(DEFAULT_SCALE);
  const [mode, setMode] = useState<ScrollMode>('continuous');
  const [viewport, setViewport] = useState<HTMLElement | null>(null);
  const pageEls = useRef(new Map<number, HTMLElement>());
  const visiblePages = useRef(new Set<number>());
  const zoomTo = usePinchZoom(viewport, scale, setScale);

  useEffect(() => (viewport ? steadySelection(viewport) : undefined), [viewport]);

  const pageCount = doc?.numPages ?? 0;
  const page = pageCount > 0 ? Math.min(currentPage, pageCount) : currentPage;

  const reportVisibility = useCallback((pageNumber: number, ratio: number) => {
    const visible = visiblePages.current;
    if (ratio > 0) visible.add(pageNumber);
    else visible.delete(pageNumber);
    if (visible.size > 0) setCurrentPage(Math.min(...visible));
  }, []);

  // Newer browsers return a promise here, which an effect would treat as its clean-up function.
  const scrollToPage = (pageNumber: number) => void pageEls.current.get(pageNumber)?.scrollIntoView({ block: 'start' });
  const goToPage = (target: number) => {
    const next = Math.min(pageCount, Math.max(1, target));
    setCurrentPage(next);
    scrollToPage(next);
  };
  // Pages that are removed don't report that they are no longer visible.
  useLayoutEffect(() => visiblePages.current.clear(), [doc, mode]);
  const returnToPage = useEffectEvent(() => scrollToPage(page));
  useLayoutEffect(() => returnToPage(), [mode]);

  const fit = (scaleOf: (view: HTMLElement, pageOne: Size) => number) => {
    if (viewport && pageOneSize?.width && pageOneSize.height) zoomTo(clampScale(scaleOf(viewport, pageOneSize)));
  };
  const fitWidth = () => fit((view, { width }) => view.clientWidth / width);
  const fitPage = () =>
    fit((view, { width, height }) => Math.min(view.clientWidth / width, view.clientHeight / height));

  if (hasFailed || (!loading && !content)) return <PdfUnavailableNotice onOpenExternal={onOpenExternal} />;
  return (
    <PagedPreview onTurn={(pages) => goToPage(page + pages)}>
      <PreviewToolbar
        idPrefix="pdf"
        itemLabel="page"
        current={page}
        count={pageCount}
        disabled={pageCount === 0}
        onGoTo={goToPage}
        zoom={{
          scale,
          canFitWidth: pageOneSize !== undefined,
          onScaleChange: zoomTo,
          onFitWidth: fitWidth,
          onFitPage: fitPage,
        }}
        scrollMode={mode}
        onScrollModeChange={setMode}
      />
      {doc ? (
        <PagesFrame>
          <div
            // The key gives each mode its own scroll position.
            key={mode}
            ref={setViewport}
            data-file-scroll=""
            role="group"
            aria-label="PDF page"
            tabIndex={0}
            onCopy={copyAsPlainText}
            // A drag that ends beside the pages would otherwise select all text above. A click there still ends the
            // selection, because the cover is only in the document during a drag.
            className="h-full overflow-auto outline-none has-[[data-selection-cover]]:select-none"
          >
            {mode === 'paged' ? (
              <div className="flow-root">
                <div key={page} className="mx-auto w-fit">
                  <PdfPageCanvas
                    {...{ doc, scale }}
                    pageNumber={page}
                    fallbackSize={pageOneSize && scaled(pageOneSize, scale)}
                  />
                </div>
              </div>
            ) : (
              pageOneSize && (
                <ContinuousPdfList
                  {...{ doc, pageCount, scale, pageOneSize }}
                  scrollRoot={viewport}
                  pageElsRef={pageEls}
                  onVisibleChange={reportVisibility}
                />
              )
            )}
          </div>
        </PagesFrame>
      ) : (
        <PaneNotice isDelayed>Loading PDF…</PaneNotice>
      )}
    </PagedPreview>
  );
}
