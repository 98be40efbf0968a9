// The row of thumbnails below the lightbox's picture.
import { TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import type { LightboxItem } from '@/ui/foundation/stores/lightboxStore';

interface LightboxFilmstripProps {
  items: readonly LightboxItem[];
  activeIndex: number;
  onShow(index: number): void;
}

export const LightboxFilmstrip = ({ items, activeIndex, onShow }: LightboxFilmstripProps) => (
  <div className="flex shrink-0 scroll-px-3 justify-center-safe gap-2 overflow-x-auto border-t p-3">
    {items.map((item, index) => (
      <FilmstripThumb key={item.id} item={item} active={index === activeIndex} onClick={() => onShow(index)} />
    ))}
  </div>
);

function FilmstripThumb({ item, active, onClick }: { item: LightboxItem; active: boolean; onClick(): void }) {
  const [failed, setFailed] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (active) button.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [active]);
  return (
    <button
      ref={button}
      type="button"
      title={item.title}
      aria-label={`Show ${item.title}`}
      aria-current={active}
      onClick={onClick}
      className={cn(
        'flex size-13 shrink-0 items-center justify-center overflow-hidden rounded-md border-2',
        'text-xs text-muted-foreground transition-opacity',
        active ? 'border-accent' : 'border-border-emphasis opacity-60 hover:opacity-100',
        failed && 'border-dashed',
      )}
    >
      {renderThumbnail(item, failed, () => setFailed(true))}
    </button>
  );
}

function renderThumbnail({ source }: LightboxItem, failed: boolean, onFailure: () => void) {
  if (failed) return <TriangleAlert aria-hidden />;
  if (source.kind === 'svg') return 'SVG';
  return <img src={source.src} alt="" draggable={false} onError={onFailure} className="size-full object-cover" />;
}
