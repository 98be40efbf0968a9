/*
 * Tests which credential source wins, and when a single sign-on credential is loaded, cached or
 * dropped. The precedence test goes through the assembled services with a real settings file and a
 * stubbed variable. The others drive `ssoCredentialSource` directly, under a fake clock that
 * starts at 0, and settle each load by hand, so that expiry times can be checked to the
 * millisecond.
 */
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import type { SsoCredential } from '@/shared/acp/results';
import { useTempDir } from '@/test/support/tempDir';
import { ssoCredentialSource } from './credentialSources';
import { createNorvexApiServices } from './norvexApiServices';

const dir = useTempDir();
const exported = (credential: string, expiresAt: number): SsoCredential => ({
  credential,
  orgId: 'org',
  expiry: new Date(expiresAt).toISOString(),
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
});

// Blank values count as missing and the others are trimmed. In the file, `api_key` precedes
// `apiKey` unless it is blank or not a string. Broken JSON and `null` fall through to single
// sign-on.
test.each([
  [' env ', '{"apiKey":"file"}', { key: 'env' }],
  ['  ', '{"api_key":"first","apiKey":"second"}', { key: 'first' }],
  ['', '{"api_key":" ","apiKey":" second "}', { key: 'second' }],
  ['', '{"api_key":7,"apiKey":"second"}', { key: 'second' }],
  ['', '{"apiKey":', { token: 'sso' }],
  ['', 'null', { token: 'sso' }],
])('with the variable %j and the settings %s, uses the credential %j', async (variable, settings, expected) => {
  const file = path.join(dir(), 'config.json');
  fs.writeFileSync(file, settings);
  vi.stubEnv('VEXEL_API_KEY', variable);
  // This credential has expired already. It is still returned, because the expiry only limits how
  // long a result is cached.
  const { credentials } = createNorvexApiServices({ paths: { cliConfigFile: () => file } }, async () =>
    exported('sso', 0),
  );
  expect(await credentials.current()).toMatchObject(expected);
});

describe('the single sign-on credential', () => {
  function source() {
    // Must come before the source is created, because its default clock is the `Date.now` of that
    // moment.
    vi.useFakeTimers({ now: 0 });
    // Gets one entry for each call of `load`, so its length is the number of loads.
    const loads: { resolve(credential: SsoCredential): void; reject(error: Error): void }[] = [];
    return { loads, sso: ssoCredentialSource(() => new Promise((resolve, reject) => loads.push({ resolve, reject }))) };
  }

  test('is loaded once for simultaneous calls, and cached until a minute before it expires', async () => {
    const { sso, loads } = source();
    const both = Promise.all([sso.current(), sso.current()]);
    // The entry exists already, because `current` calls `load` before it first waits. The result
    // is cached until 100,000 − 60,000 = 40,000 ms.
    loads[0]!.resolve(exported('a', 100_000));
    expect(await both).toMatchObject([{ token: 'a' }, { token: 'a' }]);
    vi.setSystemTime(39_999);
    expect(await sso.current()).toMatchObject({ token: 'a' });
    // The limit itself is outside the cached period.
    vi.setSystemTime(40_000);
    void sso.current();
    expect(loads).toHaveLength(2);
  });

  test.each(['fails', 'is never answered'])('is not requested again for 15 s if a load %s', async (how) => {
    const { sso, loads } = source();
    const first = sso.current();
    // Runs the clock to the deadline of the load. The 15 s count from the moment of failure, so
    // here they begin at 10,000 ms and not at 0.
    if (how === 'fails') loads[0]!.reject(new Error('nobody is signed in'));
    else await vi.runAllTimersAsync();
    expect(await first).toBeUndefined();
    vi.advanceTimersByTime(14_999);
    expect(await sso.current()).toBeUndefined();
    expect(loads).toHaveLength(1);
    vi.advanceTimersByTime(1);
    void sso.current();
    expect(loads).toHaveLength(2);
  });

  test.each(['succeeds', 'fails'])('doesn’t cache the result of a load that %s after an invalidation', async (how) => {
    const { sso, loads } = source();
    const overtaken = sso.current();
    // The load is still pending, so its result comes from before the invalidation.
    sso.invalidate();
    if (how === 'fails') loads[0]!.reject(new Error('nobody is signed in'));
    else loads[0]!.resolve(exported('old', 1_000_000));
    // Wait for the old load first, because until it settles further calls join it instead of
    // starting another.
    await overtaken;
    void sso.current();
    expect(loads).toHaveLength(2);
  });
});
