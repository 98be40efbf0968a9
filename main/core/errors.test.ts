import { expect, it } from 'vitest';
import { AuthAbortedError, GitWorktreeError, isEnoent, serializeError, SsoError, ssoErrorFrom } from './errors';

const enoent = Object.assign(new Error('no such file'), { code: 'ENOENT' });

it('puts any thrown value into the envelope, with a code only for errors meant for the page', () => {
  const cases: [unknown, string, string][] = [
    [new SsoError('SSO_REFRESH_FAILED', 'sign in again'), 'SSO_REFRESH_FAILED', 'sign in again'],
    [GitWorktreeError.from('branch is taken'), 'GIT_WORKTREE', 'branch is taken'],
    [enoent, 'UNKNOWN', 'no such file'],
    ['just text', 'UNKNOWN', 'just text'],
    [Object.create(null), 'UNKNOWN', '[object Object]'],
  ];
  for (const [thrown, code, message] of cases) {
    expect(serializeError(thrown)).toEqual({ ok: false, error: { code, message } });
  }
  expect(new AuthAbortedError('stopped').name).toBe('AuthAbortedError');
  expect([enoent, null, 'ENOENT', new Error('x')].map(isEnoent)).toEqual([true, false, false, false]);
});

it('recognises single-sign-on failures by the code in their data, and passes everything else through', () => {
  const wire = Object.assign(new Error('unknown organization'), { code: -32000, data: { code: 'SSO_UNKNOWN_ORG' } });
  const error = ssoErrorFrom(wire) as SsoError;
  expect(error).toBeInstanceOf(SsoError);
  expect(error).toMatchObject({
    code: 'SSO_UNKNOWN_ORG',
    message: 'unknown organization',
    cause: wire,
    stack: wire.stack,
  });
  for (const other of [new Error('x'), { data: { code: 'RATE_LIMITED' } }, 'text', null])
    expect(ssoErrorFrom(other)).toBe(other);
  // The harness may add codes, and an error may arrive as a plain record.
  expect(ssoErrorFrom({ message: 'expired', data: { code: 'SSO_NEW' } })).toMatchObject({
    code: 'SSO_NEW',
    message: 'expired',
  });
});
