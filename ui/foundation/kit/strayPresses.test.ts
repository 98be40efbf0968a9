import { afterEach, expect, it } from 'vitest';
import { ignoreStrayPresses } from './strayPresses';

ignoreStrayPresses();
afterEach(() => {
  document.dispatchEvent(new Event('pointerdown'));
  document.body.replaceChildren();
});

function add(name: string): HTMLElement {
  const element = document.body.appendChild(document.createElement(name));
  if (name === 'div') element.setAttribute('contenteditable', 'true');
  return element;
}

function press(target: Element, at: number, { key = 'Enter', repeat = false } = {}): boolean {
  const event = new KeyboardEvent('keydown', { key, repeat, bubbles: true, cancelable: true });
  Object.defineProperty(event, 'timeStamp', { value: at });
  return target.dispatchEvent(event);
}

it.each([
  { what: 'a second press', after: 500, counts: false },
  { what: 'a series of presses', after: 1000, inBetween: [{ at: 500 }], counts: false },
  { what: 'a key that is held down', after: 5000, repeat: true, counts: false },
  { what: 'a press on the next button', after: 100, next: 'button', counts: true },
  { what: 'a later press', after: 1000, counts: true },
  { what: 'a press after typing', after: 200, inBetween: [{ at: 100, key: 'a' }], counts: true },
  { what: 'a press while the first button still exists', after: 200, stays: true, counts: true },
])('lets $what reach the next element: $counts', ({ after, repeat, inBetween = [], stays, next = 'div', counts }) => {
  const [button, field] = [add('button'), add(next)];
  expect(press(button, 0)).toBe(true);
  if (!stays) button.remove();
  for (const { at, ...other } of inBetween) press(field, at, other);
  expect(press(field, after, { repeat })).toBe(counts);
});
