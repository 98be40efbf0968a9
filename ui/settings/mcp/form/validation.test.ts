import { afterEach, expect, it, vi } from 'vitest';
import { defaultFormState, NEW_SECRET_ROW, type BaseFormState, type StdioFields, type UrlFields } from './formState';
import { computeHttpWarning, validateForm } from './validation';

afterEach(() => vi.restoreAllMocks());

const local = (typed: Partial<BaseFormState & StdioFields>) => ({
  ...defaultFormState(null, 'stdio'),
  id: 'mine',
  command: 'run',
  ...typed,
});
const remote = (typed: Partial<BaseFormState & UrlFields>) => ({
  ...defaultFormState(null, 'url'),
  id: 'mine',
  url: 'https://mcp.example',
  ...typed,
});

it.each([
  ['Name is required', local({ id: ' ', command: '' })],
  ['Name must contain only', remote({ id: 'team/files' })],
  ['The name "norvex" is reserved', remote({ id: ' norvex ' })],
  ['The name "constructor" is reserved', local({ id: 'constructor' })],
  ['Name is too long', local({ id: 'a'.repeat(257) })],
  ['non-empty command', local({ command: ' ' })],
  ['Enter only the program', local({ command: 'npx -y server' })],
  ['Each argument row', local({ args: ['a', ''] })],
  ['Each environment variable row', local({ env: [NEW_SECRET_ROW] })],
  ['Enter only the name', local({ env: [{ ...NEW_SECRET_ROW, name: 'KEY=value' }] })],
  ['absolute path', local({ cwd: ' ' })],
  ['non-negative integer (minutes).', local({ idleTimeout: '1.5' })],
  ['non-negative integer (minutes).', remote({ idleTimeout: '9'.repeat(16) })],
  ['must start with http', remote({ url: 'HTTPS://mcp.example' })],
  ['not a valid HTTP(S) URL', remote({ url: 'https://' })],
  ['Bearer token is required', remote({ authMode: 'bearer', bearerToken: ' ' })],
  ['variable name is required', remote({ authMode: 'bearer-env' })],
  ['Each header row', remote({ headers: [NEW_SECRET_ROW] })],
])('rejects with "%s"', (message, form) => expect(validateForm(form)?.message).toContain(message));

it.each([
  ['Linux', [true, false, false, false]],
  ['Windows NT', [true, true, true, false]],
])('recognises the absolute paths of %s', (system, passes) => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(system);
  const paths = ['/srv', 'C:\\srv', '\\\\host\\share', 'C:srv'];
  expect(paths.map((cwd) => validateForm(local({ cwd })) === null)).toEqual(passes);
});

it.each([
  ['http://localhost:{port}/cb', null],
  ['http://[::1]:8080/cb#', null],
  ['https://app.example/cb', null],
  ['http://localhost:{port}/{port}', 'at most one'],
  ['http://localhost:80/:{port}', 'must be the URL port'],
  ['http://localhost:65536', 'not a valid URL'],
  ['http://me@localhost:8080', 'credentials'],
  ['http://localhost:8080/#a', 'fragment'],
  ['https://localhost:{port}', 'requires a loopback'],
  ['https://localhost:8080', 'not supported'],
  ['app://callback', 'http: or https:'],
  ['http://app.example:8080', 'must target localhost'],
  ['http://localhost:80', 'explicit port'],
  ['http://localhost:0', 'between 1 and 65535'],
])('validates the redirect URI %s', (oauthRedirectUri, message) => {
  const refusal = validateForm(remote({ authMode: 'oauth', oauthRedirectUri }));
  expect(refusal && refusal.message).toEqual(message && expect.stringContaining(message));
});

it('warns about plain HTTP to another machine', () => {
  const urls = [
    'http://[::1]',
    'http://0.0.0.0:1',
    'http://localhost',
    'https://a.example',
    'http://',
    'http://127',
    'http://127.0.0.2',
    'http://local/mcp',
  ];
  expect(urls.filter((url) => computeHttpWarning(remote({ url })))).toEqual(['http://127.0.0.2', 'http://local/mcp']);
});
