// Links to a heading or another place in the same text, as in a table of contents. The places have no ids, because ids
// have to be unique on the whole page, and a reply could choose one that the application uses.
import { decodeHref } from './fileReferences';

/** An element with this attribute marks its parent as the place to which links with the same address lead. */
export const LINKED_PLACE_ATTR = 'data-linked-place';

/** Uses the same names as code hosts: `What's new?` becomes `whats-new`. */
const nameOf = (heading: Element): string =>
  heading.textContent
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\p{Pc} -]/gu, '')
    .replaceAll(' ', '-');

function findHeading(text: Element, name: string): Element | undefined {
  const counts = new Map<string, number>();
  return [...text.querySelectorAll('h1, h2, h3, h4, h5, h6')].find((heading) => {
    const own = nameOf(heading);
    const count = counts.get(own) ?? 0;
    counts.set(own, count + 1);
    // A link to the second heading with the same name ends with `-1`.
    return name.toLowerCase() === (count === 0 ? own : `${own}-${count}`);
  });
}

/** `href` begins with "#". */
export function findPlace(text: Element, href: string): Element | undefined {
  const marks = [...text.querySelectorAll(`[${LINKED_PLACE_ATTR}]`)];
  const mark = marks.find((element) => element.getAttribute(LINKED_PLACE_ATTR) === href);
  return mark?.parentElement ?? findHeading(text, decodeHref(href.slice(1)));
}
