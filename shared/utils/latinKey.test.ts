import { expect, it } from 'vitest';
import { latinKey } from './latinKey';

it.each([
  ['Russian', 'Л', 'KeyK', 'k'],
  ['Arabic, where one key writes two letters', 'لا', 'KeyB', 'b'],
  ['Dvorak', 'K', 'KeyV', 'k'],
  ['French', 'a', 'KeyQ', 'a'],
  ['German', 'ß', 'Minus', 'ß'],
  ['on-screen', 'k', '', 'k'],
])('recognises the letter of a shortcut on a keyboard: %s', (_keyboard, key, code, letter) => {
  expect(latinKey({ key, code })).toBe(letter);
});
