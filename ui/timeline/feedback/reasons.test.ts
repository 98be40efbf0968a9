import { expect, it } from 'vitest';
import { buildReasonOptions, resolveFeedbackReason, SOMETHING_ELSE } from './reasons';

it('asks about the choice of the model only when it was not the user’s', () => {
  expect(buildReasonOptions('negative', true).slice(4)).toEqual(['Auto picked the wrong model', SOMETHING_ELSE]);
  expect(buildReasonOptions('negative', false).slice(4)).toEqual([SOMETHING_ELSE]);
});

it.each([
  ['nothing chosen', undefined, 'typed before', undefined],
  ['a reason of the list', 'Too slow', 'typed before', 'Too slow'],
  ['own words', SOMETHING_ELSE, `  ${'x'.repeat(299)} `, 'x'.repeat(299)],
  ['too many of them', SOMETHING_ELSE, 'x'.repeat(500), 'x'.repeat(300)],
  ['only blanks', SOMETHING_ELSE, ' \n ', undefined],
])('sends as the reason: %s', (_case, selection, details, reason) => {
  expect(resolveFeedbackReason(selection, details)).toBe(reason);
});
