// Reads the text of the page's elements, and turns their attributes into names.
import { USER_CONTENT_SELECTOR } from './testIds';

/** For example, "dialogHeader" and "dialog-header" both become "Dialog Header". */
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
    } else if (child instanceof Element && !child.matches(USER_CONTENT_SELECTOR)) {
      text += `${collectText(child, budget).trim()} `;
    }
  }
  return text;
}

/**
 * The text of a control, from at most `maxElements` pieces. Undefined if the control is empty or contains text from the
 * user.
 */
export const getDisplayValue = (element: Element | null | undefined, maxElements = 50): string | undefined =>
  element?.hasChildNodes() && !element.closest(USER_CONTENT_SELECTOR)
    ? collectText(element, { textsLeft: maxElements, isOver: false }).trim()
    : undefined;
