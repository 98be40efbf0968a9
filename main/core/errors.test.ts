/*
 * Checks how thrown values become replies for the page and text for the log. The two differ on
 * purpose: a GitWorktreeError shows its message to the user, but only its name is logged. Tables
 * of thrown values cover both conversions, and the last test covers the agent's single-sign-on
 * errors.
 */
import fs from 'node:fs/promises';
import { expect, it } from 'vitest';
import {
  AuthAbortedError,
  GitWorktreeError,
  InvalidResultError,
  isEnoent,
  loggedMessage,
  serializeError,
  SsoError,
  ssoErrorFrom,
} from './errors';

const enoent = Object.assign(new Error('no such file'), { code: 'ENOENT' });

it('converts any thrown value into a failed reply, with a code only for errors meant for the page', () => {
  // The last case has no prototype and so no toString. String() throws on it, and plainString
  // falls back to the type tag.
  const cases: [unknown, string, string][] = [
    [new SsoError('SSO_REFRESH_FAILED', 'sign in again'), 'SSO_REFRESH_FAILED', 'sign in again'],
    [GitWorktreeError.from('branch is taken'), 'GIT_WORKTREE', 'branch is taken'],
    [enoent, 'UNKNOWN', 'no such file'],
    ['just text', 'UNKNOWN', 'just text'],
    [new InvalidResultError('[acp] compact: invalid result'), 'UNKNOWN', "The agent's response could not be read."],
    [
      Object.assign(new Error('"Method not found": _vexel/import'), { code: -32601 }),
      'AGENT_UNSUPPORTED',
      "The installed agent doesn't support this. Update it, then try again.",
    ],
    [Object.create(null), 'UNKNOWN', '[object Object]'],
  ];
  for (const [thrown, code, message] of cases) {
    expect(serializeError(thrown)).toEqual({ ok: false, error: { code, message } });
  }
  expect(new AuthAbortedError('stopped').name).toBe('AuthAbortedError');
  // The text 'ENOENT' alone doesn't count, because the code must be a property of an object.
  expect([enoent, null, 'ENOENT', new Error('x')].map(isEnoent)).toEqual([true, false, false, false]);
});

it('never logs text that may quote a conversation or a file', async () => {
  const fromAgent = Object.assign(new Error('Cannot answer "marzipan"'), { code: -32603 });
  // Running the step inside `then` catches both a synchronous throw, as from JSON.parse, and a
  // rejected promise, as from fs.rename.
  const thrownBy = (step: () => unknown) =>
    Promise.resolve()
      .then(step)
      .catch((error: unknown) => error);
  // In the wrapped error, only the part that repeats the cause's message is replaced. The rename
  // error carries both names in `path` and `dest`, so both are removed.
  const cases: [unknown, string][] = [
    [enoent, 'no such file'],
    ['just text', 'just text'],
    [fromAgent, 'code -32603'],
    [new Error(`No model (${fromAgent.message}).`, { cause: fromAgent }), 'No model (code -32603).'],
    [await thrownBy(() => JSON.parse('{"title": marzipan}')), 'SyntaxError'],
    [
      await thrownBy(() => fs.rename('/no/my marzipan.md', '/no/a b')),
      'ENOENT: no such file or directory, rename <path> -> <path>',
    ],
    [GitWorktreeError.from('marzipan.md has changes'), 'GitWorktreeError'],
  ];
  for (const [thrown, logged] of cases) expect(loggedMessage(thrown)).toBe(logged);
});

it('recognises single-sign-on failures by the code in their data, and returns everything else unchanged', () => {
  const wire = Object.assign(new Error('unknown organization'), { code: -32000, data: { code: 'SSO_UNKNOWN_ORG' } });
  const error = ssoErrorFrom(wire) as SsoError;
  expect(error).toBeInstanceOf(SsoError);
  expect(error).toMatchObject({
    code: 'SSO_UNKNOWN_ORG',
    message: 'unknown organization',
    cause: wire,
    stack: wire.stack,
  });
  // toBe requires the same object back, not a copy. RATE_LIMITED is a code in the right place, but
  // it lacks the SSO_ prefix.
  for (const other of [new Error('x'), { data: { code: 'RATE_LIMITED' } }, 'text', null])
    expect(ssoErrorFrom(other)).toBe(other);
  // The agent may add codes, and an error may arrive as a plain record.
  expect(ssoErrorFrom({ message: 'expired', data: { code: 'SSO_NEW' } })).toMatchObject({
    code: 'SSO_NEW',
    message: 'expired',
  });
});
