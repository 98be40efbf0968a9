// Opens PDF files, measures their pages and paints them. Only this file uses the PDF library.
import {
  getDocument,
  GlobalWorkerOptions,
  PDFWorker,
  TextLayer,
  VerbosityLevel,
  type PDFDocumentProxy,
  type RenderTask,
} from 'pdfjs-dist/legacy/build/pdf.mjs';
import workerUrl from 'pdfjs-dist/legacy/build/pdf.worker.min.mjs?url';
import { bytesFromBase64 } from '../bytes';

export type PdfDocument = PDFDocumentProxy;
export type PdfWorker = PDFWorker;

/** In CSS pixels. */
export interface Size {
  width: number;
  height: number;
}

export const scaled = ({ width, height }: Size, scale: number): Size => ({
  width: width * scale,
  height: height * scale,
});

/** The build puts the library's folders here. Without them, some pages stay white without an error. */
const FOLDERS = new URL('/pdf/', document.baseURI).href;

GlobalWorkerOptions.workerSrc = workerUrl;

/** Each document has its own worker. Start it while the file is still being read, because it takes longer than that. */
export function startPdfWorker(): PdfWorker {
  const worker = new PDFWorker();
  // This promise rejects if the worker is destroyed before it has started.
  worker.promise.catch(() => {});
  return worker;
}

export interface LoadedPdf {
  doc: PdfDocument;
  /** Also ends the document's worker. */
  destroy: () => void;
}

export async function loadPdfFromBase64(base64: string, worker = startPdfWorker()): Promise<LoadedPdf> {
  const task = getDocument({
    worker,
    data: bytesFromBase64(base64),
    cMapUrl: `${FOLDERS}cmaps/`,
    standardFontDataUrl: `${FOLDERS}standard_fonts/`,
    wasmUrl: `${FOLDERS}wasm/`,
    iccUrl: `${FOLDERS}iccs/`,
    verbosity: VerbosityLevel.ERRORS,
  });
  const endWorker = () => worker.destroy();
  const destroy = () => void task.destroy().then(endWorker, endWorker);
  try {
    const doc = await task.promise;
    if (doc.numPages === 0) throw new Error('The file has no pages');
    return { doc, destroy };
  } catch (error) {
    destroy();
    throw error;
  }
}

export async function getPdfPageSize(doc: PdfDocument, pageNumber: number, scale: number): Promise<Size> {
  const { width, height } = (await doc.getPage(pageNumber)).getViewport({ scale });
  return { width, height };
}

/** Frees the data that was decoded to paint a page. The page can still be painted again. */
export async function releasePdfPage(doc: PdfDocument, pageNumber: number): Promise<void> {
  try {
    (await doc.getPage(pageNumber)).cleanup();
  } catch {
    // The document is gone, and the page with it.
  }
}

/** A canvas that is larger than this stays empty without an error. */
const MAX_CANVAS_PIXELS = 2 ** 26;
const MAX_CANVAS_SIDE = 2 ** 16 - 1;

/** The number of canvas pixels for one CSS pixel. This is the screen's ratio, unless the canvas would get too large. */
const canvasRatio = ({ width, height }: Size, screenRatio: number): number =>
  Math.min(screenRatio, Math.sqrt(MAX_CANVAS_PIXELS / (width * height)), MAX_CANVAS_SIDE / Math.max(width, height));

/** Resolves when the last changes are visible on the screen. */
const nextPaint = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

interface PdfPageRender {
  doc: PdfDocument;
  pageNumber: number;
  scale: number;
  onPainted: (canvas: HTMLCanvasElement, size: Size) => void;
  /** Receives the page's text, so that it can be selected. */
  textLayerDiv: HTMLElement;
}

export function renderPdfPage({ doc, pageNumber, scale, onPainted, textLayerDiv }: PdfPageRender) {
  let isCancelled = false;
  let task: RenderTask | undefined;
  let textLayer: TextLayer | undefined;
  const stopIfCancelled = () => {
    if (isCancelled) throw new Error('cancelled');
  };

  async function render(): Promise<Size> {
    const page = await doc.getPage(pageNumber);
    stopIfCancelled();
    const viewport = page.getViewport({ scale });
    const { width, height } = viewport;
    const ratio = canvasRatio(viewport, window.devicePixelRatio || 1);
    const canvas = document.createElement('canvas');
    canvas.width = Math.floor(width * ratio);
    canvas.height = Math.floor(height * ratio);
    canvas.style.width = `${Math.floor(width)}px`;
    canvas.style.height = `${Math.floor(height)}px`;
    task = page.render({ canvas, viewport, transform: [ratio, 0, 0, ratio, 0, 0] });
    await task.promise;
    stopIfCancelled();
    onPainted(canvas, { width, height });

    // Placing the words takes as long as painting them, so show the picture before the text can be selected.
    await nextPaint();
    stopIfCancelled();
    textLayerDiv.replaceChildren();
    textLayerDiv.style.setProperty('--scale-factor', String(viewport.scale));
    textLayerDiv.style.setProperty('--user-unit', String(viewport.userUnit));
    textLayer = new TextLayer({ textContentSource: page.streamTextContent(), container: textLayerDiv, viewport });
    // The page is usable without it.
    textLayer.render().catch(() => {});
    return { width, height };
  }

  return {
    size: render(),
    cancel() {
      isCancelled = true;
      task?.cancel();
      textLayer?.cancel();
    },
  };
}
