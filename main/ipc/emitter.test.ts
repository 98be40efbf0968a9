import { beforeEach, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { createEmitter } from './emitter';

/** What a busy page receives later. */
const waiting = new Map<unknown, unknown>();
const emit = createEmitter(() => ({
  isDestroyed: () => false,
  send(_channel, value, key: unknown = value) {
    waiting.delete(key);
    waiting.set(key, value);
  },
}));
beforeEach(() => waiting.clear());

it('sends only the latest output of each running command to a busy page, but everything else', () => {
  const update = (toolCallId: string, content: string, fields = {}): MainEvent => {
    return { type: 'toolCallUpdate', sessionId: 'session', toolCallId, status: 'in_progress', content, ...fields };
  };
  const others = [{ diffs: [] }, { handoff: true }, { handoff: true }, { status: 'failed' }, { status: 'failed' }];

  for (const output of ['1', '1 2', '1 2 3']) {
    emit(update('build', output));
    emit(update('test', output));
  }
  for (const fields of others) emit(update('build', '1 2 3 4', fields));

  expect([...waiting.values()]).toEqual([
    update('build', '1 2 3'),
    update('test', '1 2 3'),
    ...others.map((fields) => update('build', '1 2 3 4', fields)),
  ]);
});

it('sends the last output from before the end of a turn, and from before another call with the same id', () => {
  const update: MainEvent = { type: 'toolCallUpdate', sessionId: 'session', toolCallId: 'build', content: '1' };
  const events: MainEvent[] = [
    update,
    { type: 'toolCall', sessionId: 'session', toolCallId: 'build', name: 'bash', args: {} },
    { ...update },
    { type: 'agentDone', sessionId: 'session', aborted: false },
    { ...update },
  ];
  events.forEach(emit);
  expect([...waiting.values()]).toEqual(events);
});

it('sends only the latest output of the commands of subagents', () => {
  const event = (sessionId: string, content: unknown[], fields = {}): MainEvent => {
    const update = { sessionUpdate: 'tool_call_update', toolCallId: 'build', content, ...fields };
    return { type: 'subagentNotification', sessionId: 'session', notification: { sessionId, update } };
  };
  const others = [
    event('child 1', [{ type: 'session', sessionId: 'its own subagent' }]),
    event('child 1', ['1 2 3'], { title: 'Build' }),
    event('child 1', ['1 2 3'], { status: 'completed' }),
    event('child 1', ['Hello'], { sessionUpdate: 'agent_message_chunk' }),
    event('child 1', ['Hello'], { sessionUpdate: 'agent_message_chunk' }),
  ];

  for (const output of ['1', '1 2']) {
    emit(event('child 1', [output]));
    emit(event('child 2', [output]));
  }
  others.forEach(emit);

  expect([...waiting.values()]).toEqual([event('child 1', ['1 2']), event('child 2', ['1 2']), ...others]);
});
