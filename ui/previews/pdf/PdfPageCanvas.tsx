// One page of a PDF file: its picture, and above it the text that can be selected.
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { type PdfDocument, releasePdfPage, renderPdfPage, scaled, type Size } from './pdfRenderer';
import './textLayer.css';

interface PdfPageCanvasProps {
  doc: PdfDocument;
  pageNumber: number;
  scale: number;
  /** Receives the page's size at scale 1. */
  onRendered?: (pageNumber: number, baseSize: Size) => void;
  /** Used until the page has been painted. */
  fallbackSize?: Size;
}

interface Painted {
  canvas: HTMLCanvasElement;
  scale: number;
  baseSize: Size;
}

function freeCanvas(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
}

type Attempt = Pick<PdfPageCanvasProps, 'doc' | 'pageNumber' | 'scale'>;

export function PdfPageCanvas({ doc, pageNumber, scale, onRendered, fallbackSize }: PdfPageCanvasProps) {
  const slot = useRef<HTMLDivElement>(null);
  const textLayer = useRef<HTMLDivElement>(null);
  const [painted, setPainted] = useState<Painted>();
  const [failure, setFailure] = useState<Attempt>();

  useEffect(() => () => void releasePdfPage(doc, pageNumber), [doc, pageNumber]);

  useEffect(() => {
    let isCurrent = true;
    const render = renderPdfPage({
      doc,
      pageNumber,
      scale,
      onPainted(canvas, size) {
        if (!isCurrent) return;
        const baseSize = scaled(size, 1 / scale);
        setPainted({ canvas, scale, baseSize });
        setFailure(undefined);
        onRendered?.(pageNumber, baseSize);
      },
      textLayerDiv: textLayer.current!,
    });
    render.size.catch(() => {
      if (isCurrent) setFailure({ doc, pageNumber, scale });
    });
    return () => {
      isCurrent = false;
      render.cancel();
    };
  }, [doc, pageNumber, scale, onRendered]);

  // The previous picture stays until the new one is ready.
  useLayoutEffect(() => {
    if (painted) slot.current!.replaceChildren(painted.canvas);
  }, [painted]);
  // A canvas takes many megabytes, which the browser would otherwise free only much later.
  useEffect(() => () => painted && freeCanvas(painted.canvas), [painted]);

  const hasFailed = failure?.doc === doc && failure.pageNumber === pageNumber && failure.scale === scale;
  const stretch = painted && painted.scale !== scale ? { scale: scale / painted.scale } : undefined;
  return (
    // Paper is white in the dark theme too.
    <div className="relative light bg-surface" style={painted ? scaled(painted.baseSize, scale) : fallbackSize}>
      <div ref={slot} className="origin-top-left" style={stretch} />
      <div ref={textLayer} className="textLayer" style={stretch} />
      {hasFailed && (
        <p className="absolute inset-0 grid place-items-center text-muted-foreground">
          Couldn&apos;t render this page.
        </p>
      )}
    </div>
  );
}
