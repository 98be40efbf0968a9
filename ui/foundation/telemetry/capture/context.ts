// Finds out where a control is: in which dialog, sidebar or tab.
import { SIDEBAR_TESTID } from './testIds';
import { type AnalyticsEvent } from './engine';
import { attrNameToDisplayName, getDisplayValue, testIdOf } from './elements';

/**
 * Undefined marks a detail that doesn't apply. The engine leaves such values out when it builds
 * the attributes.
 */
type Context = Record<string, string | undefined>;

const displayName = (testId: string | undefined) => (testId ? attrNameToDisplayName(testId) : undefined);

/** The text of the first element that `aria-labelledby` refers to. */
function labelText(element: Element): string | undefined {
  const id = element.getAttribute('aria-labelledby')?.trim().split(' ')[0];
  return id ? getDisplayValue(element.ownerDocument.getElementById(id)) : undefined;
}

/**
 * The first source with text wins: the label, then the title slot, then the first heading. An
 * empty string also falls through to the next source, which ?? would not allow.
 */
export const resolveDialogTitle = (dialog: Element): string | undefined =>
  labelText(dialog) ||
  getDisplayValue(dialog.querySelector('[data-slot="dialog-title"]')) ||
  getDisplayValue(dialog.querySelector('h1, h2, h3, h4, h5, h6'));

function resolveDialogAttributes(element: Element): Context {
  // closest starts at the element itself and gives the innermost match, so a control in nested
  // dialogs is attributed to the inner one.
  const dialog = element.closest('[role="dialog"]');
  if (!dialog) return {};
  const testId = testIdOf(dialog);
  return { dialogSysId: testId, dialogName: displayName(testId), dialogHeader: resolveDialogTitle(dialog) };
}

const resolveSidebarAttributes = (element: Element): Context =>
  element.closest(`[data-testid="${SIDEBAR_TESTID}"]`)
    ? { sidebarSysId: SIDEBAR_TESTID, sidebarName: displayName(SIDEBAR_TESTID) }
    : {};

function resolveTabAttributes(element: Element): Context {
  const panel = element.closest('[role="tabpanel"]');
  // A panel takes precedence, and the tab list is then not looked up. An empty label becomes
  // undefined so that no blank Active Tab is reported.
  if (panel) return { tabPanelSysId: testIdOf(panel), activeTab: labelText(panel) || undefined };
  // A tab list without a test id is passed over, and the search goes on to its ancestors.
  const testId = testIdOf(element.closest('[role="tablist"][data-testid]'));
  return { tabListSysId: testId, tabListName: displayName(testId) };
}

/** The test ids of the element and its ancestors, the outermost first. */
function resolveParentSysIds(element: Element): string | undefined {
  const testIds: string[] = [];
  for (let at: Element | null = element; at; at = at.parentElement) {
    const testId = testIdOf(at);
    // Adding at the front reverses the walk from the inside out: mode-tab-design is found first,
    // then mode-tablist, which gives "mode-tablist > mode-tab-design".
    if (testId) testIds.unshift(testId);
  }
  return testIds.join(' > ') || undefined;
}

const resolveContextualData = (element: Element): Context => ({
  parentSysIds: resolveParentSysIds(element),
  ...resolveDialogAttributes(element),
  ...resolveSidebarAttributes(element),
  ...resolveTabAttributes(element),
});

/**
 * The context is spread last, so it replaces properties of the event with the same name, even with
 * undefined. Heuristics must not use these names for their own details.
 */
export const withContext = (element: Element, event: AnalyticsEvent): AnalyticsEvent => ({
  ...event,
  ...resolveContextualData(element),
});
