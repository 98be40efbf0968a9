import { beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { MAX_COMMAND_REPLAY_CWDS, PageMessenger } from './pageMessenger';

let events: MainEvent[];
const onEvent = vi.fn();
let messenger: PageMessenger;

beforeEach(() => {
  events = [];
  onEvent.mockClear();
  messenger = new PageMessenger({ nativeNotifications: { onEvent } });
  messenger.setEmitter((event) => events.push(event));
});

it('leaves out missing fields', () => {
  messenger.error('s', 'It failed', '');
  messenger.streamCancelling('s', []);
  messenger.error('s', { text: 'Later', kind: 'rate_limit', retryAtMs: 0 });
  expect(events).toStrictEqual([
    { type: 'error', sessionId: 's', text: 'It failed' },
    { type: 'streamCancelling', sessionId: 's' },
    { type: 'error', sessionId: 's', text: 'Later', kind: 'rate_limit', retryAtMs: 0 },
  ]);
});

it('passes events on to the desktop notifications, even without a page', () => {
  messenger.setEmitter(undefined);
  messenger.post({ type: 'streamStart', sessionId: 's' });
  messenger.post({ type: 'requestApproval', sessionId: 's', toolCallId: 't', options: [] });
  messenger.post({ type: 'agentDone', sessionId: 's', aborted: true });
  expect(onEvent.mock.calls.map(([{ type }]) => type)).toEqual(['requestApproval', 'agentDone']);
});

it('remembers the commands of the most recently announced folders', () => {
  const folders = Array.from({ length: MAX_COMMAND_REPLAY_CWDS }, (_, index) => `/${index}`);
  for (const cwd of folders) messenger.cwdAvailableCommands(cwd, []);
  messenger.cwdAvailableCommands('/0', []);
  events = [];
  messenger.cwdAvailableCommands('/new', []);
  expect(events).toEqual([
    { type: 'availableCommandsInvalidated', cwd: '/1' },
    { type: 'cwdAvailableCommands', cwd: '/new', commands: [] },
  ]);
  expect(messenger.getLastAvailableCommands().map(([cwd]) => cwd)).toEqual([...folders.slice(2), '/0', '/new']);

  events = [];
  messenger.clearAvailableCommands('/unknown');
  expect(events).toEqual([]);
  messenger.clearAvailableCommands();
  expect(events).toHaveLength(MAX_COMMAND_REPLAY_CWDS);
  expect(messenger.getLastAvailableCommands()).toEqual([]);
});
