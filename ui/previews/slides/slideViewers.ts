// The slide renderer: it opens a deck in a worker, and draws its slides in one column or one at a time.
// No other file knows it.
import { PptxPresentation, PptxScrollViewer, PptxViewer } from '@silurus/ooxml/pptx';
import { bytesFromBase64 } from '../bytes';
import { MAX_SCALE, MIN_SCALE, type ScrollMode } from '../toolbar/zoom';

/** Slides count from 1. */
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
  /** Fitting and the viewer's own gestures change the scale too. */
  onScaleChange: (scale: number) => void;
  /** The user scrolled: this slide is now the topmost one. */
  onSlideVisible: (slide: number) => void;
  onError: () => void;
}

const ZOOM_LIMITS = { zoomMin: MIN_SCALE, zoomMax: MAX_SCALE };
/** Between two slides of the column, in pixels. */
const GAP = 12;
/** A white slide has an edge on a white ground. */
const SHADOW = 'var(--shadow-card)';

function showContinuous(deck: PptxPresentation, stage: HTMLElement, options: SlideViewerOptions): SlideViewer {
  const { scale, slide, onScaleChange, onSlideVisible, onError } = options;
  const container = document.createElement('div');
  container.style.height = '100%';
  const viewer = PptxScrollViewer.fromPresentation(container, deck, {
    ...ZOOM_LIMITS,
    // The scale is the user's, whatever the width of the panel.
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
  // The renderer has no name for what scrolls.
  const scroller = container.querySelector<HTMLElement>(':scope > div > div')!;

  let jumpedTo: number | null;
  const goToSlide = (target: number) => {
    viewer.scrollToSlide(target - 1);
    jumpedTo = scroller.scrollTop;
  };
  // The renderer tells the topmost slide too, but after a zoom often the one before, of which half a pixel is in sight.
  scroller.addEventListener('scroll', () => {
    const { scrollTop, scrollHeight } = scroller;
    // Not every slide can be scrolled to the top: what shows after a jump is what was asked for.
    if (scrollTop === jumpedTo) return;
    jumpedTo = null;
    const slideAndGap = (scrollHeight + GAP) / deck.slideCount;
    onSlideVisible(Math.floor((scrollTop + 1) / slideAndGap) + 1);
  });

  // Outside the page it draws nothing yet. Otherwise it would do so first at a scale of its own.
  viewer.setScale(scale);
  stage.append(container);
  viewer.relayout();
  goToSlide(slide);
  // The arrow keys scroll what has the focus.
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
    ...ZOOM_LIMITS,
    onScaleChange,
    onError,
  });
  const drawn = (drawing: Promise<void>) => void drawing.catch(onError);
  drawn(viewer.setScale(scale));
  drawn(viewer.goToSlide(slide - 1));
  return {
    // It would draw the slide anew for the same scale too.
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

/** Holds a worker until it is destroyed. */
export interface Deck {
  slideCount: number;
  /** Until it is destroyed, the viewer stands in the stage, and reports. */
  show: (stage: HTMLElement, mode: ScrollMode, options: SlideViewerOptions) => SlideViewer;
  destroy: () => void;
}

export async function openDeck(base64: string): Promise<Deck> {
  const deck = await PptxPresentation.load(bytesFromBase64(base64).buffer);
  return {
    slideCount: deck.slideCount,
    show(stage, mode, { onScaleChange, onError, ...options }) {
      let isGone = false;
      const viewer = (mode === 'paged' ? showPaged : showContinuous)(deck, stage, {
        ...options,
        onScaleChange: (scale) => {
          if (!isGone) onScaleChange(scale);
        },
        onError: () => {
          if (!isGone) onError();
        },
      });
      return {
        ...viewer,
        destroy: () => {
          isGone = true;
          viewer.destroy();
        },
      };
    },
    destroy: () => deck.destroy(),
  };
}
