// Text of any length, letter by letter, in a box that scrolls. It is cut into pieces that stay the same while the text
// grows, and the browser lays out only those in view: the output of a talkative program may be megabytes.
import type { ReactNode } from 'react';

const PIECE_CHARS = 8000;
/** Of the small monospaced text; a guess for pieces that were never in view. */
const LINE_PX = 18;
const LINE_CHARS = 100;

/** Each piece but the last ends with the line break, or inside an endless line, which would hold the page. */
export function splitAtLines(text: string, size = PIECE_CHARS): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > size) {
    const reach = text.slice(start + size, start + 2 * size);
    const lineEnd = reach.indexOf('\n');
    if (lineEnd < 0 && reach.length < size) break;
    // Not between the two halves of a character.
    const end = start + size + (lineEnd < 0 ? reach.replace(/[\uD800-\uDBFF]$/, '').length : lineEnd + 1);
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
      // Between blocks, a copy would get a line break.
      className="inline-block w-full align-top"
      style={
        index === pieces.length - 1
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
