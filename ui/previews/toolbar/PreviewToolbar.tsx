// The bar above a paged preview: which page shows, how large, and in which mode.
import type { PreviewZoom, ScrollMode } from './zoom';

interface PreviewToolbarProps {
  /** Begins the ids of the controls. */
  idPrefix: string;
  /** What one of them is called: "page" or "slide". */
  itemLabel: string;
  current: number;
  count: number;
  disabled: boolean;
  onGoTo: (target: number) => void;
  zoom?: PreviewZoom;
  scrollMode?: ScrollMode;
  onScrollModeChange?: (mode: ScrollMode) => void;
}

export const PreviewToolbar = ({ itemLabel, current, count }: PreviewToolbarProps) => (
  <p>{`${itemLabel} ${current} / ${count}`}</p>
);
