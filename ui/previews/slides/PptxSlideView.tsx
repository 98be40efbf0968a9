// Shows the slides of a deck, in a viewer that is only replaced for another deck or mode.
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { cn } from '@/ui/foundation/kit/cn';
import { PagesFrame } from '../toolbar/PagedPreview';
import { steadySelection } from '../toolbar/steadySelection';
import type { ScrollMode } from '../toolbar/zoom';
import type { Deck, SlideViewer } from './slideViewers';

export type FitControls = Pick<SlideViewer, 'fitWidth' | 'fitPage'>;

interface PptxSlideViewProps {
  /** Null while the deck is loading. */
  deck: Deck | null;
  /** The first slide is 1. */
  slide: number;
  mode: ScrollMode;
  scale: number;
  onParseError: () => void;
  onSlideVisible: (slide: number) => void;
  onZoomChange: (scale: number) => void;
  /** Called with null while there is no viewer. */
  onFitControls: (controls: FitControls | null) => void;
}

export function PptxSlideView({ deck, slide, mode, scale, ...callbacks }: PptxSlideViewProps) {
  const stage = useRef<HTMLDivElement>(null);
  const viewer = useRef<SlideViewer>(null);
  /** The slide that the viewer was last told to show, or that the user has scrolled to. */
  const lastSlide = useRef(slide);

  const open = useEffectEvent((opened: Deck) => {
    lastSlide.current = slide;
    try {
      viewer.current = opened.show(stage.current!, mode, {
        scale,
        slide,
        onScaleChange: callbacks.onZoomChange,
        onSlideVisible: (visible) => {
          lastSlide.current = visible;
          callbacks.onSlideVisible(visible);
        },
        onError: callbacks.onParseError,
      });
    } catch {
      callbacks.onParseError();
    }
    callbacks.onFitControls(viewer.current);
  });
  const close = useEffectEvent(() => {
    viewer.current?.destroy();
    viewer.current = null;
    callbacks.onFitControls(null);
  });
  useEffect(() => {
    if (!deck) return;
    open(deck);
    return close;
  }, [deck, mode]);

  // The renderer never ends the animation of a loading slide, which would keep the slide in memory. The animations can
  // only be found while the slides are in the page.
  useLayoutEffect(() => {
    const shown = stage.current!;
    return () => shown.getAnimations({ subtree: true }).forEach((animation) => animation.cancel());
  }, [deck, mode]);

  useEffect(() => steadySelection(stage.current!), []);
  useEffect(() => viewer.current?.setScale(scale), [scale]);
  useEffect(() => {
    if (slide === lastSlide.current) return;
    lastSlide.current = slide;
    viewer.current?.goToSlide(slide);
  }, [slide]);

  return (
    <PagesFrame>
      <div
        ref={stage}
        role="group"
        aria-label="Slide"
        // The column has its own scroller, which takes the focus instead.
        tabIndex={deck && mode === 'continuous' ? -1 : 0}
        className={cn(
          'h-full outline-none **:data-ooxml-selection-run:z-1',
          (!deck || mode === 'paged') && 'grid place-content-center-safe overflow-auto [scrollbar-gutter:stable]',
        )}
      >
        {!deck && <PaneNotice isDelayed>Loading slides…</PaneNotice>}
      </div>
    </PagesFrame>
  );
}
