// What the page's elements say about themselves: their text, and names made of their marks.

/** "dialogHeader" and "dialog-header" both read "Dialog Header". */
export const attrNameToDisplayName = (name: string): string =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .split(/[\s_-]+/)
    .filter(Boolean)
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');

export const testIdOf = (element: Element | null | undefined): string | undefined =>
  element?.getAttribute('data-testid') ?? undefined;

interface Budget {
  textsLeft: number;
  isOver: boolean;
}

function collectText(node: Node, budget: Budget): string {
  let text = '';
  for (const child of node.childNodes) {
    if (budget.textsLeft === 0 && !budget.isOver) {
      budget.isOver = true;
      console.error('getDisplayValue: Max elements limit reached');
    }
    if (budget.isOver) break;
    if (child instanceof Text) {
      text += `${child.data} `;
      budget.textsLeft--;
    } else if (child instanceof Element) {
      text += `${collectText(child, budget).trim()} `;
    }
  }
  return text;
}

/** The text that an element shows, of so many pieces at most. Nothing for one without any content. */
export const getDisplayValue = (node: Node | null | undefined, maxElements = 50): string | undefined =>
  node?.hasChildNodes() ? collectText(node, { textsLeft: maxElements, isOver: false }).trim() : undefined;
