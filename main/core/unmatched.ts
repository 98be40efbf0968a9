/** Returns the texts that aren't in `others`. A text that occurs twice must also be there twice. */
export function unmatched(texts: readonly string[], others: readonly string[]): string[] {
  const rest = [...others];
  return texts.filter((text) => {
    const place = rest.indexOf(text);
    if (place >= 0) rest.splice(place, 1);
    return place < 0;
  });
}
