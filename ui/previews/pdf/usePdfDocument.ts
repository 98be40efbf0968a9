// The open document of a preview, closed again with the preview or when the file's content changes.
import { useEffect, useState } from 'react';
import { getPdfPageSize, loadPdfFromBase64, type LoadedPdf, type PdfDocument, type Size } from './pdfRenderer';

interface OpenPdf {
  doc?: PdfDocument;
  /** At scale 1, once it is known. */
  pageOneSize?: Size;
  hasFailed?: boolean;
}

const NOTHING: OpenPdf = {};

export function usePdfDocument(base64: string | null): OpenPdf {
  const [open, setOpen] = useState(NOTHING);
  useEffect(() => {
    if (!base64) return;
    let isCurrent = true;
    let loaded: LoadedPdf | undefined;

    async function load(content: string): Promise<void> {
      const result = await loadPdfFromBase64(content);
      if (!isCurrent) return result.destroy();
      loaded = result;
      const { doc } = result;
      setOpen({ doc });
      const pageOneSize = await getPdfPageSize(doc, 1, 1).catch(() => undefined);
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
  }, [base64]);
  return open;
}
