// Shortens text without splitting an emoji or another character that consists of several code units.

/** Created at the first use, because that takes several milliseconds. */
let characters: Intl.Segmenter | undefined;

/** The beginning of the text, with at most `max` code units. */
export function beginningOf(text: string, max: number): string {
  if (text.length <= max) return text;
  characters ??= new Intl.Segmenter();
  // The character at the limit decides where to cut. It may begin with two code units.
  const { index } = characters.segment(text.slice(0, max + 2)).containing(max)!;
  return text.slice(0, index || max);
}

export const truncate = (text: string, max: number): string =>
  text.length > max ? `${beginningOf(text, max)}…` : text;
