// The zoom of all paged previews: a factor that changes in fixed steps, but can also have other values.

export const DEFAULT_SCALE = 1;
export const ZOOM_STEP = 0.25;
export const MIN_SCALE = 0.25;
export const MAX_SCALE = 5;

/** The zoom state and actions that a preview passes to its toolbar. */
export interface PreviewZoom {
  scale: number;
  /** Whether fitting is possible now. */
  canFitWidth: boolean;
  onScaleChange: (scale: number) => void;
  onFitWidth: () => void;
  /** The button only exists if this is set. */
  onFitPage?: () => void;
}

export type ScrollMode = 'continuous' | 'paged';

export const clampScale = (scale: number): number => Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale));

/** Returns the next step above the scale. */
export const zoomStepUp = (scale: number): number => clampScale((Math.floor(scale / ZOOM_STEP) + 1) * ZOOM_STEP);

/** Returns the next step below the scale. */
export const zoomStepDown = (scale: number): number => clampScale((Math.ceil(scale / ZOOM_STEP) - 1) * ZOOM_STEP);
