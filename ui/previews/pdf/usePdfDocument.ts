// Opens the document of a preview, and closes it with the preview or when the file's content changes.
import { useEffect, useRef, useState, type RefObject } from 'react';
import {
  getPdfPageSize,
  loadPdfFromBase64,
  startPdfWorker,
  type LoadedPdf,
  type PdfDocument,
  type PdfWorker,
  type Size,
} from './pdfRenderer';

interface OpenPdf {
  doc?: PdfDocument;
  /** The first page's size at scale 1, once it is known. */
  pageOneSize?: Size;
  hasFailed?: boolean;
}

const NOTHING: OpenPdf = {};
/**
 * The size of letter paper, for a first page that can't be measured. That page then shows an error, and the others are
 * still visible.
 */
const USUAL_SIZE: Size = { width: 612, height: 792 };

function take(place: RefObject<PdfWorker | undefined>): PdfWorker | undefined {
  const worker = place.current;
  place.current = undefined;
  return worker;
}

export function usePdfDocument(base64: string | null, isReading: boolean): OpenPdf {
  const [open, setOpen] = useState(NOTHING);
  /** The worker for the first document. It starts while the file is still being read. */
  const firstWorker = useRef<PdfWorker>(undefined);

  useEffect(() => {
    firstWorker.current = startPdfWorker();
    return () => take(firstWorker)?.destroy();
  }, []);

  useEffect(() => {
    if (isReading) return;
    const worker = take(firstWorker);
    if (!base64) return worker?.destroy();
    let isCurrent = true;
    let loaded: LoadedPdf | undefined;

    async function load(content: string): Promise<void> {
      const result = await loadPdfFromBase64(content, worker);
      if (!isCurrent) return result.destroy();
      loaded = result;
      const { doc } = result;
      setOpen({ doc });
      const pageOneSize = await getPdfPageSize(doc, 1, 1).catch(() => USUAL_SIZE);
      if (isCurrent) setOpen({ doc, pageOneSize });
    }
    load(base64).catch(() => {
      if (isCurrent) setOpen({ hasFailed: true });
    });

    return () => {
      isCurrent = false;
      loaded?.destroy();
      setOpen(NOTHING);
    };
  }, [base64, isReading]);
  return open;
}
