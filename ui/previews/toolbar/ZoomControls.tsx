// The zoom controls of a preview: steps, a field for the percentage, fitting, and a reset.
import { MoveHorizontal, MoveVertical, RotateCcw, ZoomIn, ZoomOut } from 'lucide-react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { NumberField } from './NumberField';
import {
  clampScale,
  DEFAULT_SCALE,
  MAX_SCALE,
  MIN_SCALE,
  ZOOM_STEP,
  zoomStepDown,
  zoomStepUp,
  type PreviewZoom,
} from './zoom';

interface ZoomControlsProps {
  /** The prefix of the controls' ids. */
  idPrefix: string;
  disabled: boolean;
  zoom: PreviewZoom;
}

export function ZoomControls({ idPrefix, disabled, zoom }: ZoomControlsProps) {
  const { scale, canFitWidth, onScaleChange, onFitWidth, onFitPage } = zoom;
  return (
    <div className="flex items-center">
      <IconButton
        label="Zoom out"
        icon={<ZoomOut />}
        size="sm"
        disabled={disabled || scale <= MIN_SCALE}
        onClick={() => onScaleChange(zoomStepDown(scale))}
      />
      <NumberField
        id={`${idPrefix}-zoom`}
        label="Zoom level"
        value={Math.round(scale * 100)}
        min={MIN_SCALE * 100}
        max={MAX_SCALE * 100}
        step={ZOOM_STEP * 100}
        disabled={disabled}
        onCommit={(percent) => onScaleChange(clampScale(percent / 100))}
        onStep={(direction) => onScaleChange(direction > 0 ? zoomStepUp(scale) : zoomStepDown(scale))}
        className="w-9"
      />
      <span aria-hidden className="pr-1 text-xs text-muted-foreground">
        %
      </span>
      <IconButton
        label="Zoom in"
        icon={<ZoomIn />}
        size="sm"
        disabled={disabled || scale >= MAX_SCALE}
        onClick={() => onScaleChange(zoomStepUp(scale))}
      />
      <IconButton
        label="Fit width"
        icon={<MoveHorizontal />}
        size="sm"
        disabled={disabled || !canFitWidth}
        onClick={onFitWidth}
      />
      {onFitPage && (
        <IconButton
          label="Fit page"
          icon={<MoveVertical />}
          size="sm"
          disabled={disabled || !canFitWidth}
          onClick={onFitPage}
        />
      )}
      <IconButton
        label="Reset zoom to 100%"
        icon={<RotateCcw />}
        size="sm"
        disabled={disabled || scale === DEFAULT_SCALE}
        onClick={() => onScaleChange(DEFAULT_SCALE)}
      />
    </div>
  );
}
