// Replies and events that arrive out of order.
import { beforeEach, expect, it, vi } from 'vitest';
import { useChatStore } from '../session/sessionStore';
import { stubBridge } from '../session/testing/testSession';
import { useAuthStore } from './authStore';

const auth = useAuthStore.getState;
const drain = vi.fn();
const BEGUN = { requestId: 'r1', authorizeUrl: 'https://sign-in.invalid' };
const read = (status: string) => ({ status, authMethods: [], ssoSupported: true });

function later() {
  let answer = (_value?: unknown) => {};
  const reply = new Promise((resolve) => (answer = resolve));
  return { reply: () => reply, answer };
}

beforeEach(() => {
  useAuthStore.setState({ ...useAuthStore.getInitialState(), status: 'unauthenticated' }, true);
  useChatStore.setState({ authLoginSucceeded: drain.mockClear() });
});

it('completes a sign-in once, when its reply arrives, and ignores older status reads', async () => {
  const [status, login] = [later(), later()];
  stubBridge({ getAuthStatus: status.reply, authenticate: login.reply });
  const [reading, signingIn] = [auth().refreshStatus(), auth().login()];
  auth().handleAuthStatusChanged('authenticated');
  expect([auth().status, drain.mock.calls.length]).toEqual(['unauthenticated', 0]);
  login.answer();
  await signingIn;
  status.answer(read('unauthenticated'));
  await reading;
  expect([auth().status, auth().loginPhase, drain.mock.calls.length]).toEqual(['authenticated', 'idle', 1]);
});

it('closes the sign-in gate after a status read without sending queued prompts', async () => {
  stubBridge({ getAuthStatus: () => read('authenticated') });
  auth().requestSignIn();
  expect(auth().authRequiredGate).toBe(true);
  await expect.poll(() => auth().authRequiredGate).toBe(false);
  expect(drain).not.toHaveBeenCalled();
});

it.each([
  ['a cancel', () => auth().cancelSsoLogin()],
  ['a logout', () => auth().handleAuthStatusChanged('unauthenticated')],
])('abandons a single sign-on after %s, without opening a browser', async (_name, overtake) => {
  const begin = later();
  const calls = stubBridge({ ssoBegin: begin.reply });
  const signingIn = auth().ssoLogin('eu');
  overtake();
  begin.answer(BEGUN);
  await signingIn;
  expect(calls).toEqual([
    ['ssoBegin', 'eu'],
    ['ssoCancel', 'r1'],
  ]);
  expect(auth().loginPhase).toBe('idle');
});

it('keeps the organizations after a failed choice, and does not cancel the next choice when the status changes', async () => {
  const calls = stubBridge({
    ssoBegin: () => BEGUN,
    ssoAwait: () => ({ status: 'org_selection_required', organizations: [{ id: 'known', name: 'Known' }] }),
    ssoSelectOrg: (_request: string, id: string) => id === 'known' || Promise.reject(new Error('No such organization')),
  });
  await auth().ssoLogin();
  await auth().ssoSelectOrg('other');
  expect(auth().loginError).toContain('No such organization');
  const picking = auth().ssoSelectOrg('known');
  auth().handleAuthStatusChanged('authenticated');
  await picking;
  expect([auth().status, auth().ssoOrgSelection, drain.mock.calls.length]).toEqual(['authenticated', undefined, 1]);
  expect(calls.map(([name]) => name)).not.toContain('ssoCancel');
});
