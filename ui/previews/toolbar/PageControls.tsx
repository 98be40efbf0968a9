// Controls for the current page of a preview: back, forward, and a field for its number.
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { NumberField } from './NumberField';

export interface PageControlsProps {
  /** The prefix of the controls' ids. */
  idPrefix: string;
  /** The name of one item: "page" or "slide". */
  itemLabel: string;
  current: number;
  count: number;
  disabled: boolean;
  /** The arrow keys in the field may also request a page before the first or after the last one. */
  onGoTo: (target: number) => void;
}

export const PageControls = ({ idPrefix, itemLabel, current, count, disabled, onGoTo }: PageControlsProps) => (
  <div className="flex items-center">
    <IconButton
      label={`Previous ${itemLabel}`}
      icon={<ChevronLeft />}
      size="sm"
      disabled={disabled || current <= 1}
      onClick={() => onGoTo(current - 1)}
    />
    <NumberField
      id={`${idPrefix}-number`}
      label={`${itemLabel} number`}
      value={current}
      min={1}
      max={count || 1}
      disabled={disabled}
      onCommit={(target) => {
        if (target >= 1 && target <= count) onGoTo(target);
      }}
      onStep={(direction) => onGoTo(current + direction)}
      className="w-10"
    />
    <span className="px-1 text-xs whitespace-nowrap text-muted-foreground">{`/ ${count}`}</span>
    <IconButton
      label={`Next ${itemLabel}`}
      icon={<ChevronRight />}
      size="sm"
      disabled={disabled || current >= count}
      onClick={() => onGoTo(current + 1)}
    />
  </div>
);
