// The slide renderer: it opens a deck in a worker, and draws its slides in one column or one at a time.
// No other file knows it.
import { PptxPresentation, PptxScrollViewer, PptxViewer } from '@silurus/ooxml/pptx';
import { bytesFromBase64 } from '../bytes';
import { MAX_SCALE, MIN_SCALE, type ScrollMode } from '../toolbar/zoom';

/** Holds a worker until it is destroyed. */
export type Deck = Pick<PptxPresentation, 'slideCount' | 'destroy'>;

export const openDeck = async (base64: string): Promise<Deck> => PptxPresentation.load(bytesFromBase64(base64).buffer);

/** Slides count from 1. */
export interface SlideViewer {
  setScale: (scale: number) => void;
  fitWidth: () => void;
  fitPage: () => void;
  goToSlide: (slide: number) => void;
  destroy: () => void;
}

interface SlideViewerOptions {
  deck: Deck;
  scale: number;
  slide: number;
  /** Fitting and the viewer's own gestures change the scale too. */
  onScaleChange: (scale: number) => void;
  /** The user scrolled: this slide is now the topmost one. */
  onSlideVisible: (slide: number) => void;
  onError: () => void;
}

const ZOOM_LIMITS = { zoomMin: MIN_SCALE, zoomMax: MAX_SCALE };
/** A white slide has an edge on a white ground. */
const SHADOW = 'var(--shadow-card)';

function showContinuous(host: HTMLElement, options: SlideViewerOptions): SlideViewer {
  const { deck, scale, slide, onScaleChange, onSlideVisible, onError } = options;
  let isJumping = true;
  const container = document.createElement('div');
  container.style.height = '100%';
  const viewer = PptxScrollViewer.fromPresentation(container, deck as PptxPresentation, {
    ...ZOOM_LIMITS,
    // The scale is the user's, whatever the width of the panel.
    refitOnResize: false,
    gap: 12,
    paddingTop: 0,
    paddingRight: 0,
    paddingBottom: 0,
    paddingLeft: 0,
    pageShadow: SHADOW,
    onScaleChange,
    onError,
    onVisibleSlideChange: (index) => {
      if (!isJumping) onSlideVisible(index + 1);
    },
  });
  // Near its end a deck cannot scroll a slide to the top: what shows there instead is not what was asked for.
  const goToSlide = (target: number) => {
    isJumping = true;
    viewer.scrollToSlide(target - 1);
    isJumping = false;
  };
  // Outside the page it draws nothing yet. Otherwise it would do so first at a scale of its own.
  viewer.setScale(scale);
  host.append(container);
  viewer.relayout();
  goToSlide(slide);
  return {
    setScale: (next) => viewer.setScale(next),
    fitWidth: () => viewer.fitWidth(),
    fitPage: () => viewer.fitPage(),
    goToSlide,
    destroy: () => viewer.destroy(),
  };
}

function showPaged(host: HTMLElement, options: SlideViewerOptions): SlideViewer {
  const { deck, scale, slide, onScaleChange, onError } = options;
  const canvas = document.createElement('canvas');
  canvas.style.boxShadow = SHADOW;
  host.append(canvas);
  const viewer = PptxViewer.fromPresentation(canvas, deck as PptxPresentation, {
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
    destroy: () => viewer.destroy(),
  };
}

/** Fills the host, which is empty again after `destroy`. */
export function showSlides(host: HTMLElement, mode: ScrollMode, options: SlideViewerOptions): SlideViewer {
  let isGone = false;
  const unlessGone =
    <T extends unknown[]>(report: (...args: T) => void) =>
    (...args: T) => {
      if (!isGone) report(...args);
    };
  const viewer = (mode === 'paged' ? showPaged : showContinuous)(host, {
    ...options,
    onScaleChange: unlessGone(options.onScaleChange),
    onError: unlessGone(options.onError),
  });
  return {
    ...viewer,
    destroy: () => {
      isGone = true;
      viewer.destroy();
      host.replaceChildren();
    },
  };
}
