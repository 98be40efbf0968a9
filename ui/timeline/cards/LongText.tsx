// Text of any length, letter by letter, in a box that scrolls. It is cut at line ends into pieces that stay the same
// while the text grows, and the browser lays out only those in view: the output of a talkative program may be megabytes.
import type { ReactNode } from 'react';

const PIECE_CHARS = 8000;
/** Of the small monospaced text; a guess for pieces that were never in view. */
const LINE_PX = 18;

/** Each piece but the last ends with the line break. */
export function splitAtLines(text: string, size = PIECE_CHARS): string[] {
  const pieces: string[] = [];
  let start = 0;
  while (text.length - start > size) {
    const lineEnd = text.indexOf('\n', start + size);
    if (lineEnd < 0) break;
    pieces.push(text.slice(start, lineEnd + 1));
    start = lineEnd + 1;
  }
  pieces.push(text.slice(start));
  return pieces;
}

export function LongText({ children: text }: { children: string }): ReactNode {
  if (text.length <= PIECE_CHARS) return text;
  return splitAtLines(text).map((piece, index, pieces) => (
    <span
      key={index}
      className="block"
      style={
        index === pieces.length - 1
          ? undefined
          : {
              contentVisibility: 'auto',
              containIntrinsicHeight: `auto ${(piece.split('\n').length - 1) * LINE_PX}px`,
            }
      }
    >
      {piece}
    </span>
  ));
}
