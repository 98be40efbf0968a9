// Recognises the application's controls.
import { resolveDialogTitle, withContext } from './context';
import { getDisplayValue, testIdOf } from './elements';
import type { AnalyticsEvent } from './engine';
import { MODE_TABLIST_TESTID } from './testIds';

/** The end of a mode tab's test id. */
const APP_MODE_SUFFIX_RE = /-(chat|design|code)$/;

/**
 * Creates an event for a click in a control that matches `selector`. `describe` adds the details for this type of
 * control.
 */
const clickIn =
  (selector: string, title: string, describe: (control: Element) => Record<string, unknown> = () => ({})) =>
  (element: Element): AnalyticsEvent | undefined => {
    const control = element.closest(selector);
    if (!control) return undefined;
    return withContext(control, {
      title,
      type: 'click',
      displayValue: getDisplayValue(control),
      testId: testIdOf(control),
      ...describe(control),
    });
  };

const modeTabClick = clickIn(`[data-testid="${MODE_TABLIST_TESTID}"] [role="tab"]`, 'Mode Tab Clicked', (tab) => ({
  mode: APP_MODE_SUFFIX_RE.exec(testIdOf(tab) ?? '')?.[1],
  displayValue: undefined,
}));

const dropdownOptionClick = clickIn(
  '[role="menuitem"], [role="option"], [data-radix-collection-item]',
  'Dropdown Option Clicked',
);

/** A native checkbox has its text in a label, and no `role` attribute. */
const checkboxClick = clickIn('[role="checkbox"], input[type="checkbox"]', 'Checkbox Clicked', (box) =>
  box instanceof HTMLInputElement
    ? { checked: String(box.checked), displayValue: getDisplayValue(box.labels?.[0]) }
    : { checked: box.getAttribute('aria-checked') },
);

const tabClick = clickIn('[role="tab"]', 'Tab Clicked', (tab) => ({ selected: tab.getAttribute('aria-selected') }));

/**
 * The address is left out, because most links are in conversations and lead to the user's files. Those links have a
 * role, but no address.
 */
const linkClick = clickIn('a[href]:not([href=""]), a[role="link"]', 'Link Clicked', (link) => ({
  isExternal: /^http/.test(link.getAttribute('href') ?? '') || link.getAttribute('target') === '_blank',
}));

const buttonClick = clickIn('button, [role="button"]', 'Button Clicked');

export const clickHeuristics = [modeTabClick, dropdownOptionClick, checkboxClick, tabClick, linkClick, buttonClick];

export function dialogMutation(node: Node, status: 'opened' | 'closed'): AnalyticsEvent | undefined {
  const dialog = node instanceof Element ? node.closest('[role="dialog"]') : null;
  if (!dialog) return undefined;
  return {
    title: `Dialog ${status}`,
    type: 'dialog',
    status,
    dialogTitle: resolveDialogTitle(dialog),
    testId: testIdOf(dialog),
  };
}

export function resolveSelectChangeEvent(element: Element): AnalyticsEvent | undefined {
  if (!(element instanceof HTMLSelectElement)) return undefined;
  return withContext(element, {
    title: 'Select Changed',
    type: 'change',
    testId: testIdOf(element),
    fieldLabel: element.getAttribute('aria-label') ?? element.getAttribute('name'),
    displayValue: getDisplayValue(element.selectedOptions[0]),
  });
}
