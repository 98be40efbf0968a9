// The toolbar above a paged preview: the current page, the zoom, and the scroll mode.
import { BookOpen, ScrollText } from 'lucide-react';
import { cn } from '@/ui/foundation/kit/cn';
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

const Divider = ({ className }: { className?: string }) => (
  <Separator orientation="vertical" className={cn('mx-1 h-4', className)} />
);

export function PreviewToolbar({ zoom, scrollMode, onScrollModeChange, ...pages }: PreviewToolbarProps) {
  const { idPrefix, disabled } = pages;
  const isPaged = scrollMode === 'paged';
  return (
    <div className="@container shrink-0 border-b px-2 py-1 select-none">
      <div className="flex flex-wrap items-center">
        <PageControls {...pages} />
        {/* In a narrow panel, the following controls are in a second row. */}
        <Divider className="@max-sm:hidden" />
        <div className="flex items-center">
          {zoom && <ZoomControls idPrefix={idPrefix} disabled={disabled} zoom={zoom} />}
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
      </div>
    </div>
  );
}
