// A list item in a Markdown file. In a converted document, an item can have its own label, such as "1.1" or "a)".
import type { Element, ElementContent } from 'hast';
import type { ComponentProps } from 'react';

/** A link to this address contains the label of the item that begins with it. */
export const ITEM_LABEL_URL = '#:label';

const isLabel = (node: ElementContent | undefined): boolean =>
  node?.type === 'element' && node.properties.href === ITEM_LABEL_URL;

/** The label may be in the item's first paragraph. */
function hasLabel({ children }: Element): boolean {
  const first = children.find((child) => child.type === 'element');
  return isLabel(first) || isLabel(first?.children[0]);
}

/** Not an `li` if it has a label: word processors would add a number to it after pasting, whatever its style says. */
export const PreviewListItem = ({ node, ...attributes }: ComponentProps<'li'> & { node?: Element }) =>
  node && hasLabel(node) ? <div role="listitem">{attributes.children}</div> : <li {...attributes} />;
