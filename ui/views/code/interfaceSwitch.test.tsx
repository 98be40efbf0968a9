import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CodeMode, SessionMeta } from '@/shared/types/session';
import { latestDraft } from '@/ui/foundation/session/drafts';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { showToast } from '@/ui/foundation/toast';
import { useInterfaceSwitch } from './useInterfaceSwitch';

vi.mock('@/ui/foundation/toast', () => ({ showToast: vi.fn() }));

const steps = ['updateSession', 'cancelAcpSession', 'invalidateAcpSession', 'terminalClose', 'requestTabState'];
let answers: Record<string, (...args: never[]) => unknown>;
let calls: ReturnType<typeof stubBridge>;
const taken = () => calls.map(([name]) => name).filter((name) => steps.includes(name));

beforeEach(() => {
  vi.clearAllMocks();
  answers = { ptyList: () => [] };
  calls = stubBridge(answers);
});
afterEach(cleanup);

function show(codeMode: CodeMode, acpSessionId?: string) {
  const session = { id: 's', projectId: 'p', scope: 'code', codeMode, acpSessionId } as SessionMeta;
  useSessionDataStore.setState({ sessions: [session] });
  answers.updateSession ??= (_project: string, _id: string, patch: object) => ({ ...session, ...patch });
  const stored = () => useSessionDataStore.getState().sessions[0]!;
  const view = renderHook(() => {
    useSessionDataStore();
    return useInterfaceSwitch(stored());
  });
  return { now: () => view.result.current, mode: () => stored().codeMode };
}

it('ends the chat before the terminal starts, and starts the terminal even if that fails', async () => {
  answers.cancelAcpSession = answers.invalidateAcpSession = () => Promise.reject(new Error('Gone.'));
  const { now, mode } = show('chat');
  act(() => now().request('cli'));
  expect(now()).toMatchObject({ isBusy: true, isWaiting: false });
  act(() => now().request('cli'));
  await waitFor(() => expect(now().isBusy).toBe(false));
  expect(mode()).toBe('cli');
  expect(taken()).toEqual(['updateSession', 'cancelAcpSession', 'invalidateAcpSession']);
});

it('keeps an unsent first prompt in the composer', async () => {
  const { now } = show('chat');
  const { setActiveSession, setDraft } = streamStoreForScope('code').getState();
  act(() => {
    setActiveSession('s');
    setDraft('s', 'Fix it');
  });
  act(() => now().request('cli'));
  await waitFor(() => expect(now().isBusy).toBe(false));
  expect(calls).toContainEqual(['updateSession', 'p', 's', { codeMode: 'cli', firstPrompt: '' }]);
  expect(latestDraft('s').draft).toBe('Fix it');
});

it('asks before it leaves the terminal, and shows the chat once the terminal has ended', async () => {
  answers.terminalClose = () => Promise.reject(new Error('It hangs.'));
  const { now, mode } = show('cli');
  act(() => now().request('chat'));
  act(() => now().cancel());
  expect(taken()).toEqual([]);
  act(() => now().request('chat'));
  act(() => now().confirm());
  await waitFor(() => expect(now()).toMatchObject({ isWaiting: true, error: expect.stringContaining('It hangs.') }));
  expect(mode()).toBe('chat');

  delete answers.terminalClose;
  act(() => now().retry());
  await waitFor(() => expect(now()).toMatchObject({ isBusy: false, error: undefined }));
  expect(taken()).toEqual(['updateSession', 'terminalClose', 'terminalClose', 'requestTabState']);
});

it('asks before it ends a background command', () => {
  const { now } = show('chat');
  const { applyEvent } = streamStoreForScope('code').getState();
  act(() => {
    applyEvent({ type: 'streamStart', sessionId: 's' });
    applyEvent({ type: 'toolCall', sessionId: 's', toolCallId: 'c', name: 'bash', handoff: true });
    applyEvent({ type: 'agentDone', sessionId: 's', aborted: false });
  });
  act(() => now().request('cli'));
  expect([now().unconfirmed, taken()]).toEqual(['cli', []]);
  act(() => applyEvent({ type: 'toolCallResult', sessionId: 's', toolCallId: 'c', success: true }));
});

it('clears the error of a prompt that the terminal has refused', async () => {
  const { now } = show('cli');
  const store = streamStoreForScope('code');
  act(() => store.getState().applyEvent({ type: 'error', sessionId: 's', text: 'Choose "Switch to UI".' }));
  expect(store.getState().sessions.s?.error).toBeDefined();
  act(() => now().request('chat'));
  act(() => now().confirm());
  await waitFor(() => expect(now().isBusy).toBe(false));
  expect(store.getState().sessions.s?.error).toBeUndefined();
});

it.each<CodeMode>(['cli', 'chat'])('keeps the current interface if the switch to "%s" can’t be stored', async (to) => {
  answers.updateSession = () => Promise.reject(new Error('The disk is full.'));
  const { now } = show(to === 'cli' ? 'chat' : 'cli');
  act(() => now().request(to));
  if (to === 'chat') act(() => now().confirm());
  await waitFor(() => expect(now()).toMatchObject({ isBusy: false, isWaiting: false }));
  expect(showToast).toHaveBeenCalledWith('error', expect.stringContaining('The disk is full.'));
  expect(taken()).toEqual(['updateSession']);
});

it('ends the other interface if it still uses the conversation', async () => {
  const terminal = show('cli', 'known');
  expect(terminal.now().isWaiting).toBe(true);
  await waitFor(() => expect(terminal.now().isBusy).toBe(false));
  expect(taken()).toEqual(['cancelAcpSession', 'invalidateAcpSession']);

  answers.ptyList = () => ['cli:s'];
  const chat = show('chat', 'known');
  await waitFor(() => expect(taken()).toContain('requestTabState'));
  await waitFor(() => expect(chat.now().isBusy).toBe(false));
});
