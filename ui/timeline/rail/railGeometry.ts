// Calculates where the rail's markers are, and whether the conversation is wide enough for the rail.

/** The width of the conversation's column, and of what the rail needs on either side of it. */
const RAIL_COLUMN_PX = 768;
const RAIL_TRACK_PX = 40;
const RAIL_GUTTER_PX = 4;
const RAIL_MIN_SCROLLER_PX = RAIL_COLUMN_PX + 2 * (RAIL_TRACK_PX + RAIL_GUTTER_PX);

const RAIL_MAX_GAP_PX = 8;
/** The part of the track that the markers leave free, half of it at each end. */
const RAIL_TRACK_PADDING_PX = 12;

export const railFitsInScroller = (width: number): boolean => width >= RAIL_MIN_SCROLLER_PX;

/** The distance from one marker to the next. */
export function railMarkerSpacing(count: number, track: number): number {
  if (count <= 1 || track <= 0) return RAIL_MAX_GAP_PX;
  return Math.min(RAIL_MAX_GAP_PX, Math.max(0, track - RAIL_TRACK_PADDING_PX) / (count - 1));
}

/**
 * Returns how many markers share a dash. If each marker of a dense rail had one, it would look like a second scroll
 * bar.
 */
export const railDashEvery = (gap: number): number => Math.max(1, Math.round(RAIL_MAX_GAP_PX / gap));

/** Returns the middle of each marker. Together they form a compact column in the middle of the track. */
export function railMarkerTops(count: number, track: number): number[] {
  if (track <= 0) return [];
  const gap = railMarkerSpacing(count, track);
  const first = (track - gap * (count - 1)) / 2;
  return Array.from({ length: count }, (_, index) => first + index * gap);
}
