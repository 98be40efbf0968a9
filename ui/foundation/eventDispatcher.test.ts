// The road of pushed events: what reaches which store, in which order.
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
  getAgentCapabilities: vi.fn(),
  markSessionSeen: vi.fn(async () => ({ ok: true, data: undefined })),
};
const told: unknown[] = [];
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
  told.length = 0;
  useChatStore.setState({
    applyEvent: (event) =>
      told.push('token' in event ? [event.type, event.token, 'attribution' in event && event.attribution] : event.type),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('delivers streamed text once a frame, each kind at the place of its first token', () => {
  const attribution = { responseModelId: 'deep' };
  [word('a'), thought('b'), word('c', { attribution }), word('d', { attribution: undefined })].forEach(dispatch);
  expect(told).toEqual([]);
  vi.advanceTimersToNextFrame();
  expect(told).toEqual([
    ['streamToken', 'acd', attribution],
    ['thinkToken', 'b', false],
  ]);
});

it('delivers waiting text before any other event, and at once when it grows too long', () => {
  dispatch(word('end'));
  dispatch({ type: 'streamEnd', sessionId: 's1' });
  expect(told).toEqual([['streamToken', 'end', false], 'streamEnd']);
  dispatch(word('x'.repeat(1024 * 1024)));
  expect(told).toHaveLength(3);
});

it('has one subscription, and loses no text when it stops', () => {
  bridge.getAgentCapabilities.mockResolvedValue({ ok: true, data: {} });
  const unsubscribe = vi.fn();
  const subscribe = vi.fn(() => unsubscribe);
  const stop = startEventDispatcher(subscribe);
  expect(startEventDispatcher(subscribe)).toBe(stop);
  dispatch(word('last'));
  stop();
  expect([told.length, subscribe.mock.calls.length, unsubscribe.mock.calls.length]).toEqual([1, 1, 1]);
});

it('keeps later events coming when a store fails on one', () => {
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

it('finds the store of a session by the tabs that named it, and drops what belongs to none', () => {
  const applyEvent = vi.fn();
  useCodeSessionStore.setState({ applyEvent });
  // In a page that was loaded during the turn.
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
  expect(told).toEqual([]);
});

it('delivers what a subagent does once a frame, and before any other event about it', () => {
  const applyNotifications = vi.spyOn(useSubagentStore.getState(), 'applyNotifications');
  const notification = { sessionId: 'child', update: { sessionUpdate: 'agent_message_chunk' } };
  const told: MainEvent = { type: 'subagentNotification', sessionId: 's1', notification };
  [told, told].forEach(dispatch);
  expect(applyNotifications).not.toHaveBeenCalled();
  vi.advanceTimersToNextFrame();
  dispatch(told);
  dispatch({ type: 'subagentDisconnected', sessionId: 's1' });
  expect(applyNotifications.mock.calls).toEqual([
    ['s1', [notification, notification]],
    ['s1', [notification]],
  ]);
});

it('gives requests of subagents to their own store', () => {
  const request: MainEventOf<'requestApproval'> = {
    type: 'requestApproval',
    sessionId: 's1',
    toolCallId: 't',
    options: [],
  };
  dispatch({ ...request, subagentSessionId: 'child' });
  dispatch({ ...request, subagentSessionId: '' });
  expect(useSubagentStore.getState().pendingApprovals).toHaveLength(1);
  expect(told).toEqual(['requestApproval']);
  dispatch({ type: 'approvalCancelled', sessionId: 's1', toolCallIds: ['t'], subagentSessionId: 'child' });
  expect(useSubagentStore.getState().pendingApprovals).toEqual([]);
});

it.each([
  ['on screen', 's1', 'chat', false, 1],
  ['stopped by the user', 's1', 'chat', true, 0],
  ['in another tab', 'other', 'chat', false, 0],
  ['in another mode', 's1', 'code', false, 0],
] as const)('tells whether the user saw the end of a turn: %s', (_case, activeSessionId, mode, aborted, times) => {
  bridge.markSessionSeen.mockClear();
  useChatStore.setState({ activeSessionId });
  useUiStore.setState({ activeAppMode: mode });
  dispatch({ type: 'agentDone', sessionId: 's1', aborted });
  expect(bridge.markSessionSeen).toHaveBeenCalledTimes(times);
});

it('names the session that asks while another one is on the screen', () => {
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
  // Its card tells more.
  useChatStore.setState({ activeSessionId: 's1' });
  expect(announcementAfterRequest()).toBe(announcement);
});

it('leads to a session in the mode that is really shown', () => {
  useUiStore.setState({ activeAppMode: 'code' });
  // This build offers no design mode.
  dispatch({ type: 'navigateToSession', sessionId: 'd1', scope: 'design' });
  expect([useUiStore.getState().activeAppMode, useChatStore.getState().activeSessionId]).toEqual(['chat', 'd1']);
});

it('keeps the newest reply about the agent’s abilities', async () => {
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
