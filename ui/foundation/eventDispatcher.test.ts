// Which store receives each pushed event, and in which order.
import { act, render, screen } from '@testing-library/react';
import { createElement } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent, MainEventOf } from '@/bridge/events';
import { dispatch, startEventDispatcher } from './eventDispatcher';
import { StatusRegion } from './kit/StatusRegion';
import { useChatStore, useCodeSessionStore } from './session/sessionStore';
import { useSessionConfigStore } from './stores/sessionConfigStore';
import { useSessionDataStore } from './stores/sessionDataStore';
import { useSubagentStore } from './stores/subagentStore';
import { useUiStore } from './stores/uiStore';

const bridge = {
  getAgentCapabilities: vi.fn(async (): Promise<unknown> => ({ ok: true, data: {} })),
  getCapabilities: async () => ({ ok: true, data: undefined }),
  markSessionSeen: vi.fn(async () => ({ ok: true, data: undefined })),
  openSession: vi.fn(async (_sessionId: string) => ({ ok: true, data: undefined })),
};
const received: unknown[] = [];
const word = (token: string, more = {}): MainEvent => ({
  type: 'streamToken',
  sessionId: 's1',
  messageId: 'm1',
  token,
  ...more,
});
const thought = (token: string): MainEvent => ({ type: 'thinkToken', sessionId: 's1', messageId: 'm1', token });
const meta = (id: string, scope: string, title = '') => ({ id, scope, title, projectId: 'p' }) as never;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['requestAnimationFrame', 'cancelAnimationFrame'] });
  vi.stubGlobal('vexel', bridge);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  useSessionDataStore.setState({ sessions: [meta('s1', 'chat')], isListed: false });
  received.length = 0;
  useChatStore.setState({
    applyEvent: (event) =>
      received.push(
        'token' in event ? [event.type, event.token, 'attribution' in event && event.attribution] : event.type,
      ),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('delivers streamed text once per frame, ordered by the first token of each type', () => {
  const attribution = { responseModelId: 'deep' };
  [word('a'), thought('b'), word('c', { attribution }), word('d', { attribution: undefined })].forEach(dispatch);
  expect(received).toEqual([]);
  vi.advanceTimersToNextFrame();
  expect(received).toEqual([
    ['streamToken', 'acd', attribution],
    ['thinkToken', 'b', false],
  ]);
});

it('delivers waiting text before any other event, and immediately when the buffer is full', () => {
  dispatch(word('end'));
  dispatch({ type: 'streamEnd', sessionId: 's1' });
  expect(received).toEqual([['streamToken', 'end', false], 'streamEnd']);
  dispatch(word('x'.repeat(1024 * 1024)));
  expect(received).toHaveLength(3);
});

it('subscribes only once, and delivers buffered text when it stops', () => {
  bridge.getAgentCapabilities.mockResolvedValue({ ok: true, data: {} });
  const unsubscribe = vi.fn();
  const subscribe = vi.fn(() => unsubscribe);
  const stop = startEventDispatcher(subscribe);
  expect(startEventDispatcher(subscribe)).toBe(stop);
  dispatch(word('last'));
  stop();
  expect([received.length, subscribe.mock.calls.length, unsubscribe.mock.calls.length]).toEqual([1, 1, 1]);
});

it('still delivers later events after a store has thrown on one', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useChatStore.setState({
    applyEvent: () => {
      throw new Error('broken row');
    },
  });
  dispatch(word('a'));
  dispatch({ type: 'cliStatus', state: 'ready' });
  expect(useSessionConfigStore.getState().cliStatus).toEqual({ state: 'ready' });
});

it('finds a session’s store through the listed tabs, and drops events of unknown sessions', () => {
  const applyEvent = vi.fn();
  useCodeSessionStore.setState({ applyEvent });
  // The page was loaded during the turn.
  dispatch({ type: 'streamStart', sessionId: 'code1' });
  expect(console.warn).not.toHaveBeenCalled();
  useSessionDataStore.setState({ isListed: true });
  dispatch({ type: 'streamStart', sessionId: 'code1' });
  expect(console.warn).toHaveBeenCalledOnce();
  expect(applyEvent).not.toHaveBeenCalled();
  dispatch({
    type: 'tabState',
    scope: 'code',
    tabs: [meta('code1', 'code')],
    activeSessionId: null,
    streamingSessionIds: [],
  });
  dispatch({ type: 'streamStart', sessionId: 'code1' });
  expect(applyEvent.mock.calls.map(([event]) => event.type)).toEqual(['tabState', 'streamStart']);
  expect(received).toEqual([]);
});

it('delivers subagent notifications once per frame, and before any other subagent event', () => {
  const applyNotifications = vi.spyOn(useSubagentStore.getState(), 'applyNotifications');
  const notification = { sessionId: 'child', update: { sessionUpdate: 'agent_message_chunk' } };
  const event: MainEvent = { type: 'subagentNotification', sessionId: 's1', notification };
  [event, event].forEach(dispatch);
  expect(applyNotifications).not.toHaveBeenCalled();
  vi.advanceTimersToNextFrame();
  dispatch(event);
  dispatch({ type: 'subagentDisconnected', sessionId: 's1' });
  expect(applyNotifications.mock.calls).toEqual([
    ['s1', [notification, notification]],
    ['s1', [notification]],
  ]);
});

it('sends requests of subagents to the subagent store', () => {
  const request: MainEventOf<'requestApproval'> = {
    type: 'requestApproval',
    sessionId: 's1',
    toolCallId: 't',
    options: [],
  };
  dispatch({ ...request, subagentSessionId: 'child' });
  dispatch({ ...request, subagentSessionId: '' });
  expect(useSubagentStore.getState().pendingApprovals).toHaveLength(1);
  expect(received).toEqual(['requestApproval']);
  dispatch({ type: 'approvalCancelled', sessionId: 's1', toolCallIds: ['t'], subagentSessionId: 'child' });
  expect(useSubagentStore.getState().pendingApprovals).toEqual([]);
});

it('keeps the requests from subagents in remote workspaces if the local agent is restarted', () => {
  for (const sessionId of ['s1', 'away'])
    dispatch({ type: 'requestApproval', sessionId, toolCallId: 't', options: [], subagentSessionId: 'child' });
  dispatch({ type: 'subagentDisconnected', sessionId: 's1' });
  dispatch({ type: 'harnessRestarted', restartGeneration: 1 });
  expect(useSubagentStore.getState().pendingApprovals.map(({ sessionId }) => sessionId)).toEqual(['away']);
});

it.each([
  ['on screen', 's1', 'chat', false, 1],
  ['stopped by the user', 's1', 'chat', true, 0],
  ['in another tab', 'other', 'chat', false, 0],
  ['in another mode', 's1', 'code', false, 0],
] as const)('marks a session seen if its turn ends on screen: %s', (_case, activeSessionId, mode, aborted, times) => {
  bridge.markSessionSeen.mockClear();
  useChatStore.setState({ activeSessionId });
  useUiStore.setState({ activeAppMode: mode });
  dispatch({ type: 'agentDone', sessionId: 's1', aborted });
  expect(bridge.markSessionSeen).toHaveBeenCalledTimes(times);
});

it('announces the title of a session that needs input while another one is on screen', () => {
  render(createElement(StatusRegion));
  useSessionDataStore.setState({ sessions: [meta('s1', 'chat', 'Fees')] });
  useChatStore.setState({ activeSessionId: 'other' });
  useUiStore.setState({ activeAppMode: 'chat' });
  const announcementAfterRequest = () => {
    act(() => dispatch({ type: 'requestApproval', sessionId: 's1', toolCallId: 't', options: [] }));
    return screen.getByRole('status').lastElementChild;
  };
  const announcement = announcementAfterRequest();
  expect(announcement?.getAttribute('data-text')).toBe('Needs you: Fees');
  // A session on screen isn't announced: its card is enough.
  useChatStore.setState({ activeSessionId: 's1' });
  expect(announcementAfterRequest()).toBe(announcement);
});

it('shows the session of a clicked notification before it has loaded, in the mode that is actually shown', () => {
  useUiStore.setState({ activeAppMode: 'code' });
  // This build doesn't offer design mode.
  dispatch({ type: 'navigateToSession', sessionId: 'd1', scope: 'design' });
  expect([useUiStore.getState().activeAppMode, useChatStore.getState().activeSessionId]).toEqual(['chat', 'd1']);
  expect(bridge.openSession.mock.calls).toEqual([['d1']]);
});

it('keeps the latest reply about the agent’s capabilities', async () => {
  const replies: ((reply: unknown) => void)[] = [];
  bridge.getAgentCapabilities.mockImplementation(() => new Promise((resolve) => replies.push(resolve)));
  const stop = startEventDispatcher(() => () => {});
  stop();
  startEventDispatcher(() => () => {})();
  replies[1]!({ ok: true, data: { _meta: { vexel: { steering: true } } } });
  replies[0]!({ ok: false, error: { code: 'UNKNOWN', message: 'gone' } });
  await expect.poll(() => useSessionConfigStore.getState().steeringSupported).toBe(true);
  await Promise.resolve();
  expect(useSessionConfigStore.getState().steeringSupported).toBe(true);
});
