// Shows enlarged images and diagrams above the whole application.
import { X } from 'lucide-react';
import { useLayoutEffect, useRef, type KeyboardEvent } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { Dialog, DialogContent, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useLightboxStore, type LightboxSession } from '@/ui/foundation/stores/lightboxStore';
import { LightboxFilmstrip } from './LightboxFilmstrip';
import { LightboxMedia } from './LightboxMedia';
import { BUTTON_ZOOM_FACTOR, useLightboxViewport } from './useLightboxViewport';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';

const FRAMES = {
  framed: 'w-[92vw] max-w-250',
  viewport: 'h-[94vh] w-[96vw] max-w-none',
} as const;

const formatLightboxCounter = (index: number, count: number): string => `${index + 1} / ${count}`;

export function LightboxDialog({ session, open }: { session: LightboxSession; open: boolean }) {
  const { close, navigate, show } = useLightboxStore.getState();
  const { items, index, layout } = session;
  const viewport = useLightboxViewport();
  const { onZoom, onResetZoom } = viewport;
  useLayoutEffect(() => onResetZoom(), [onResetZoom, session]);
  const panel = useRef<HTMLDivElement>(null);

  const zoomIn = () => onZoom(BUTTON_ZOOM_FACTOR);
  const zoomOut = () => onZoom(1 / BUTTON_ZOOM_FACTOR);
  const keys: Partial<Record<string, () => void>> = {
    ArrowLeft: () => navigate(-1),
    ArrowRight: () => navigate(1),
    '+': zoomIn,
    '=': zoomIn,
    '-': zoomOut,
    _: zoomOut,
    '0': onResetZoom,
  };
  function handleKeyDown(event: KeyboardEvent) {
    const act = keys[event.key];
    if (!act) return;
    event.preventDefault();
    act();
  }

  const item = items[index];
  if (!item) return null;
  const hasMultipleItems = items.length > 1;
  const counter = hasMultipleItems ? formatLightboxCounter(index, items.length) : undefined;
  return (
    <Dialog open={open} onOpenChange={(wanted) => !wanted && close()}>
      <DialogContent
        ref={panel}
        preventCloseOnBackdropClick
        aria-describedby={undefined}
        onKeyDown={handleKeyDown}
        // Focus the dialog itself, so that no button starts with a focus ring.
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          panel.current?.focus();
        }}
        className={cn('max-h-[94vh] gap-0 overflow-hidden p-0', FRAMES[layout])}
      >
        <LightboxHeader title={item.title} counter={counter} onClose={close} />
        <LightboxMedia
          item={item}
          layout={layout}
          hasMultipleItems={hasMultipleItems}
          counter={counter}
          onNavigate={navigate}
          onClose={close}
          viewport={viewport}
        />
        {hasMultipleItems && <LightboxFilmstrip items={items} activeIndex={index} onShow={show} />}
      </DialogContent>
    </Dialog>
  );
}

const LightboxHeader = ({ title, counter, onClose }: { title: string; counter?: string; onClose(): void }) => (
  <div className="flex h-12 shrink-0 items-center gap-2 border-b pr-2 pl-4">
    <DialogTitle {...USER_CONTENT} title={title} className="mr-auto max-w-[46vw] truncate text-sm font-medium">
      {title}
    </DialogTitle>
    {counter && <span className="text-xs whitespace-nowrap text-muted-foreground">{counter}</span>}
    <IconButton label="Close" icon={<X />} withTooltip={false} onClick={onClose} />
  </div>
);
