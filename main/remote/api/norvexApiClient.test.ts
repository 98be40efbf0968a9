/*
 * Tests how the API client sends credentials, retries and classifies failures. The first tests use
 * a scripted transport, which records each request and needs no network. The last group uses the
 * default transport against a local API double, because timeouts, broken bodies, redirects and
 * invalid headers only show their effect over real HTTP.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { ORGANIZATION_HEADER, REGION_API_BASE_URLS } from '@/shared/constants/build';
import type { Credential } from '@/shared/types/account';
import type { RouteScript } from '@/test/doubles/api/script';
import { type ApiDouble, startApi } from '@/test/doubles/api/start';
import { useTempDir } from '@/test/support/tempDir';
import type { HttpRequest } from './httpTransport';
import { NorvexApiClient, redactQuerySecrets } from './norvexApiClient';
import type { NorvexApiError } from './norvexApiError';
import { apiBaseUrlForCredential } from './regions';

const key = (text = 'k'): Credential => ({ type: 'apiKey', key: text });
const token = (text: string, region?: string, orgId = 'org'): Credential => ({
  type: 'oauth',
  token: text,
  orgId,
  region,
});

afterEach(() => vi.unstubAllEnvs());

/** Each invalidation switches to the next credential. The transport returns the given statuses in order. */
function scripted(credentials: (Credential | undefined)[], statuses: number[]) {
  const sent: ({ url: string } & HttpRequest)[] = [];
  // The head of `credentials` is the current one, and an invalidation removes it. The array passed
  // in is changed.
  const client = new NorvexApiClient({
    credentials: { source: 'test', current: async () => credentials[0], invalidate: () => void credentials.shift() },
    transport: async (url, request) => {
      // `push` returns the new length, so the index is that of the request just recorded.
      const status = statuses[sent.push({ url, ...request }) - 1]!;
      // The body repeats the status, so a test can tell which response the client returned.
      return { ok: status < 300, status, json: async () => ({ status }), text: async () => '' };
    },
  });
  return { client, sent };
}

test('retries a rejected token once with a new one, in the region of the new token', async () => {
  // The second token has an untidy region and an empty organization id. The retry must go to the
  // EU address and omit the organization header, rather than reuse the URL or headers of the first
  // attempt.
  const { client, sent } = scripted([token('old'), token('new', ' EU ', '')], [401, 200]);
  expect(await client.sendJson('/v1/things?a=1', 'POST', { b: 2 })).toEqual({ status: 200 });
  const json = { Accept: 'application/json', 'Content-Type': 'application/json' };
  expect(sent.map(({ url, headers, body }) => [url, headers, body])).toEqual([
    [
      `${REGION_API_BASE_URLS.us}/v1/things?a=1`,
      { Authorization: 'Bearer old', [ORGANIZATION_HEADER]: 'org', ...json },
      '{"b":2}',
    ],
    [`${REGION_API_BASE_URLS.eu}/v1/things?a=1`, { Authorization: 'Bearer new', ...json }, '{"b":2}'],
  ]);
});

// The statuses also set the number of requests expected, so an empty list means failure before
// anything is sent. A rejected key is not retried although another one is available. A token is
// retried once at most, only after a 401, and only if the new token differs: with three tokens,
// the third stays unused.
test.each<[string, (Credential | undefined)[], number[], string, string, string?]>([
  ['no credential', [undefined], [], 'missing-api-key', 'Log in to Vexel'],
  ['an empty key', [key('')], [], 'missing-api-key', 'Log in to Vexel'],
  ['a rejected key', [key(), key('other')], [401], 'auth', 'Check the API key'],
  ['the same token again', [token('a'), token('a')], [401], 'auth', 'sign in again'],
  ['a second rejection', [token('a'), token('b'), token('c')], [401, 401], 'auth', 'sign in again'],
  ['a forbidden token', [token('a'), token('b')], [403], 'auth', 'HTTP 403'],
  ['a failing server', [key()], [500], 'http', 'HTTP 500'],
  ['a path to another host', [key()], [], 'invalid-response', 'to https://evil.example.', '//evil.example/v1'],
])('fails for %s', async (_name, credentials, statuses, kind, words, path = '/v1/me') => {
  const { client, sent } = scripted(credentials, statuses);
  await expect(client.readJson(path)).rejects.toMatchObject({ kind, message: expect.stringContaining(words) });
  expect(sent).toHaveLength(statuses.length);
});

// The test address replaces the regional one only if its host is exactly the loopback address. The
// second merely begins like it, and in the third the host is the part after the `@`. Those fall
// back to the region of the credential. A trailing slash is dropped.
test.each([
  ['http://127.0.0.1:8123/', 'http://127.0.0.1:8123'],
  ['http://127.0.0.1.evil.example', REGION_API_BASE_URLS.india],
  ['http://127.0.0.1@evil.example', REGION_API_BASE_URLS.india],
  ['nonsense', REGION_API_BASE_URLS.india],
])('with the test address %s, sends credentials to %s', (address, baseUrl) => {
  vi.stubEnv('VEXEL_TEST_NORVEX_API_URL', address);
  expect(apiBaseUrlForCredential(token('t', 'india'))).toBe(baseUrl);
});

// Names match regardless of case, and a value may itself contain `=`: all of `x=y` is replaced. A
// name without a value stays as it is, as does an unrelated parameter.
test('redacts only the secrets in a query', () => {
  expect(redactQuerySecrets('https://a/b?page.limit=5&access_token=x=y&token&API_KEY=z')).toBe(
    'https://a/b?page.limit=5&access_token=<REDACTED>&token&API_KEY=<REDACTED>',
  );
});

describe('over real HTTP', () => {
  const dir = useTempDir();
  let api: ApiDouble;
  beforeEach(async () => {
    api = await startApi(dir());
    // Directs the client to the double. The `afterEach` at the top of the tests removes the
    // variable again.
    vi.stubEnv('VEXEL_TEST_NORVEX_API_URL', api.url);
    // Vitest calls a function returned from `beforeEach` as cleanup after the test.
    return api.stop;
  });

  async function failure(route: RouteScript, credential = key()): Promise<NorvexApiError> {
    api.setScript({ routes: { 'GET /v1/me': route } });
    const credentials = { source: 'test', current: async () => credential };
    // Only silent routes should reach the timeout, so they get a short one, and the others one
    // that a slow machine won't hit.
    const client = new NorvexApiClient({ credentials, timeoutMs: route.silent ? 300 : 60_000 });
    // If the request succeeded, this would return the response body, and the expectations on
    // `kind` would fail.
    return (await client.readJson('/v1/me').catch((error: unknown) => error)) as NorvexApiError;
  }

  // A body that stalls counts as unreachable, because the transport reads it whole before it
  // returns a response. An endless one is cut off at the length limit, and the remainder fails as
  // invalid JSON. An error body that isn't JSON leaves `details` undefined but keeps the status.
  test.each<[RouteScript, Partial<NorvexApiError>]>([
    [{ silent: 'wholly' }, { kind: 'unreachable' }],
    [{ silent: 'in the body' }, { kind: 'unreachable' }],
    [{ hangUp: true }, { kind: 'unreachable' }],
    [{ endless: true }, { kind: 'invalid-response' }],
    [
      { status: 200, text: '' },
      { kind: 'invalid-response', cause: expect.any(SyntaxError) },
    ],
    [
      { status: 500, text: '<html>' },
      { kind: 'http', status: 500, details: undefined },
    ],
    [{}, { kind: 'auth', status: 401, details: { message: 'Unknown credential' } }],
  ])('%j fails as %j', async (route, expected) => {
    expect(await failure(route)).toMatchObject(expected);
  });

  test('doesn’t follow a redirect', async () => {
    expect(await failure({ redirectTo: `${api.url}/elsewhere` })).toMatchObject({ kind: 'http', status: 307 });
    // A single request shows that the target of the redirect was never contacted.
    expect(api.requests()).toHaveLength(1);
  });

  test('doesn’t quote a key that cannot be sent', async () => {
    // The line break must be inside the key, because `Headers` trims one at the end of a value and
    // would accept it.
    const { kind, message, cause } = await failure({}, key('secret\nsecret'));
    expect(kind).toBe('unreachable');
    // The cause is checked too, since it may be logged along with the message.
    expect(`${message} ${String(cause)}`).not.toContain('secret');
  });
});
