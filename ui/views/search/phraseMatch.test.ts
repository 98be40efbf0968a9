import { afterEach, expect, it } from 'vitest';
import { phraseRegExp } from '@/shared/utils/searchText';
import { anchorPhrases, findPhraseRange, splitWithNormalizedMatch } from './phraseMatch';

afterEach(() => document.body.replaceChildren());

it.each([
  ['<p>xfoo bar, foobar, <b>Foo</b>\n<i>bar</i></p>', 'foo bar', 'Foo\nbar'],
  ['<p>one</p><p>two</p>', 'one two', 'onetwo'],
  ['<tr><td>a</td><td>tin</td></tr>', 'tin', 'tin'],
  ['<p>to <em>\u0130stanbul</em> now</p>', 'istanbul', '\u0130stanbul'],
  ['<p>\u0130 and a cafe\u0301 there</p>', 'caf\u00e9', 'cafe\u0301'],
  ['<p>in 東京都</p>', '東京', '東京'],
  ['<p>新しいサーバーが必要</p>', 'サーバー', 'サーバー'],
  ['<p>古いｻｰﾊﾞが</p>', 'ｻｰﾊﾞ', 'ｻｰﾊﾞ'],
  ['<p>本日〆切です</p>', '〆切', '〆切'],
  ['<p>このAPIを使う</p>', 'api', 'API'],
  ['<p>웹서버가 느리다</p>', '서버', '서버'],
  ['<p>ใช้API2ที่นี่</p>', 'api2', 'API2'],
  ['<p>tokyoite</p>', 'tokyo', undefined],
  ['<p>APIs、rAPIdは</p>', 'api', undefined],
])('finds in %s the phrase %s', (html, text, found) => {
  document.body.innerHTML = html.startsWith('<tr') ? `<table>${html}</table>` : html;
  const range = findPhraseRange(document.body, [
    { text: 'not there', wholeWords: true },
    { text, wholeWords: true },
  ]);
  expect(range?.toString()).toBe(found);
});

it('splits text where a pattern matches its normalised form', () => {
  const text = 'From \u0130stanbul to a cafe\u0301.';
  expect(splitWithNormalizedMatch(text, phraseRegExp('istanbul', 'g'))).toEqual([
    'From ',
    '\u0130stanbul',
    ' to a cafe\u0301.',
  ]);
  expect(splitWithNormalizedMatch(text, phraseRegExp('caf\u00e9', 'g')).at(1)).toBe('cafe\u0301');
});

it('tries terms from the snippet first, then the snippet itself, then the other terms', () => {
  const phrasesOf = (snippet: string, matchedTerms: string[]) =>
    anchorPhrases({ snippet, matchedTerms } as Parameters<typeof anchorPhrases>[0]).map(({ text }) => text);
  expect(phrasesOf('…The  Amber\nlamp…', ['lost', 'lamp', 'amber'])).toEqual([
    'amber',
    'lamp',
    'the amber lamp',
    'lost',
  ]);
  expect(phrasesOf('…Lamp…', ['lamp'])).toEqual(['lamp']);
  expect(phrasesOf('ab', ['c'])).toEqual(['c']);
  const body = `a${'b'.repeat(101)}c`;
  expect(phrasesOf(body, [])).toEqual([body.slice(1, 101), body]);
});
