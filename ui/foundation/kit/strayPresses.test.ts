import { afterEach, expect, it, vi } from 'vitest';
import { ignoreStrayPresses } from './strayPresses';

ignoreStrayPresses();
// Like the card around an answer to the agent.
document.body.dataset.request = '';
afterEach(() => {
  document.dispatchEvent(new Event('pointerdown'));
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

function add(name: string): HTMLElement {
  const element = document.body.appendChild(document.createElement(name));
  if (name === 'div') element.setAttribute('contenteditable', 'true');
  return element;
}

function press(target: Element, at: number, { key = 'Enter', repeat = false } = {}): boolean {
  const event = new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true });
  Object.defineProperty(event, 'timeStamp', { value: at });
  const counts = target.dispatchEvent(event);
  if (counts && target.matches('input'))
    target.dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertLineBreak', bubbles: true }));
  return counts;
}

it.each([
  { what: 'a second press', after: 500, counts: false },
  { what: 'a series of presses', after: 1000, inBetween: [{ at: 500 }], counts: false },
  { what: 'a key that is held down', after: 5000, repeat: true, counts: false },
  { what: 'a second press that would submit an empty answer', after: 100, next: 'textarea', counts: false },
  {
    what: 'a second press that would reopen a dialog',
    after: 100,
    inDialog: true,
    next: 'button',
    counts: false,
  },
  {
    what: 'a second press that would reopen a form',
    after: 100,
    first: 'input',
    inDialog: true,
    next: 'button',
    counts: false,
  },
  { what: 'a press after a choice in a menu', after: 200, inMenu: true, counts: true },
  { what: 'a press on the next button', after: 100, next: 'button', counts: true },
  { what: 'a press in the composer that replaces another', after: 100, first: 'div', counts: true },
  { what: 'a later press', after: 1000, counts: true },
  { what: 'a press after typing', after: 200, inBetween: [{ at: 100, key: 'a' }], counts: true },
  { what: 'a press while the first button still exists', after: 200, stays: true, counts: false },
])('lets $what reach the next element: $counts', ({ inBetween = [], first = 'button', next = 'div', ...row }) => {
  const [surface, field] = [add('section'), add(next)];
  const pressed = surface.appendChild(add(first));
  expect(press(pressed, 0)).toBe(true);
  if (row.inDialog) Object.assign(surface.dataset, { slot: 'dialog-content', state: 'closed' });
  if (row.inMenu) surface.role = 'menu';
  if (!row.stays) surface.remove();
  for (const { at, ...other } of inBetween) press(field, at, other);
  expect(press(field, row.after, { repeat: row.repeat })).toBe(row.counts);
});

it.each([
  { at: 5500, counts: false },
  { at: 9500, counts: true },
])('counts the time from when the pressed button disappears: at $at, $counts', async ({ at, counts }) => {
  const [button, field] = [add('button'), add('div')];
  press(button, 0);
  const now = vi.spyOn(performance, 'now').mockReturnValue(5000);
  button.remove();
  await Promise.resolve();
  now.mockReturnValue(9000);
  add('p');
  await Promise.resolve();
  expect(press(field, at)).toBe(counts);
});
