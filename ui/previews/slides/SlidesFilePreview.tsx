// Shows a slide deck, with all slides in one column or one at a time.
import { Presentation } from 'lucide-react';
import { useState } from 'react';
import { isPptx } from '@/ui/components/workspace/fileKinds';
import { useReadBytes } from '@/ui/components/workspace/fileQueries';
import { PreviewUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';
import { PagedPreview } from '../toolbar/PagedPreview';
import { PreviewToolbar } from '../toolbar/PreviewToolbar';
import { DEFAULT_SCALE, type ScrollMode } from '../toolbar/zoom';
import { PptxSlideView, type FitControls } from './PptxSlideView';
import type { Deck } from './slideViewers';
import { useDeck } from './useDeck';

const clampSlide = (target: number, count: number): number => Math.max(1, Math.min(target, count));

export function SlidesFilePreview({ cwd, filePath, inactive, mimeType, onOpenExternal }: FilePreviewProps) {
  const canRender = isPptx(filePath, mimeType);
  const { base64, loading } = useReadBytes('slides', cwd, filePath, canRender && !inactive);
  const deck = useDeck(base64);
  const [failed, setFailed] = useState<Deck>();
  const [currentSlide, setCurrentSlide] = useState(1);
  const [scale, setScale] = useState(DEFAULT_SCALE);
  const [scrollMode, setScrollMode] = useState<ScrollMode>('continuous');
  const [fitControls, setFitControls] = useState<FitControls | null>(null);

  const isEmpty = !loading && !base64;
  if (!canRender || isEmpty || deck === null || deck?.slideCount === 0 || (deck && deck === failed)) {
    return (
      <PreviewUnavailableNotice
        icon={<Presentation />}
        message="This slide deck can't be previewed here."
        onOpenExternal={onOpenExternal}
      />
    );
  }

  const slideCount = deck?.slideCount ?? 0;
  const slide = clampSlide(currentSlide, slideCount);
  const goTo = (target: number) => {
    // Ignores keys that are pressed while the deck is loading, so that the position isn't lost.
    if (deck) setCurrentSlide(clampSlide(target, slideCount));
  };

  return (
    <PagedPreview onTurn={(slides) => goTo(slide + slides)}>
      <PreviewToolbar
        idPrefix="slides"
        itemLabel="slide"
        current={slide}
        count={slideCount}
        disabled={!deck}
        onGoTo={goTo}
        zoom={{
          scale,
          canFitWidth: true,
          onScaleChange: setScale,
          onFitWidth: () => fitControls?.fitWidth(),
          onFitPage: () => fitControls?.fitPage(),
        }}
        scrollMode={scrollMode}
        onScrollModeChange={setScrollMode}
      />
      <PptxSlideView
        deck={deck ?? null}
        slide={slide}
        mode={scrollMode}
        scale={scale}
        onParseError={() => setFailed(deck)}
        onSlideVisible={setCurrentSlide}
        onZoomChange={setScale}
        onFitControls={setFitControls}
      />
    </PagedPreview>
  );
}
