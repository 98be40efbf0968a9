// The number or letter before a list item, as word processors show it. Markdown has only bullets and numbers like "1.".
import type { DocList } from './documentModel';

/** After "z" come "aa", "bb" and "cc", as in word processors. */
const letters = (value: number): string => String.fromCharCode(97 + ((value - 1) % 26)).repeat(Math.ceil(value / 26));

const ROMAN = Object.entries({ c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 });

function roman(value: number): string {
  const next = ROMAN.find(([, worth]) => worth <= value);
  return next ? next[0] + roman(value - next[1]) : '';
}

const NUMERALS: Readonly<Record<string, (value: number) => string>> = {
  lowerAlpha: letters,
  upperAlpha: (value) => letters(value).toUpperCase(),
  lowerRoman: roman,
  upperRoman: (value) => roman(value).toUpperCase(),
};
/** A list may begin with any number, but nobody reads longer numerals. */
const MAX_NUMERAL = 399;

/** Returns undefined if Markdown shows the same label by itself. */
export function itemLabel({ marker, start = 1, items }: DocList, index: number): string | undefined {
  const { blocks, markerLabel } = items[index]!;
  // The item isn't in the document, and only indents the list in it.
  if (marker === 'bullet' && blocks[0]?.kind === 'list') return '';
  if (markerLabel) return markerLabel;
  const value = start + index;
  const numeral = NUMERALS[marker];
  return numeral && `${value > 0 && value <= MAX_NUMERAL ? numeral(value) : value}.`;
}
