import { expect, it } from 'vitest';
import { buildReasonOptions, resolveFeedbackReason, SOMETHING_ELSE } from './reasons';

it('asks about the choice of the model only if it was made automatically', () => {
  expect(buildReasonOptions('negative', true).slice(4)).toEqual(['Auto picked the wrong model', SOMETHING_ELSE]);
  expect(buildReasonOptions('negative', false).slice(4)).toEqual([SOMETHING_ELSE]);
});

it.each([
  ['nothing chosen', undefined, 'typed before', undefined],
  ['a reason from the list', 'Too slow', 'typed before', 'Too slow'],
  ['free text', SOMETHING_ELSE, `  ${'x'.repeat(299)} `, 'x'.repeat(299)],
  ['a text that is too long', SOMETHING_ELSE, 'x'.repeat(500), 'x'.repeat(300)],
  ['only whitespace', SOMETHING_ELSE, ' \n ', undefined],
])('resolves the reason to send: %s', (_case, selection, details, reason) => {
  expect(resolveFeedbackReason(selection, details)).toBe(reason);
});
