// The bar above a paged preview: which page shows, how large, and in which mode.
import { BookOpen, ScrollText } from 'lucide-react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { Separator } from '@/ui/foundation/kit/Separator';
import { PageControls, type PageControlsProps } from './PageControls';
import type { PreviewZoom, ScrollMode } from './zoom';
import { ZoomControls } from './ZoomControls';

interface PreviewToolbarProps extends PageControlsProps {
  zoom?: PreviewZoom;
  scrollMode?: ScrollMode;
  onScrollModeChange?: (mode: ScrollMode) => void;
}

const Divider = () => <Separator orientation="vertical" className="mx-1 h-4" />;

export function PreviewToolbar({ zoom, scrollMode, onScrollModeChange, ...pages }: PreviewToolbarProps) {
  const { idPrefix, disabled } = pages;
  const isPaged = scrollMode === 'paged';
  return (
    <div className="flex shrink-0 flex-wrap items-center border-b px-2 py-1">
      <PageControls {...pages} />
      {zoom && (
        <>
          <Divider />
          <ZoomControls idPrefix={idPrefix} disabled={disabled} zoom={zoom} />
        </>
      )}
      {scrollMode && onScrollModeChange && (
        <>
          <Divider />
          <IconButton
            label={isPaged ? 'Continuous scroll mode' : 'Paged mode'}
            icon={isPaged ? <ScrollText /> : <BookOpen />}
            size="sm"
            disabled={disabled}
            onClick={() => onScrollModeChange(isPaged ? 'continuous' : 'paged')}
          />
        </>
      )}
    </div>
  );
}
