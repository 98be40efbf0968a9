// Which events the capture engine creates for the page's controls.
import { afterEach, beforeEach, expect, it } from 'vitest';
import { initRendererAnalytics } from './appCapture';
import { addListener, type Attributes, watchBody, watchElements, watchOnClicks } from './engine';
import { resolveSelectChangeEvent } from './heuristics';

let events: [title: string, attributes: Attributes][];
let stops: (() => void)[];

beforeEach(() => {
  // A fresh list for each test, assigned before the listener is added, because the listener pushes
  // to whatever list the variable holds.
  events = [];
  initRendererAnalytics();
  // The test listener is required: without one, the engine returns before it looks at a click, a
  // change or a dialog.
  stops = [
    addListener('test', (...event) => events.push(event)),
    watchOnClicks(document.body),
    watchBody(document.body),
    watchElements(document, 'change', resolveSelectChangeEvent),
  ];
});
afterEach(() => {
  // Stops come before the body is emptied, so that dialogs removed by the cleanup are not reported
  // as closed.
  stops.forEach((stop) => stop());
  document.body.replaceChildren();
});

function click(html: string): void {
  document.body.innerHTML = html;
  // The click is handled synchronously, so its event is in the list when this returns. A native
  // checkbox changes its state before listeners run, which is why the unchecked box is expected as
  // checked.
  document.querySelector<HTMLElement>('#at')!.click();
}

/**
 * Each element holds one piece of text. With 51 of them, getDisplayValue uses up its limit of 50
 * and stops at the last, so 50 letters separated by spaces remain.
 */
const many = (count: number) => '<i>x</i>'.repeat(count);

// Several cases match more than one selector, so they also fix the order of clickHeuristics: a
// mode tab is also a tab, and the menu item is also a button. Pieces of text are joined with a
// space, so "Save" and "it" become "Save it".
it.each([
  [
    'a mode tab rather than an ordinary tab',
    '<div role="tablist" data-testid="mode-tablist"><b role="tab" data-testid="mode-tab-design"><i id="at">Design</i></b></div>',
    'Mode Tab Clicked',
    { Mode: 'design', 'Tab List Name': 'Mode Tablist', 'Parent Sys Ids': 'mode-tablist > mode-tab-design' },
  ],
  [
    'a menu item rather than a button',
    '<button role="menuitem" id="at">Rename</button>',
    'Dropdown Option Clicked',
    { 'Display Value': 'Rename' },
  ],
  [
    'a partly checked box',
    '<b role="checkbox" aria-checked="mixed" id="at">All</b>',
    'Checkbox Clicked',
    { Checked: 'mixed' },
  ],
  [
    'a native box with its label',
    '<label>Logs <input type="checkbox" id="at"></label>',
    'Checkbox Clicked',
    { Checked: 'true', 'Display Value': 'Logs' },
  ],
  ['an external link', '<a href="https://a.example" id="at">Go</a>', 'Link Clicked', { 'Is External': 'Yes' }],
  ['an internal link', '<a href="#x" id="at">Go</a>', 'Link Clicked', { 'Is External': 'No' }],
  ['an anchor without an address in a button', '<button><a id="at">Go</a></button>', 'Button Clicked', {}],
  [
    'a button in a dialog',
    '<div role="dialog" data-testid="rename-chat"><h2>Rename chat</h2><button data-testid="ok"><i id="at">Save</i>it</button></div>',
    'Button Clicked',
    { 'Dialog Name': 'Rename Chat', 'Dialog Header': 'Rename chat', 'Display Value': 'Save it', 'Test Id': 'ok' },
  ],
  [
    'a button beside text from the user',
    '<button id="at">Open <b data-user-content>The plan</b></button>',
    'Button Clicked',
    { 'Display Value': 'Open' },
  ],
  ['long text', `<button id="at">${many(51)}</button>`, 'Button Clicked', { 'Display Value': 'x '.repeat(50).trim() }],
])('reports %s', (_case, html, title, attributes) => {
  click(html);
  // Attributes that a case doesn't name are ignored, so the empty object checks only the title and
  // the common attributes.
  expect(events.slice(0, 1)).toEqual([
    [title, expect.objectContaining({ 'Event Type': 'Click', 'App Mode': 'chat', ...attributes })],
  ]);
});

it('reports chosen options, but no other clicks or changes', () => {
  click('<p id="at">Text</p>');
  click('<a id="at">No address</a>');
  document.body.innerHTML =
    '<input><select aria-label="Size"><option>S</option><option selected>Large</option></select>';
  // Both fields send a change, but resolveSelectChangeEvent returns nothing for the input, so one
  // event is expected.
  for (const field of document.body.children) field.dispatchEvent(new Event('change', { bubbles: true }));
  expect(events).toEqual([
    ['Select Changed', expect.objectContaining({ 'Field Label': 'Size', 'Display Value': 'Large' })],
  ]);
});

// The label refers to "t x", of which only the first id counts, so the title is "Settings" and not
// the heading "General". The dialog inside main stays unreported because the observer watches
// direct children only.
it('reports dialogs that are direct children of the body', async () => {
  document.body.innerHTML =
    '<main></main><div role="dialog" aria-labelledby="t x"><b id="t">Settings</b><h1>General</h1></div>';
  document.querySelector('main')!.innerHTML = '<div role="dialog">Deeper</div>';
  // Mutations are delivered later, hence the polling. The dialog must stay until the first event
  // has arrived, because its label is looked up in the document at that time.
  await expect.poll(() => events).toHaveLength(1);
  document.querySelector('body > [role="dialog"]')!.remove();
  await expect.poll(() => events).toHaveLength(2);
  expect(events).toMatchObject([
    ['Dialog opened', { Status: 'opened', 'Dialog Title': 'Settings' }],
    ['Dialog closed', { Status: 'closed' }],
  ]);
});
