// Checks how the agent's reports, which use its own session ids, become events for the page.
import { homedir } from 'node:os';
import { beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import type { SessionCallbacks, SessionState } from '@/main/sessionProvider/types';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION,
} from '@/shared/acp/vendor';
import { MAX_PENDING_COMMAND_ADVERTISEMENTS } from './commandAdvertisementBuffer';
import { classifyElicitation } from './elicitationForm';
import { SessionCallbackDispatcher } from './sessionCallbacks';
import { PageMessenger } from './pageMessenger';

let registry: SessionRegistry;
let events: MainEvent[];
let callbacks: SessionCallbacks;
const status = { promptArrived: vi.fn(), compactionStarted: vi.fn(), compactionEnded: vi.fn() };
const runBoundary = { onRunStart: vi.fn(), onRunEnd: vi.fn() };
const steers = { has: vi.fn(() => true), dropped: vi.fn() };
const sessionStore = {
  findMetaSync: vi.fn(),
  acceptTitle: vi.fn(async () => null),
  updateUsage: vi.fn(async () => null),
};

const state = (id: string | null, acpSessionId: string) => ({ id, acpSessionId }) as SessionState;
const commands = [{ name: 'init', description: '' }];

beforeEach(() => {
  vi.clearAllMocks();
  registry = new SessionRegistry();
  events = [];
  const pageMessenger = new PageMessenger();
  pageMessenger.setEmitter((event) => events.push(event));
  const dispatcher = new SessionCallbackDispatcher({
    registry,
    pageMessenger,
    sessionStore,
    sessionStatusPolicy: status,
  });
  dispatcher.setRunBoundary(runBoundary);
  dispatcher.setSteerReceiver(steers);
  callbacks = dispatcher.createSessionCallbacks();
});

it('keeps commands until their session is bound, the latest 64 of them', () => {
  for (let n = 0; n <= MAX_PENDING_COMMAND_ADVERTISEMENTS; n++) callbacks.onAvailableCommands(`acp-${n}`, commands);
  expect(events).toEqual([]);
  registry.setTracked('acp-0', state('evicted', 'acp-0'));
  registry.setTracked('acp-1', state('s', 'acp-1'));
  registry.setDiscovery('/work', state(null, 'acp-2'));
  expect(events).toEqual([
    { type: 'sessionAvailableCommands', sessionId: 's', commands },
    { type: 'cwdAvailableCommands', cwd: '/work', commands },
  ]);
  registry.clearAll();
  registry.setTracked('acp-3', state('late', 'acp-3'));
  expect(events).toHaveLength(2);
});

it('delivers a replay in order once its session is bound, without the events of an earlier replay', () => {
  const commit = { updates: [], notifications: [], directedMessages: [] };
  callbacks.onSubagentReplayStarted!('acp', 1);
  callbacks.onSubagentUpdate('acp', { sessionId: 'old child' });
  callbacks.onSubagentReplayStarted!('acp', 2);
  callbacks.onSubagentReplayCommitted!('acp', commit, 1);
  callbacks.onSubagentReplayCommitted!('acp', commit, 2);
  callbacks.onSubagentUpdate('acp', { sessionId: 'child' });
  callbacks.onSubagentReplayRolledBack!('acp', 1);
  expect(events).toEqual([]);
  registry.setTracked('acp', state('s', 'acp'));
  expect(events.map(({ type }) => type)).toEqual([
    'subagentReplayStarted',
    'subagentReplayCommitted',
    'subagentUpdate',
  ]);

  callbacks.onSubagentReplayStarted!('given up', 3);
  callbacks.onSubagentReplayAbandoned!('given up', 3);
  registry.setTracked('given up', state('t', 'given up'));
  expect(events).toHaveLength(3);
});

it('uses only the catalog of the home folder for the whole application', () => {
  registry.setDiscovery(homedir(), state(null, 'home'));
  registry.setDiscovery('/work', state(null, 'project'));
  registry.setTracked('acp', state('s', 'acp'));
  for (const id of ['project', 'home', 'acp', 'unknown']) callbacks.onConfigOptionUpdate(id, [], true);
  expect(events).toMatchObject([
    { type: 'globalCapabilities' },
    { type: 'sessionCapabilities', sessionId: 's', modelThinkingSupported: true },
  ]);
});

it('updates the state of a remote session when its agent changes an option', () => {
  const remote = state('s', 'acp');
  registry.setRemote('acp', remote);
  const options = [{ id: PERMISSION_MODE_OPTION_ID, type: 'select', currentValue: 'yolo', options: [] }];
  callbacks.onConfigOptionUpdate('acp', options as never, true);
  expect(remote.permissionMode).toBe('yolo');
});

it('lets the agent rename a conversation, but not a run of a scheduled task', () => {
  registry.setTracked('acp', state('s', 'acp'));
  registry.setTracked('acp-run', state('run', 'acp-run'));
  sessionStore.findMetaSync.mockImplementation((id) => (id === 'run' ? { scheduledRun: {} } : undefined));
  for (const id of ['acp', 'acp-run', 'unknown']) callbacks.onSessionTitle(id, 'A title');
  expect(sessionStore.acceptTitle.mock.calls).toEqual([['s', 'A title']]);
});

it('handles notifications that contain their session id', () => {
  registry.setTracked('acp', state('s', 'acp'));
  const notify = (method: string, params: object) =>
    callbacks.onExtNotification('other', method, { sessionId: 'acp', ...params });
  notify(EXT_QUEUE_DROPPED_NOTIFICATION, { steering: ['now'], followUp: ['later'], reason: 'abort' });
  notify(EXT_AGENT_ACTIVITY_NOTIFICATION, { kind: 'compaction_start', reason: 'manual' });
  notify(EXT_AGENT_ACTIVITY_NOTIFICATION, { kind: 'something new' });
  notify(EXT_BACKGROUND_RUN_START_NOTIFICATION, { reason: 'background-task-complete' });
  expect(events.map(({ type }) => type)).toEqual(['agentActivity']);
  expect(steers.dropped.mock.calls).toEqual([['s', ['now']]]);
  expect(['acp', 'other'].map((id) => callbacks.isWaitingSteer(id, 'now'))).toEqual([true, false]);
  expect(status.compactionStarted).toHaveBeenCalledWith('s', 'manual');
  expect(runBoundary.onRunStart).toHaveBeenCalledWith('s', 'acp', 'background-task-complete');
});

it.each([
  [{ a: { type: 'string' }, b: { type: 'boolean' } }, 'Sure?', { kind: 'confirm' }],
  [{ a: { type: 'string', enum: ['x', 1, 'y'] } }, 'Which?', { kind: 'select', options: ['x', 'y'] }],
  [
    { a: { type: 'string', oneOf: [{ const: 'r', title: 'Red' }, { const: 'g' }, {}] } },
    'Which?',
    { kind: 'select', options: ['Red', 'g'] },
  ],
  [
    { a: { type: 'string', oneOf: ['ui', 'main'].map((folder) => ({ const: folder, title: 'index.ts' })) } },
    'Which?',
    { kind: 'select', options: ['index.ts (ui)', 'index.ts (main)'] },
  ],
  [
    { a: { type: 'string', description: 'comma-separated numbers' } },
    'Which parts?\n\n 1. One \n2.  Two\nThanks',
    { kind: 'multiSelect', title: 'Which parts?', options: ['One', 'Two'] },
  ],
  [
    { a: { type: 'string', description: 'comma-separated' } },
    'Which?',
    { kind: 'input', placeholder: 'comma-separated' },
  ],
  [{ a: { type: 'string', description: '' } }, 'Name?', { kind: 'input' }],
  [undefined, 'Go on?', { kind: 'confirm' }],
])('chooses the right card for %j', (properties, message, expected) => {
  expect(classifyElicitation({ properties }, message)).toEqual(expected);
});
