/*
 * Checks that the organization is returned only if the credential is the same before and after the
 * read and, for a token, names that same organization. The account stub returns `MINE` every time,
 * so the credentials alone decide the result.
 */
import { expect, test, vi } from 'vitest';
import type { Credential } from '@/shared/types/account';
import { createCurrentOrganizationReader } from './currentOrganizationReader';

const MINE = { id: 'mine', name: 'Mine' };
const key = (key: string): Credential => ({ type: 'apiKey', key });
const token = (orgId: string): Credential => ({ type: 'oauth', token: 't', orgId });

test.each([
  [key('k'), key('k'), MINE],
  [token('mine'), token('mine'), MINE],
  [key('k'), key('other'), undefined],
  [token('mine'), undefined, undefined],
  [token('other'), token('other'), undefined],
])('with %j before the read and %j after it, returns the organization %j', async (before, after, organization) => {
  // The reader asks for the credential exactly twice, around the read.
  const current = vi.fn().mockResolvedValueOnce(before).mockResolvedValueOnce(after);
  const read = createCurrentOrganizationReader({ getCurrentOrganization: async () => MINE }, { current });
  expect(await read()).toEqual(organization);
});
