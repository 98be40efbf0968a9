import { beforeEach, describe, expect, it, vi } from 'vitest';
import { DEFAULT_NOTIFICATION_SETTINGS } from '@/shared/constants/preferences';
import type { AgentStatus } from '@/shared/types/agentStatus';
import type { Notifications } from '@/shell/contract';
import { NativeNotificationService, type NotifiableMessage, toNotifiableMessage } from './nativeNotifications';

const done: NotifiableMessage = { type: 'agentDone', sessionId: 's', aborted: false };
const error: NotifiableMessage = { type: 'error', sessionId: 's', text: 'x'.repeat(500) };
const approval: NotifiableMessage = { type: 'requestApproval', sessionId: 's', name: 'execute' };
const question: NotifiableMessage = { type: 'elicitationRequest', sessionId: 's', title: 'Which colour?' };

let settings: typeof DEFAULT_NOTIFICATION_SETTINGS;
let isFocused: boolean;
let title: string | undefined;
let shown: string[];
let badges: string[];
let service: NativeNotificationService;

beforeEach(() => {
  vi.useFakeTimers();
  settings = DEFAULT_NOTIFICATION_SETTINGS;
  isFocused = false;
  title = 'My chat';
  shown = [];
  badges = [];
  const show: Notifications['show'] = (options) => {
    shown.push(`${options.title}: ${options.body}`);
    return { on: () => () => {}, once: () => () => {} };
  };
  service = new NativeNotificationService({
    notifications: { isSupported: () => true, show },
    dock: { bounce: () => {}, setBadge: (text) => badges.push(text) },
    getSettings: () => settings,
    isWindowFocused: () => isFocused,
    getConversationTitle: () => title,
    onNavigateToSession: async () => {},
    iconPath: '',
  });
  return () => void vi.useRealTimers();
});

it('has a text for each event, and repeats it for a session only after three seconds', () => {
  for (const event of [done, done, error, approval, question]) service.onEvent(event);
  vi.advanceTimersByTime(2999);
  service.onEvent(done);
  vi.advanceTimersByTime(1);
  title = undefined;
  service.onEvent(done);
  service.onEvent({ ...done, sessionId: 'other', aborted: true });
  expect(shown).toEqual([
    'Agent finished: My chat',
    `Agent error: ${'x'.repeat(200)}`,
    'Approval needed: Tool: execute',
    'Input needed: Which colour?',
    'Agent finished: Session complete',
    'Agent stopped: Turn was cancelled',
  ]);
});

describe('shows nothing', () => {
  it('for the end of a turn that has just failed', () => {
    for (const event of [error, done]) service.onEvent(event);
    expect(shown).toEqual([expect.stringContaining('Agent error')]);
    settings = { ...settings, onError: false };
    vi.advanceTimersByTime(3000);
    for (const event of [error, done]) service.onEvent(event);
    expect(shown).toHaveLength(1);
  });

  it.each([
    ['onTurnComplete', done],
    ['onError', error],
    ['onApprovalNeeded', approval],
    ['onInputNeeded', question],
    ['enabled', done],
  ] as const)('if %s is off', (key, event) => {
    settings = { ...settings, [key]: false };
    service.onEvent(event);
    expect(shown).toEqual([]);
    settings = DEFAULT_NOTIFICATION_SETTINGS;
    service.onEvent(event);
    expect(shown).toHaveLength(1);
  });

  it('while the window has the focus, unless the user wants it, or without a session', () => {
    isFocused = true;
    service.onEvent(done);
    service.onEvent({ ...question, sessionId: null });
    expect(shown).toEqual([]);
    settings = { ...settings, onlyWhenBackground: false };
    service.onEvent({ ...question, sessionId: null });
    service.onEvent(done);
    expect(shown).toHaveLength(1);
    expect(badges).toEqual([]);
  });
});

it('counts background notifications on the dock until the window has the focus', () => {
  for (const event of [done, error]) service.onEvent(event);
  service.clearBadge();
  service.onEvent(question);
  expect(badges).toEqual(['1', '2', '', '1']);
});

it.each<[AgentStatus, NotifiableMessage | undefined]>([
  [{ type: 'agent_done', sessionId: 's' }, done],
  [
    { type: 'agent_done', sessionId: 's', stopReason: 'aborted' },
    { type: 'agentDone', sessionId: 's', aborted: true },
  ],
  [
    { type: 'agent_done', sessionId: 's', stopReason: 'error', error: '' },
    { type: 'error', sessionId: 's', text: 'Something went wrong' },
  ],
  [
    { type: 'agent_needs_input', sessionId: 's', kind: 'permission', label: 'Run it?', toolName: 'frobnicate' },
    { type: 'requestApproval', sessionId: 's', name: 'other' },
  ],
  [{ type: 'agent_needs_input', sessionId: 's', kind: 'elicitation', label: 'Which colour?' }, question],
  [{ type: 'agent_running', sessionId: 's' }, undefined],
])('converts the status message of an agent in a terminal: %j', (record, event) => {
  expect(toNotifiableMessage(record)).toEqual(event);
});
