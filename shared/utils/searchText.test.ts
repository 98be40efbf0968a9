import { describe, expect, it } from 'vitest';
import { makeSnippet, normalizeSearchText, phraseRegExp } from './searchText';

it.each([
  ["l'écluse", 'À L’ÉCLUSE'],
  ['don’t', "I don't"],
  ['فواتير', 'كل الفواتير'],
  ['סכום', 'את הסכום'],
  ['ışık', 'IŞIK'],
])('finds %j in %j', (typed, text) => expect(phraseRegExp(typed).test(normalizeSearchText(text))).toBe(true));

describe('a snippet', () => {
  const snippet = (text: string, ...terms: string[]) =>
    makeSnippet(
      text,
      terms.map((term) => phraseRegExp(term, 'i')),
    );
  const words = (count: number) => 'word '.repeat(count);

  it('is a single line around the first matching term, cut between words', () => {
    expect(snippet('A short\n\n  text ', 'short')).toBe('A short text');
    expect(snippet(`ship ${words(50)}the old\nharbour ${words(50)}`, 'crane', 'old harbour', 'ship')).toBe(
      `…${words(7)}the old harbour ${words(18)}word…`,
    );
    expect(snippet(words(50))).toBe(`${words(20).trim()}…`);
  });

  it.each([
    ['Type **go on** or `npm test`.', 'Type go on or npm test.'],
    ['## **Go** on\n\n*Now* or **`later`**!', 'Go on Now or later!'],
    [
      'Go on:\n\n| Crane | Lifts |\n|---|---:|\n| **Old** | 86 |\n| New | 7 |',
      'Go on: | Crane | Lifts | Old | 86 | New | 7 |',
    ],
    ['**Go on**: 这是**重点**内容', 'Go on: 这是重点内容'],
    ['Go on with snake_case_names, __init__.py and ~/_a_/b', undefined],
    ['Go on: 2 * 3 * 4, 2**3**4, f(*a, **b), SELECT * or count(*)', undefined],
    ['Go on with **/dist/**, src/*/a/*.ts, *.md and lib/*', undefined],
    ['Go on: ``` f(**a**) `b` # c ```', undefined],
    ['\uFFFF Go on \uFFFF and on', 'Go on and on'],
  ])('shows the text of "%s" without Markdown', (text, shown = text) => {
    for (const terms of [[], ['go on'], ['on'], ['npm']]) expect(snippet(text, ...terms)).toBe(shown);
  });

  it('contains the term, whichever characters come before it', () => {
    for (const before of ['e\u0301', 'İ', 'i\u0307', '\u0958', '😀', '京']) {
      const found = snippet(`${before.repeat(333)} (Harbour) ${before.repeat(333)}`, 'harbour');
      expect(found).toMatch(/^….* \(Harbour\) .*…$/u);
      expect(found.length).toBeLessThan(160);
      expect(found).toBe(found.replace(/\p{Surrogate}/gu, ''));
    }
  });
});
