// The zoom that paged previews share: a factor, stepped on a grid, and free in between.

export const DEFAULT_SCALE = 1;
export const ZOOM_STEP = 0.25;
export const MIN_SCALE = 0.25;
export const MAX_SCALE = 5;

/** What the owner of a preview hands to its toolbar. */
export interface PreviewZoom {
  scale: number;
  /** Fitting is possible now. */
  canFitWidth: boolean;
  onScaleChange: (scale: number) => void;
  onFitWidth: () => void;
  /** Without it there is no such button. */
  onFitPage?: () => void;
}

export type ScrollMode = 'continuous' | 'paged';

export const clampScale = (scale: number): number => Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale));

/** The first step above the scale. */
export const zoomStepUp = (scale: number): number => clampScale((Math.floor(scale / ZOOM_STEP) + 1) * ZOOM_STEP);

/** The first step below the scale. */
export const zoomStepDown = (scale: number): number => clampScale((Math.ceil(scale / ZOOM_STEP) - 1) * ZOOM_STEP);
