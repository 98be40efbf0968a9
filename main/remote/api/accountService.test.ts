/*
 * Runs the real service, client and caches against scripted API responses, so that parsing,
 * request order and caching are tested together. `account` wires them up and returns the handles
 * by which a test changes the credential and counts requests. The caches and the client share one
 * credential source, so a change of `signedIn.credential` affects both at once.
 */
import { expect, test, vi } from 'vitest';
import type { Credential } from '@/shared/types/account';
import { AccountClient } from './accountClient';
import { AccountService } from './accountService';
import { NorvexApiError } from './norvexApiError';
import { PerCredentialCache } from './perCredentialCache';

const KEY: Credential = { type: 'apiKey', key: 'k' };
const TOKEN: Credential = { type: 'oauth', token: 't', orgId: 'mine' };
const ME = { id: 'u', email: 'e', name: 'n' };

/**
 * `answers` is consumed in request order, by reads and sends alike. An `Error` among them makes
 * that request reject.
 */
function account(credential: Credential, ...answers: unknown[]) {
  // A holder object, because the source reads the credential on each call and tests replace it
  // midway.
  const signedIn = { credential };
  const credentials = { source: 'test', current: async () => signedIn.credential };
  const ask = vi.fn(async (_path: string) => {
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const onProfileResolved = vi.fn();
  const service = new AccountService({
    profileCache: new PerCredentialCache(credentials),
    orgCache: new PerCredentialCache(credentials),
    client: new AccountClient({ readJson: ask, sendJson: ask }, credentials),
    onProfileResolved,
  });
  return { service, signedIn, ask, onProfileResolved };
}

// In the first row the empty email gives way to the username, and the invalid name becomes ''.
// Without an id, or without both email and username, there is no profile.
test.each([
  [
    { id: 'u', email: '', username: 'robin', name: 7 },
    { id: 'u', email: 'robin', name: '' },
  ],
  [{ id: 'u', name: 'n' }, undefined],
  [{ email: 'e' }, undefined],
  [[], undefined],
])('reads the response %j as the profile %j', async (answer, profile) => {
  expect(await account(KEY, answer).service.getProfile()).toEqual(profile);
});

const mine = { id: 'mine', name: 'Mine' };
// In the second row the first match has no name, and the complete row after it is not used
// instead.
test.each<[Credential, unknown[], unknown]>([
  [TOKEN, [{ organizations: [null, { id: 'other', name: 'Other' }, { ...mine, more: 1 }] }], mine],
  [TOKEN, [{ organizations: [{ id: 'mine' }, mine] }], undefined],
  [TOKEN, [{ organizations: {} }], undefined],
  [KEY, [{ organizationId: 'a/b' }, mine], mine],
  [KEY, [{}], undefined],
])('reads the organization for %j from the responses %j: %j', async (credential, answers, organization) => {
  const { service, ask } = account(credential, ...answers);
  expect(await service.getCurrentOrganization()).toEqual(organization);
  // A token needs one request. A key needs a second one only once its verification has named an
  // organization.
  expect(ask).toHaveBeenCalledTimes(answers.length);
  if (answers.length > 1) expect(ask).toHaveBeenLastCalledWith('/v1/organizations/a%2Fb');
});

test('reads a profile once for each credential, and never caches a failure', async () => {
  const down = new NorvexApiError('unreachable', 'down');
  const { service, signedIn, ask, onProfileResolved } = account(TOKEN, down, ME, { ...ME, id: 'other' });
  expect(await service.getProfile()).toBeUndefined();
  // The failure before was not cached, so this reads again, and the two simultaneous calls share
  // one request.
  expect(await Promise.all([service.getProfile(), service.getProfile()])).toEqual([ME, ME]);
  // A different region alone doesn't make it another credential for the cache. The count stays at
  // 2 requests: the failure and the first success.
  signedIn.credential = { ...TOKEN, region: 'eu' };
  expect(await service.getProfile()).toEqual(ME);
  expect([ask.mock.calls.length, onProfileResolved.mock.calls.length]).toEqual([2, 1]);

  signedIn.credential = { ...TOKEN, orgId: 'other' };
  expect(await service.getProfile()).toMatchObject({ id: 'other' });
  expect(onProfileResolved).toHaveBeenCalledTimes(2);
});

test('doesn’t cache a profile if the credential changes while it is read', async () => {
  const { service, signedIn, ask } = account(KEY, { ...ME, id: 'next' });
  // Replaces only the first request and leaves the scripted answer for the second. The caller
  // still gets the profile that was read, but the next call must ask again.
  ask.mockImplementationOnce(async () => {
    signedIn.credential = TOKEN;
    return ME;
  });
  expect(await service.getProfile()).toEqual(ME);
  expect(await service.getProfile()).toMatchObject({ id: 'next' });
});
