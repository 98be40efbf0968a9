// Links to a heading of the same text, as tables of contents have them. The headings have no ids: those would have to be
// unique on the whole page, and a reply could take one that the application uses.

/** As code hosts name a heading: `What's new?` is `whats-new`. */
const nameOf = (heading: Element): string =>
  heading.textContent
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc} -]/gu, '')
    .replaceAll(' ', '-');

export function findHeading(text: Element, name: string): Element | undefined {
  const counts = new Map<string, number>();
  return [...text.querySelectorAll('h1, h2, h3, h4, h5, h6')].find((heading) => {
    const own = nameOf(heading);
    const count = counts.get(own) ?? 0;
    counts.set(own, count + 1);
    // The second one of a name gets the number 1.
    return name.toLowerCase() === (count === 0 ? own : `${own}-${count}`);
  });
}
