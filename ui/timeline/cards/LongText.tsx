// Plain text of any length in a box that scrolls, for example megabytes of a program's output. The text is split into
// pieces that stay the same while it grows, and the browser only lays out the visible ones and the last two: if it
// estimated the height of a piece near the end, a box that follows the end would lose it.
import type { ReactNode } from 'react';

const PIECE_CHARS = 8000;
/** The estimated size of a line in pieces that were never in view. */
const LINE_PX = 18;
const LINE_CHARS = 100;

/**
 * Every piece except the last ends at a line break. Only an extremely long line is split too, because it would block
 * the page.
 */
export function splitAtLines(text: string, size = PIECE_CHARS): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > size) {
    const reach = text.slice(start + size, start + 2 * size);
    const lineEnd = reach.indexOf('\n');
    if (lineEnd < 0 && reach.length < size) break;
    // Don't split a surrogate pair.
    let end = start + size + (lineEnd < 0 ? reach.replace(/[\uD800-\uDBFF]$/, '').length : lineEnd + 1);
    // Pieces of blanks would be empty lines, which could hide what follows.
    while (lineEnd < 0 && /[ \t]/.test(text.charAt(end))) end += 1;
    pieces.push(text.slice(start, end));
    start = end;
  }
  pieces.push(text.slice(start));
  return pieces;
}

const guessHeight = (piece: string): number =>
  Math.max(piece.split('\n').length - 1, Math.ceil(piece.length / LINE_CHARS)) * LINE_PX;

export function LongText({ children: text }: { children: string }): ReactNode {
  if (text.length <= PIECE_CHARS) return text;
  return splitAtLines(text).map((piece, index, pieces) => (
    <span
      key={index}
      // Between block elements, a copy would contain extra line breaks.
      className="inline-block w-full align-top"
      style={
        index >= pieces.length - 2
          ? undefined
          : {
              contentVisibility: 'auto',
              containIntrinsicHeight: `auto ${guessHeight(piece)}px`,
            }
      }
    >
      {piece}
    </span>
  ));
}
