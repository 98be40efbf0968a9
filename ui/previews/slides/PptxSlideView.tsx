// The slides of an open deck, in a viewer that lives as long as the deck and the mode stay the same.
import { useEffect, useEffectEvent, useRef } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import type { ScrollMode } from '../toolbar/zoom';
import { showSlides, type Deck, type SlideViewer } from './slideViewers';

export type FitControls = Pick<SlideViewer, 'fitWidth' | 'fitPage'>;

interface PptxSlideViewProps {
  deck: Deck;
  /** From 1 on. */
  slide: number;
  mode: ScrollMode;
  scale: number;
  onParseError: () => void;
  onSlideVisible: (slide: number) => void;
  onZoomChange: (scale: number) => void;
  /** None while there is no viewer. */
  onFitControls: (controls: FitControls | null) => void;
}

export function PptxSlideView({ deck, slide, mode, scale, ...callbacks }: PptxSlideViewProps) {
  const host = useRef<HTMLDivElement>(null);
  const viewer = useRef<SlideViewer>(null);
  /** Was gone to, or scrolled into view by the user. */
  const lastSlide = useRef(slide);

  const open = useEffectEvent(() => {
    lastSlide.current = slide;
    viewer.current = showSlides(host.current!, mode, {
      deck,
      scale,
      slide,
      onScaleChange: callbacks.onZoomChange,
      onSlideVisible: (visible) => {
        lastSlide.current = visible;
        callbacks.onSlideVisible(visible);
      },
      onError: callbacks.onParseError,
    });
    callbacks.onFitControls(viewer.current);
  });
  const close = useEffectEvent(() => {
    viewer.current?.destroy();
    viewer.current = null;
    callbacks.onFitControls(null);
  });
  useEffect(() => {
    open();
    return close;
  }, [deck, mode]);

  useEffect(() => viewer.current?.setScale(scale), [scale]);
  useEffect(() => {
    if (slide === lastSlide.current) return;
    lastSlide.current = slide;
    viewer.current?.goToSlide(slide);
  }, [slide]);

  return (
    <div ref={host} className={cn('size-full', mode === 'paged' && 'grid place-content-center-safe overflow-auto')} />
  );
}
