import { expect, it } from 'vitest';
import { showInvisibleCharacters } from './invisibleCharacters';

it.each([
  ['blank characters', 'a\u00a0\u2028\u2800\u3164b', 'a\\u00a0\\u2028\\u2800\\u3164b'],
  ['marks without a width', 'a\u202e\u200b\u034f\u180e\ufeffb', 'a\\u202e\\u200b\\u034f\\u180e\\ufeffb'],
  ['control characters', 'a\rb\b\x1b[8m\x9b', 'a\\u000db\\u0008\\u001b[8m\\u009b'],
  ['characters beyond U+FFFF', 'a\u{e0072}\u{e0100}', 'a\\u{e0072}\\u{e0100}'],
  ['unassigned characters, which some fonts leave blank', 'a\ufb37b', 'a\\ufb37b'],
  [
    'spaces that a shell reads as a part of a word',
    'ls\u00a0#; «\u00a0#; test a\u00a0!=a; exit\u00a01; rm a',
    'ls\\u00a0#; «\\u00a0#; test a\\u00a0!=a; exit\\u00a01; rm a',
  ],
  [
    'all but one of a row that ordinary text has one of',
    'Ah\u00a0\u00a0! ❤\ufe0f\ufe0f',
    'Ah\\u00a0\u00a0! ❤\ufe0f\\ufe0f',
  ],
])('shows %s', (_name, text, shown) => {
  expect(showInvisibleCharacters(text)).toBe(shown);
});

it.each([
  ['code', 'if (a) {\r\n\tb();\n}\r'],
  ['emoji', '👨‍👩‍👧‍👦 👩🏽‍🚀 ❤️ 1️⃣ 🏴󠁧󠁢󠁳󠁣󠁴󠁿'],
  ['Persian, Hindi and Mongolian', 'می‌خواهم क्‍ष ᠬᠠᠷ\u180eᠠ\u202fᠤᠨ'],
  ['French', '«\u00a0Où\u202f?\u00a0» M.\u00a0B\u00a0– 10\u202f000\u00a0€'],
  ['German and Russian', 'z.\u00a0B. §\u00a05, 25\u00a0°C, в\u00a0дом'],
  ['names of screenshots', 'Screenshot 2026-01-02 at 3.04.05\u202fPM.png'],
  ['Japanese', 'こんにちは！　元気 葛\u{e0100}城'],
])('leaves ordinary %s as it is', (_name, text) => {
  expect(showInvisibleCharacters(text)).toBe(text);
});
