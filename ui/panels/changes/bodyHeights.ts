// The heights of the diffs in the Changes tab. A diff that was shown before starts with the height that it had.
import { boundedLruInsert } from '../editor/boundedLru';
import { FOLDED_LINE_HEIGHT } from '../editor/CodeDiffViewer';

const MIN_ROWS = 10;
const CAP_OF_WINDOW = 0.7;
export const LOADING_BODY_HEIGHT = FOLDED_LINE_HEIGHT * MIN_ROWS;

/** A longer diff scrolls inside its own box. */
export const clampBodyHeight = (px: number): number =>
  Math.min(Math.max(px, LOADING_BODY_HEIGHT), window.innerHeight * CAP_OF_WINDOW);

const SETTLED_CACHE_MAX = 200;
const settledHeights = new Map<string, number>();

export const cachedBodyHeight = (key: string): number | undefined => settledHeights.get(key);
export const cacheBodyHeight = (key: string, height: number): void =>
  void boundedLruInsert(settledHeights, key, height, SETTLED_CACHE_MAX);

/** The FNV-1a hash of the text's 16-bit units. */
export function contentHash(text: string): number {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return hash >>> 0;
}

/**
 * Identifies one comparison in one layout, so that another comparison doesn't take over its height or scroll position.
 */
export const bodyHeightKey = (path: string, sideBySide: boolean, oldText: string, newText: string): string =>
  [
    path,
    sideBySide ? 'sbs' : 'inline',
    oldText.length,
    newText.length,
    contentHash(oldText),
    contentHash(newText),
  ].join('|');
