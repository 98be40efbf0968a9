import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AcpRequestHandler, SessionCallbacks, SubagentReplayCommit } from '../types';
import { packSessionUpdates } from './acpStreams';
import type { AcpClientDeps } from './pendingRequests';
import { handleSessionUpdate, ingestTodoCall } from './sessionUpdates';
import { StreamCallbackRouter } from './streamRouter';
import { SubagentRegistry } from './subagentRegistry';
import { SubagentRequestLifecycle } from './subagentReplay';
import { toolCallParams, toolCallUpdateParams } from './toolCallParams';

beforeEach(() => {
  vi.useFakeTimers();
  for (const method of ['info', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Creates a connection without a process. Its callbacks are recorded in `events` as [name, …arguments]. */
function connection() {
  const events: unknown[][] = [];
  const recorder = new Proxy(
    {},
    {
      get:
        (_, name) =>
        (...args: unknown[]) =>
          void events.push([name, ...args.filter((arg) => !(arg instanceof AbortSignal))]),
    },
  );
  const callbacks = recorder as SessionCallbacks;
  const subagents = new SubagentRegistry();
  const deps: AcpClientDeps = {
    callbacks,
    subagents,
    subagentReplay: new SubagentRequestLifecycle(subagents, callbacks),
    streamRouter: new StreamCallbackRouter(),
    requestHandlersBySession: new Map(),
    elicitationResolvers: new Map(),
    isStopped: () => false,
  };
  deps.streamRouter.promotePromptBag('parent', recorder);
  const source = new AbortController().signal;
  const update = (sessionId: string, fields: object) =>
    handleSessionUpdate({ sessionId, update: fields as { sessionUpdate: string } }, deps, source);
  return { deps, events, update };
}

const text = (sessionUpdate: string, value: string, messageId?: string) => ({
  sessionUpdate,
  messageId,
  content: { type: 'text', text: value },
});

it('drops text without a message id, but keeps artifacts', () => {
  const { events, update } = connection();
  update('parent', text('agent_message_chunk', 'lost'));
  update('parent', {
    ...text('agent_message_chunk', 'kept', 'm'),
    _meta: { vexel: { requestedModelId: 'a', responseModelId: 'b' } },
  });
  update('parent', {
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'resource_link', uri: '/tmp/a b.png', name: 'a b.png', size: null },
  });
  update('parent', { sessionUpdate: 'session_info_update', title: '  ' });
  expect(events).toEqual([
    ['onToken', 'kept', 'm', { requestedModelId: 'a', responseModelId: 'b' }],
    ['onArtifact', { uri: 'file:///tmp/a%20b.png', name: 'a b.png' }, undefined],
  ]);
});

it('merges pieces of one text that arrived together and keeps the order', () => {
  const notify = (params: object) => ({ jsonrpc: '2.0' as const, method: 'session/update', params });
  const piece = (value: string, messageId = 'm', kind = 'agent_message_chunk') =>
    notify({ sessionId: 's', update: text(kind, value, messageId) });
  const answer = { jsonrpc: '2.0' as const, id: 1, result: {} };
  const plan = notify({ sessionId: 's', update: { sessionUpdate: 'plan', entries: [] } });
  const packed = packSessionUpdates([
    piece('a'),
    piece('b'),
    piece('c', 'm', 'agent_thought_chunk'),
    plan,
    piece('d'),
    answer,
    piece('e'),
    piece('f', 'n'),
  ]);
  const summary = packed.map((message) =>
    'params' in message
      ? (message.params as { update: { content?: { text: string } } }[]).map(({ update }) => update.content?.text)
      : 'answer',
  );
  expect(summary).toEqual([['ab', 'c', undefined, 'd'], 'answer', ['e', 'f']]);
});

it('sends at most two pending tool updates per time window, and drops them when another status arrives', () => {
  const { events, update } = connection();
  const send = (status: string, generatedChars: number, toolCallId = 't') =>
    update('parent', { sessionUpdate: 'tool_call_update', toolCallId, status, _meta: { generatedChars } });
  const passed = () =>
    events.splice(0).map(([, id, params]) => [id, (params as { generatedChars: number }).generatedChars]);
  send('pending', 1);
  send('pending', 2);
  send('pending', 3);
  expect(passed()).toEqual([['t', 1]]);
  vi.advanceTimersByTime(500);
  expect(passed()).toEqual([['t', 3]]);
  send('pending', 4);
  send('pending', 5);
  send('completed', 6);
  vi.advanceTimersByTime(1000);
  expect(passed()).toEqual([
    ['t', 4],
    ['t', 6],
  ]);
});

describe('tool calls', () => {
  it.each([
    [{ name: null, kind: 'edit' }, 'edit', undefined, undefined],
    [{ title: 'Agent', kind: 'other' }, 'subagent', 'subagent', undefined],
    [{ name: 'delete_repository' }, 'other', undefined, 'delete_repository'],
    [{ name: 'Read' }, 'other', undefined, 'Read (MCP)'],
    [{ title: 'Still running the tests' }, 'other', undefined, undefined],
  ])('names %o %s, and %s in an update', (call, name, updateName, ownName) => {
    const params = toolCallParams(call);
    expect([params.name, toolCallUpdateParams(call).name, params.ownName]).toEqual([name, updateName, ownName]);
  });

  it('include their content and everything else that the window shows', () => {
    const content = [
      { type: 'content', content: { type: 'text', text: 'hello' } },
      { type: 'diff', path: 'a.ts', oldText: null, newText: 'x' },
      { type: 'terminal', terminalId: 'term_1' },
      { type: 'session', sessionId: 'child' },
    ];
    const _meta = { bashControlWait: { commands: [{ command: 'make', startedAt: 5 }, 'junk'] } };
    const rawOutput = { details: { handoff: true } };
    expect(
      toolCallUpdateParams({ toolCallId: 't', status: 'completed', content, locations: null, rawOutput, _meta }),
    ).toEqual({
      content: 'hello\n[diff] a.ts\n[terminal term_1]',
      diffs: [{ path: 'a.ts', oldText: '', newText: 'x' }],
      subagentSessionId: 'child',
      backgroundWaitCommands: [{ command: 'make' }],
      status: 'completed',
      handoff: true,
      rawOutput,
    });
  });
});

it('accepts only a complete, valid todo list for the whole session', () => {
  const emit = vi.fn();
  const result = (kind: string, extra = {}) => ({
    ...extra,
    details: { schemaVersion: 1, scope: { kind }, todos: [{ content: 'a', status: 'pending' }] },
  });
  ingestTodoCall(emit, 's', 'create_todos', result('phase'));
  ingestTodoCall(emit, 's', 'create_todos', result('global', { isError: true }));
  ingestTodoCall(emit, 's', 'read', result('global'));
  expect(emit).not.toHaveBeenCalled();
  ingestTodoCall(emit, 's', 'create_todos', result('global'));
  expect(emit).toHaveBeenCalledExactlyOnceWith('s', [{ content: 'a', status: 'pending' }]);
});

describe('subagents', () => {
  const announce = (sessionId: string, state: object = { state: 'running' }) => ({
    sessionUpdate: 'subagent_update',
    sessionId,
    state,
  });

  it('never reach the stream of a turn, and belong to the parent that announced them first', () => {
    const { deps, events, update } = connection();
    update('parent', announce('child'));
    update('parent', announce('child'));
    update('thief', announce('child'));
    update('child', text('agent_message_chunk', 'hi', 'm'));
    update('child', announce('grandchild'));
    // The sender may be a subagent that isn't announced yet, but updates about the session itself are accepted.
    update('unknown', text('agent_message_chunk', 'hi', 'm'));
    update('unknown', { sessionUpdate: 'usage_update', used: 1, size: 2 });
    expect(events.map(([name, session]) => [name, session])).toEqual([
      ['onSubagentUpdate', 'parent'],
      ['onSubagentNotification', 'parent'],
      ['onSubagentUpdate', 'parent'],
      ['onUsageUpdate', 'unknown'],
    ]);
    expect(deps.subagents.childSessionIds('parent')).toEqual(['child', 'grandchild']);
  });

  it('leave no question open after they were cancelled, except for those of other subagents', () => {
    const { deps, events, update } = connection();
    const cancelPermissionRequests = vi.fn(() => ({
      toolCallIds: ['t'],
      childToolCallIds: new Map([['child', ['t']]]),
    }));
    deps.requestHandlersBySession.set('parent', { cancelPermissionRequests } as unknown as AcpRequestHandler);
    update('parent', announce('child'));
    const resolve = vi.fn();
    const question = { resolve, reject: vi.fn(), params: { message: '', schema: {}, toolCallId: 't' } };
    deps.elicitationResolvers.set('q', { ...question, acpSessionId: 'child' });
    deps.elicitationResolvers.set('other', { ...question, acpSessionId: 'sibling' });
    update('parent', announce('child', { state: 'idle', stopReason: 'end_turn' }));
    expect(resolve).not.toHaveBeenCalled();
    update('parent', announce('child', { state: 'idle', stopReason: 'cancelled' }));
    expect(resolve).toHaveBeenCalledExactlyOnceWith({ cancelled: true });
    expect([...deps.elicitationResolvers.keys()]).toEqual(['other']);
    expect(events.slice(-2)).toEqual([
      ['onPermissionRequestsCancelled', 'parent', ['t'], 'child'],
      ['onElicitationCancelled', 'parent', 'q', 'child'],
    ]);
  });

  it('are delivered together when their parent is loaded, and not at all if loading fails', async () => {
    const { deps, events, update } = connection();
    update('parent', announce('old'));
    events.length = 0;
    const message = {
      sessionUpdate: 'session_message',
      senderSessionId: 'parent',
      recipientSessionId: 'new',
      messageId: 'm',
    };
    const replay = (outcome: Promise<string>) =>
      deps.subagentReplay.run('parent', () => {
        update('parent', announce('new'));
        update('parent', message);
        update('parent', message);
        update('new', text('agent_message_chunk', 'history', 'm'));
        update('parent', text('agent_message_chunk', 'own history', 'm'));
        return outcome;
      });

    await expect(replay(Promise.reject(new Error('gone')))).rejects.toThrow('gone');
    expect(events.map(([name]) => name)).toEqual(['onSubagentReplayStarted', 'onToken', 'onSubagentReplayRolledBack']);
    expect(deps.subagents.childSessionIds('parent')).toEqual(['old']);

    events.length = 0;
    expect(await replay(Promise.resolve('loaded'))).toBe('loaded');
    expect(events.map(([name]) => name)).toEqual([
      'onSubagentReplayStarted',
      'onToken',
      'onSubagentReplayCommitted',
      'onSubagentNotification',
    ]);
    const commit = events[2]![2] as SubagentReplayCommit;
    expect(commit).toMatchObject({
      updates: [{ sessionId: 'new' }],
      notifications: [{ sessionId: 'new' }],
      directedMessages: [{ childSessionId: 'new', sourceMessageId: 'm' }],
    });
    // The history doesn't contain what a subagent is doing now.
    expect(commit.updates[0]).not.toHaveProperty('state');
  });
});
