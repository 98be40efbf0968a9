// Opens a deck in a worker, and draws its slides in one column or one at a time. Only this file uses the slide
// renderer.
import { PptxPresentation, PptxScrollViewer, PptxViewer } from '@silurus/ooxml/pptx';
import { bytesFromBase64 } from '../bytes';
import { MAX_SCALE, MIN_SCALE, type ScrollMode } from '../toolbar/zoom';
import { handleCopying } from './copiedText';

/** The first slide is 1. */
export interface SlideViewer {
  setScale: (scale: number) => void;
  fitWidth: () => void;
  fitPage: () => void;
  goToSlide: (slide: number) => void;
  destroy: () => void;
}

interface SlideViewerOptions {
  scale: number;
  slide: number;
  /** Also called when fitting or one of the viewer's own gestures has changed the scale. */
  onScaleChange: (scale: number) => void;
  /** Called when the user has scrolled, with the topmost slide. */
  onSlideVisible: (slide: number) => void;
  onError: () => void;
}

const VIEWER_OPTIONS = {
  zoomMin: MIN_SCALE,
  zoomMax: MAX_SCALE,
  // Screen readers need the text, because the slides are pictures.
  enableTextSelection: true,
  enableHyperlinks: false,
};
/** The gap between two slides in the column, in pixels. */
const GAP = 12;
/** Makes the edge of a white slide visible on a white background. */
const SHADOW = 'var(--shadow-card)';

function showContinuous(deck: PptxPresentation, stage: HTMLElement, options: SlideViewerOptions): SlideViewer {
  const { scale, slide, onScaleChange, onSlideVisible, onError } = options;
  const container = document.createElement('div');
  container.style.height = '100%';
  const viewer = PptxScrollViewer.fromPresentation(container, deck, {
    ...VIEWER_OPTIONS,
    // The user sets the scale, and the width of the panel doesn't change it.
    refitOnResize: false,
    gap: GAP,
    paddingTop: 0,
    paddingRight: 0,
    paddingBottom: 0,
    paddingLeft: 0,
    pageShadow: SHADOW,
    onScaleChange,
    onError,
  });
  // The renderer doesn't expose its scroller.
  const scroller = container.querySelector<HTMLElement>(':scope > div > div')!;
  // Hide a canvas until its slide has been drawn, which is when the text beside it gets the slide's number. Before that,
  // a new canvas is a small white box, and one that is used again shows other slides.
  container.className = '[&_canvas:not(:has(+[data-slide-index]))]:invisible';
  new MutationObserver((changes) => {
    for (const slide of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      // The text of a canvas that is used again still has the number of the previous slide.
      if (slide instanceof Element) slide.querySelector('[data-slide-index]')?.removeAttribute('data-slide-index');
    }
  }).observe(scroller, { childList: true });

  let jumpedTo: number | null;
  const goToSlide = (target: number) => {
    viewer.scrollToSlide(target - 1);
    jumpedTo = scroller.scrollTop;
  };
  // Don't use the renderer's own report of the topmost slide. After a zoom, it often names the previous slide, of which
  // half a pixel is still visible.
  scroller.addEventListener('scroll', () => {
    const { scrollTop, scrollHeight } = scroller;
    // Not every slide can be scrolled to the top. After a jump, the requested slide therefore stays the current one.
    if (scrollTop === jumpedTo) return;
    jumpedTo = null;
    const slideAndGap = (scrollHeight + GAP) / deck.slideCount;
    onSlideVisible(Math.floor((scrollTop + 1) / slideAndGap) + 1);
  });

  // The viewer begins to draw once it is in the page. Set the scale before that, so that it doesn't draw twice.
  viewer.setScale(scale);
  stage.append(container);
  viewer.relayout();
  goToSlide(slide);
  // The arrow keys scroll the element that has the focus.
  scroller.tabIndex = 0;
  scroller.className = 'outline-none';
  if (document.activeElement === stage) scroller.focus();
  return {
    setScale: (next) => viewer.setScale(next),
    fitWidth: () => viewer.fitWidth(),
    fitPage: () => viewer.fitPage(),
    goToSlide,
    destroy: () => {
      if (document.activeElement === scroller) stage.focus();
      viewer.destroy();
      container.remove();
    },
  };
}

function showPaged(deck: PptxPresentation, stage: HTMLElement, options: SlideViewerOptions): SlideViewer {
  const { scale, slide, onScaleChange, onError } = options;
  const canvas = document.createElement('canvas');
  canvas.style.boxShadow = SHADOW;
  stage.append(canvas);
  const viewer = PptxViewer.fromPresentation(canvas, deck, {
    ...VIEWER_OPTIONS,
    onScaleChange,
    onError,
  });
  const drawn = (drawing: Promise<void>) => void drawing.catch(onError);
  drawn(viewer.setScale(scale));
  drawn(viewer.goToSlide(slide - 1));
  return {
    // The viewer would draw the slide again even for the same scale.
    setScale: (next) => {
      if (next !== viewer.getScale()) drawn(viewer.setScale(next));
    },
    fitWidth: () => drawn(viewer.fitWidth()),
    fitPage: () => drawn(viewer.fitPage()),
    goToSlide: (target) => drawn(viewer.goToSlide(target - 1)),
    destroy: () => {
      viewer.destroy();
      canvas.remove();
    },
  };
}

/** Keeps a worker running until it is destroyed. */
export interface Deck {
  slideCount: number;
  /** Puts a viewer into the stage. The viewer stays there and reports until it is destroyed. */
  show: (stage: HTMLElement, mode: ScrollMode, options: SlideViewerOptions) => SlideViewer;
  destroy: () => void;
}

export async function openDeck(base64: string): Promise<Deck> {
  const deck = await PptxPresentation.load(bytesFromBase64(base64).buffer);
  return {
    slideCount: deck.slideCount,
    show(stage, mode, { onScaleChange, onError, ...options }) {
      const shown = new AbortController();
      const { signal } = shown;
      handleCopying(stage, () => deck.toMarkdown(), signal);
      const viewer = (mode === 'paged' ? showPaged : showContinuous)(deck, stage, {
        ...options,
        onScaleChange: (scale) => {
          if (!signal.aborted) onScaleChange(scale);
        },
        onError: () => {
          if (!signal.aborted) onError();
        },
      });
      return {
        ...viewer,
        destroy: () => {
          shown.abort();
          viewer.destroy();
        },
      };
    },
    destroy: () => deck.destroy(),
  };
}
