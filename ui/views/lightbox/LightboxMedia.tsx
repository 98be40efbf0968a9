// The lightbox's image, with its controls above it.
import { ChevronLeft, ChevronRight, RotateCcw, TriangleAlert, X, ZoomIn, ZoomOut } from 'lucide-react';
import { useEffect, useMemo, useRef, useState, type ComponentProps, type PointerEvent } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import type { LightboxItem, LightboxLayout } from '@/ui/foundation/stores/lightboxStore';
import { BUTTON_ZOOM_FACTOR, MIN_SCALE, WHEEL_ZOOM_FACTOR, type LightboxViewport } from './useLightboxViewport';

const FLOATING = 'absolute rounded-full border border-border-emphasis bg-raised shadow-md';

interface LightboxMediaProps {
  item: LightboxItem;
  layout: LightboxLayout;
  hasMultipleItems: boolean;
  counter?: string;
  onNavigate(delta: number): void;
  onClose(): void;
  viewport: LightboxViewport;
}

export function LightboxMedia(props: LightboxMediaProps) {
  const { item, layout, hasMultipleItems, counter, onNavigate, onClose, viewport } = props;
  const { scale, onZoom, onResetZoom } = viewport;
  const area = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = area.current;
    const zoom = (event: WheelEvent) => {
      event.preventDefault();
      onZoom(event.deltaY < 0 ? WHEEL_ZOOM_FACTOR : 1 / WHEEL_ZOOM_FACTOR);
    };
    // React's own wheel listeners are passive, so they couldn't prevent the page from scrolling.
    element?.addEventListener('wheel', zoom, { passive: false });
    return () => element?.removeEventListener('wheel', zoom);
  }, [onZoom]);

  const status = [counter, scale > MIN_SCALE && `${Math.round(scale * 100)}%`].filter(Boolean).join(' · ');
  return (
    <div
      ref={area}
      className={cn('relative min-h-0 overflow-clip bg-background', layout === 'framed' ? 'h-[64vh]' : 'flex-1')}
    >
      <div className="absolute inset-4 flex items-center justify-center">
        <Picture key={item.id} item={item} viewport={viewport} />
      </div>
      {hasMultipleItems && (
        <>
          <div className={cn(FLOATING, 'top-1/2 left-3 flex -translate-y-1/2')}>
            <Control label="Previous image" icon={<ChevronLeft />} onClick={() => onNavigate(-1)} />
          </div>
          <div className={cn(FLOATING, 'top-1/2 right-3 flex -translate-y-1/2')}>
            <Control label="Next image" icon={<ChevronRight />} onClick={() => onNavigate(1)} />
          </div>
        </>
      )}
      {/* The buttons don't move while the text beside them grows. Otherwise a second click would hit the wrong one. */}
      <div
        className={cn(
          FLOATING,
          'right-[calc(50%-var(--half))] bottom-3 flex items-center p-0.5',
          hasMultipleItems ? '[--half:--spacing(22)]' : '[--half:--spacing(17)]',
        )}
      >
        <span role="status" className="pr-1 pl-3 text-xs whitespace-nowrap text-muted-foreground empty:p-0">
          {status}
        </span>
        <Control
          label="Zoom out"
          title="Zoom out (−)"
          icon={<ZoomOut />}
          onClick={() => onZoom(1 / BUTTON_ZOOM_FACTOR)}
        />
        <Control label="Zoom in" title="Zoom in (+)" icon={<ZoomIn />} onClick={() => onZoom(BUTTON_ZOOM_FACTOR)} />
        <Control label="Reset zoom" title="Reset zoom (0)" icon={<RotateCcw />} onClick={onResetZoom} />
        <Control label="Close" title="Close (Esc)" icon={<X />} onClick={onClose} />
      </div>
    </div>
  );
}

/** Uses the browser's tooltip. The kit's own one would intercept the Escape key, which should close the dialog. */
const Control = (props: ComponentProps<typeof IconButton>) => (
  <IconButton withTooltip={false} className="rounded-full" {...props} />
);

function Picture({ item: { source, alt }, viewport }: { item: LightboxItem; viewport: LightboxViewport }) {
  const { scale, pan, dragging, onDragStart, onDragMove, onDragEnd, onResetZoom } = viewport;
  const [failed, setFailed] = useState(false);
  const isZoomed = scale > MIN_SCALE;
  const look = cn(
    'max-h-full max-w-full touch-none select-none',
    dragging ? 'cursor-grabbing' : 'transition-transform duration-150',
    isZoomed && !dragging && 'cursor-grab',
  );
  const movable = {
    style: { transform: `translate(${pan.x}px, ${pan.y}px) scale(${scale})` },
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (isZoomed && event.button === 0) onDragStart(event);
    },
    onPointerMove: dragging ? onDragMove : undefined,
    onPointerUp: onDragEnd,
    onPointerCancel: onDragEnd,
    onDoubleClick: onResetZoom,
  };
  const markup = useMemo(() => (source.kind === 'svg' ? { __html: source.svg } : undefined), [source]);

  if (source.kind === 'svg') {
    return (
      <div
        role="img"
        aria-label={alt}
        className={cn(look, 'h-[70vh] w-[90vw] [&>span>svg]:size-full [&>span>svg]:max-w-none!')}
        {...movable}
      >
        {/* Hide the SVG's own name, because the wrapper already has one. */}
        <span aria-hidden className="contents" dangerouslySetInnerHTML={markup} />
      </div>
    );
  }
  if (failed) {
    return (
      <p className="flex min-w-0 items-center gap-2 px-10 text-muted-foreground">
        <TriangleAlert aria-hidden />
        {alt} — image data missing
      </p>
    );
  }
  return (
    <img
      src={source.src}
      alt={alt}
      draggable={false}
      onError={() => setFailed(true)}
      className={cn('checkerboard', look)}
      {...movable}
    />
  );
}
