import { expect, it, vi } from 'vitest';

const newPage = () => {
  vi.resetModules();
  return import('./drafts');
};

it('keeps for the next page what was typed and what was deleted, but not what a first prompt left empty', async () => {
  const page = await newPage();
  page.markDraftAuthoritative('typed', 'half a pro');
  page.markDraftAuthoritative('deleted', '');
  page.markDraftAuthoritative('sending', '');
  page.forgetStoredDraft('sending');
  expect(page.authoritativeDraft('sending')).toBe('');

  const { authoritativeDraft } = await newPage();
  expect(['typed', 'deleted', 'sending'].map(authoritativeDraft)).toEqual(['half a pro', '', undefined]);
});
