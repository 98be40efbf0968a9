import { beforeEach, expect, it } from 'vitest';
import { imageReferenceTag } from '@/shared/utils/imageReferences';
import { loaded, testSession } from '@/ui/foundation/session/testing/testSession';
import { previewLine, promptReplyDetail, PromptTitles } from './promptTitles';
import { railFitsInScroller, railMarkerTops } from './railGeometry';

let test: ReturnType<typeof testSession>;
beforeEach(() => {
  test = testSession();
});

it('places the markers as a column in the middle, closer together if the track is short', () => {
  expect(railMarkerTops(3, 300)).toEqual([142, 150, 158]);
  const dense = railMarkerTops(20, 100);
  expect([dense[0], dense[19]]).toEqual([6, expect.closeTo(94)]);
  expect(railMarkerTops(3, 12)).toEqual([6, 6, 6]);
  expect(railMarkerTops(3, 0)).toEqual([]);
  expect([855, 856].map(railFitsInScroller)).toEqual([false, true]);
});

it.each([
  ['one line', '  a\n\n b\t', 3, 'a b'],
  ['as long as allowed', 'abcde', 5, 'abcde'],
  ['too long', 'abcdef', 5, 'abcd…'],
  ['cut after a space', 'abc def', 5, 'abc…'],
  ['characters of many code units', '👩‍👩‍👧‍👦'.repeat(5), 5, '👩‍👩‍👧‍👦'.repeat(5)],
  ['too many such characters', '👩‍👩‍👧‍👦'.repeat(6), 5, `${'👩‍👩‍👧‍👦'.repeat(4)}…`],
])('previews text: %s', (_case, text, max, line) => {
  expect(previewLine(text, max)).toBe(line);
});

it('names each prompt, and keeps the list while a reply streams', () => {
  test.emit(loaded([{ type: 'user', messageId: 'u1', content: `Like ${imageReferenceTag(1)}` }]));
  test.actions.addUserMessage(test.id, ' ');
  const titles = new PromptTitles();
  const prompts = titles.of(test.session());
  expect(prompts.map(({ title }) => title)).toEqual(['Like Image #1', 'Prompt with attachments only']);
  test.emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'a1', token: 'Hello' });
  expect(titles.of(test.session())).toBe(prompts);
  test.actions.addUserMessage(test.id, 'Third');
  expect(titles.of(test.session()).map(({ title }) => title)).toContain('Third');
});

it('quotes the last non-empty reply to a prompt', () => {
  const reply = (messageId: string, content: string) => ({ type: 'assistant', messageId, content }) as const;
  test.emit(
    loaded([
      { type: 'user', messageId: 'u1', content: 'First' },
      reply('a1', 'Wait.'),
      reply('a2', 'Done.\nAll of it.'),
      reply('a3', ' \n'),
      { type: 'user', messageId: 'u2', content: 'Second' },
      reply('a4', ''),
    ]),
  );
  expect(['u1', 'u2', 'gone'].map((id) => promptReplyDetail(test.session(), id) || undefined)).toEqual([
    'Done. All of it.',
    undefined,
    undefined,
  ]);
});
