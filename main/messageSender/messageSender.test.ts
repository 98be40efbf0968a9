// What happens to a prompt and its turn: on the page, in the session's file, and when the agent, the connection or the
// application ends.
import path from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { MainEventType } from '@/bridge/events';
import { markAppQuitting, resetAppQuitting } from '@/main/core/quitting';
import {
  RemoteSessionError,
  RemoteSessionLostError,
  RemoteSessionPendingAttachError,
  type RemoteSessionRefusal,
  RemoteSessionTakenOverError,
  RemoteSessionUnreachableError,
  RemoteWorkspaceSuspendedError,
} from '@/main/core/remoteSessionErrors';
import { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import { OPTION_TIMEOUT_MS } from '@/main/sessionProvider/handler/sessionOptions';
import { buildSessionState } from '@/main/sessionProvider/handler/sessionState';
import type { AcpConnection } from '@/main/sessionProvider/types';
import { loadNonStreamingMessages } from '@/main/sessions/loadConversation';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import { EXT_BACKGROUND_RUN_END_NOTIFICATION, EXT_BACKGROUND_RUN_START_NOTIFICATION } from '@/shared/acp/vendor';
import { harnessSessionsDir } from '@/shared/constants/paths';
import type { MessageInput } from '@/shared/types/message';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import type { Step } from '@/test/doubles/harness/steps';
import { MODELS } from '@/test/doubles/harness/session';
import { heldTurn, useMessagingFixture } from './testing/messagingFixture';

const fixture = useMessagingFixture();
const { home, script, send, eventsOf, when, spoken, stored, storedTexts, received, whenStarting } = fixture;
/** The folder of the agent's logs. */
const logs = () => harnessSessionsDir(path.join(home(), '.config/vexel/harness'));

describe('a turn', () => {
  it('streams to the page and is stored in the session file, in the same order', async () => {
    expect(await send('/script tools')).toBe('delivered');

    // The agent lists its commands when a session opens, which can overlap with the first turn.
    const ignored: MainEventType[] = ['toolCallUpdate', 'usageUpdate', 'sessionAvailableCommands'];
    const types = fixture.events.map(({ type }) => type).filter((type) => !ignored.includes(type));
    expect(types.slice(types.indexOf('streamStart')).filter((type, index, all) => type !== all[index - 1])).toEqual([
      'streamStart',
      'thinkToken',
      'thinkDone',
      'streamToken',
      'toolCall',
      'toolCallResult',
      'toolCall',
      'toolCallResult',
      'streamToken',
      'streamEnd',
      'agentDone',
    ]);
    const { messages, ...record } = stored();
    expect(
      messages.map((message) => ('tool_calls' in message ? message.tool_calls?.map(({ name }) => name) : message.role)),
    ).toEqual(['user', ['think'], 'tool', 'assistant', ['read', 'edit'], 'tool', 'tool', 'assistant']);
    expect(messages.at(-2)).toMatchObject({ name: 'edit', success: true, diffs: [{ path: 'src/config.ts' }] });
    expect(record).toMatchObject({
      status: 'review',
      needsInput: true,
      acpSessionId: fixture.handler.getSessionState(fixture.session.id)?.acpSessionId,
    });
    expect(Object.keys(stored()).at(-1)).toBe('messages');
  });

  it('accepts the next prompt as soon as the page is notified of its end, and not before', async () => {
    let next: Promise<string> | undefined;
    fixture.onEvent = ({ type }) => {
      if (type === 'agentDone') setImmediate(() => (next ??= send('two')));
    };
    const first = send('one');
    expect(await send('too early')).toBe('refused');
    await when('streamToken');
    expect(await send('still too early')).toBe('refused');
    expect(await first).toBe('delivered');
    expect(await next).toBe('delivered');
    expect(stored().messages.flatMap(({ role, content }) => (role === 'user' ? content : []))).toEqual(['one', 'two']);
  });

  it('accepts the next prompt as soon as the page is notified of a failure, and the mode that is chosen then', async () => {
    let next: Promise<string> | undefined;
    let second: Promise<string> | undefined;
    script({ replies: { Hello: [{ say: 'Half' }, { exit: 1 }] } });
    fixture.onEvent = ({ type }) => {
      if (type !== 'error' || next) return;
      next = send('/script state', { permissionMode: 'yolo' });
      second = send('Too early', { permissionMode: 'yolo' });
      void fixture.sender.setPermissionMode('plan', fixture.session.id);
    };
    expect(await send('Hello')).toBe('delivered');
    expect([await next, await second]).toEqual(['delivered', 'refused']);
    expect(spoken()).toContain('"mode": "plan"');
  });

  it('waits for the user until the last of several permission requests is answered', async () => {
    const sent = send('two permissions');
    await when('requestApproval', 2);
    const waiting = fixture.sender.getPendingApprovalMessages(fixture.session.id);
    expect(waiting).toEqual(eventsOf('requestApproval'));
    expect(waiting[0]).toMatchObject({
      name: 'execute',
      options: expect.arrayContaining([expect.objectContaining({ kind: 'allow_once' })]),
    });

    fixture.sender.resolveApproval(waiting[0]!.approvalId!, 'allow_once');
    expect(fixture.sender.getPendingApprovalMessages(fixture.session.id)).toEqual([waiting[1]]);
    await fixture.store.whenWritten();
    expect(stored()).toMatchObject({ status: 'review', needsInput: true });
    fixture.sender.resolveApproval(waiting[1]!.approvalId!, 'reject_once');
    await expect.poll(() => stored()).toMatchObject({ status: 'in-progress', needsInput: false });
    await sent;
    expect(spoken()).toContain('Allowed: 1 of 2');
  });

  it('also waits for the answer to a question, which can be shown again', async () => {
    const sent = send(`/script ${JSON.stringify([{ together: ['permission', 'question select'] }])}`);
    await Promise.all([when('requestApproval'), when('elicitationRequest')]);
    const [question] = fixture.sender.getPendingElicitationMessages(fixture.session.id);
    expect(question).toEqual(eventsOf('elicitationRequest')[0]);

    fixture.sender.resolveElicitation(question!.id, { value: 'red', cancelled: false });
    await fixture.store.whenWritten();
    expect(stored()).toMatchObject({ status: 'review', needsInput: true });
    fixture.sender.resolveApproval(eventsOf('requestApproval')[0]!.approvalId!, 'allow_once');
    expect(await sent).toBe('delivered');
    expect(spoken()).toContain('"red"');
    expect(fixture.sender.getPendingElicitationMessages(fixture.session.id)).toEqual([]);
  });

  it('removes only the permission request that the agent withdraws, and stops waiting after the last one', async () => {
    const [first, second] = [gateIn(home()), gateIn(home())];
    const line = (message: object) => ({ line: JSON.stringify({ jsonrpc: '2.0', ...message }) });
    const ask = (id: string) =>
      line({
        id,
        method: 'session/request_permission',
        params: {
          sessionId: '$SESSION',
          toolCall: { toolCallId: id },
          options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
        },
      });
    const withdraw = (requestId: string) => line({ method: '$/cancel_request', params: { requestId } });
    const withdrawals = [{ gate: first.file }, withdraw('first'), { gate: second.file }, withdraw('second')];
    const sent = send(`/script ${JSON.stringify([ask('first'), ask('second'), ...withdrawals, 'hang'])}`);
    await when('requestApproval', 2);
    first.open();
    await when('approvalCancelled');
    expect(eventsOf('approvalCancelled')).toMatchObject([{ toolCallIds: ['first'] }]);
    expect(fixture.sender.getPendingApprovalMessages()).toMatchObject([{ toolCallId: 'second' }]);
    await fixture.store.whenWritten();
    expect(stored()).toMatchObject({ status: 'review', needsInput: true });
    second.open();
    await expect.poll(() => stored()).toMatchObject({ status: 'in-progress', needsInput: false });
    await fixture.sender.abortSession(fixture.session.id);
    await sent;
  });

  it('keeps two messages of the agent apart', async () => {
    const update = {
      sessionUpdate: 'agent_message_chunk',
      messageId: 'second',
      content: { type: 'text', text: 'Two.' },
    };
    await send(`/script ${JSON.stringify([{ say: 'One.' }, { update }])}`);
    expect(storedTexts().slice(1)).toEqual(['assistant: One.', 'assistant: Two.']);
  });

  it('is followed by an unprompted turn, which does not change the stored messages', async () => {
    const gate = gateIn(home());
    await send(`/script wake 0 ${gate.file}`);
    const before = stored().messages;
    gate.open();
    await when('agentDone', 2);
    expect(spoken()).toContain('Here I am again');
    expect([eventsOf('streamStart').length, eventsOf('streamEnd').length]).toEqual([2, 2]);
    expect(stored().messages).toEqual(before);
    expect(fixture.sender.streamingSessionIds).toEqual([]);
  });

  it("shares the todo list and the agent's choice of a model with unprompted turns", async () => {
    const gate = gateIn(home());
    const [todos, model] = [[{ content: 'Rest', status: 'pending' }], MODELS.at(-1)!.id];
    const details = { schemaVersion: 1, scope: { kind: 'global' }, todos };
    const run: Step[] = [
      { gate: gate.file },
      { notify: EXT_BACKGROUND_RUN_START_NOTIFICATION },
      { tool: { name: 'create_todos', kind: 'other', result: { details } } },
      { tool: { name: 'set_model', kind: 'other', input: { model } } },
      { notify: EXT_BACKGROUND_RUN_END_NOTIFICATION },
    ];
    await send(`/script ${JSON.stringify([{ together: [run, { stop: 'end_turn' }] }])}`);
    gate.open();
    await when('agentDone', 2);
    expect(eventsOf('todosUpdate')).toMatchObject([{ todos }]);
    expect(eventsOf('modelChanged').at(-1)).toMatchObject({ modelId: model });
    expect(eventsOf('toolCall')).toMatchObject([{ name: 'create_todos' }]);
    await fixture.store.whenWritten();
    expect(stored().modelHistory.at(-1)).toMatchObject({ modelId: model });
  });

  it('can show the open tool calls of an unprompted turn after a reload', async () => {
    const [begin, end] = [gateIn(home()), gateIn(home())];
    const run: Step[] = [
      { gate: begin.file },
      { tool: { name: 'read', kind: 'read' } },
      { tool: { name: 'bash', kind: 'execute', gate: end.file } },
      { notify: EXT_BACKGROUND_RUN_END_NOTIFICATION },
    ];
    await send(`/script ${JSON.stringify([{ together: [run, { stop: 'end_turn' }] }])}`);
    begin.open();
    await when('toolCall', 2);
    const openCalls = () => fixture.sender.getOpenToolCallMessages(fixture.session.id);
    expect(openCalls()).toMatchObject([{ type: 'toolCall', name: 'bash', status: 'in_progress' }]);
    end.open();
    await when('agentDone', 2);
    expect(openCalls()).toEqual([]);
  });
});

describe('a prompt', () => {
  it('is stored once the agent has started, but before it receives the prompt', async () => {
    const gate = gateIn(home());
    script({ startGate: gate.file });
    const sent = send('Hello', { id: 'p' });
    await whenStarting();
    expect(storedTexts()).toEqual([]);
    expect(fixture.sender.pendingPrompt(fixture.session.id)).toMatchObject({ content: 'Hello', messageId: 'p' });
    let storedBefore: unknown;
    vi.spyOn(fixture.handler, 'sendMessage').mockImplementationOnce(
      async () => void (storedBefore = stored().messages),
    );
    gate.open();
    await sent;
    expect(storedBefore).toMatchObject([{ content: 'Hello', messageId: 'p' }]);
  });

  it.each<[string, Script, Partial<MessageInput>, string]>([
    ['the agent dies before it says anything', { prompts: [[{ exit: 1 }]] }, {}, 'refused'],
    ['nobody is signed in', { signedIn: false }, {}, 'refused'],
    ['an attached file is gone', {}, { attachments: [{ path: '/gone/notes.txt' }] }, 'unsendable'],
  ])('is taken back when %s', async (_, setUp, message, outcome) => {
    script(setUp);
    expect(await send('Hello', message)).toBe(outcome);
    expect(eventsOf('error')).toHaveLength(1);
    expect(storedTexts()).toEqual([]);
    expect(stored().status).not.toBe('in-progress');
  });

  it('is refused when an unprompted turn begins, whose end still reaches the page', async () => {
    const tell = (method: string) =>
      fixture.acpCallbacks.onExtNotification('', method, { sessionId: stored().acpSessionId, stopReason: 'end_turn' });
    fixture.onEvent = ({ type }) => {
      if (type !== 'streamStart') return;
      fixture.onEvent = undefined;
      tell(EXT_BACKGROUND_RUN_START_NOTIFICATION);
      setImmediate(() => tell(EXT_BACKGROUND_RUN_END_NOTIFICATION));
    };
    expect(await send('Hello')).toBe('refused');
    await when('agentDone');
    expect(eventsOf('agentDone')).toHaveLength(1);
    expect(storedTexts()).toEqual([]);
  });

  it('is taken back when the agent is busy, whose other work the user can then stop', async () => {
    const { session, sender } = fixture;
    const refusal = { fail: 'session s already has a prompt in progress' };
    expect(await send(`/script ${JSON.stringify([{ say: 'Other work.' }, refusal])}`)).toBe('refused');
    expect(storedTexts()).toEqual([]);
    // This event would make the page send the next queued prompt before this one has returned to the queue.
    expect(eventsOf('agentDone')).toEqual([]);
    expect(sender.streamingSessionIds).toEqual([session.id]);
    await sender.abortSession(session.id);
    expect(eventsOf('agentDone')).toMatchObject([{ aborted: true }]);
    await expect.poll(() => received('session/cancel')).toHaveLength(1);
  });

  it('is taken back when the agent cannot start', async () => {
    script({ exitAtStart: 3 });
    const before = (await fixture.store.update(fixture.session.id, { lastUserPromptAt: '2020-01-01T00:00:00.000Z' }))!;
    await expect(send('Hello')).rejects.toThrow();
    expect(stored()).toMatchObject({
      messages: [],
      lastUserPromptAt: before.lastUserPromptAt,
      updatedAt: before.updatedAt,
    });
    script({});
    expect(await send('Hello')).toBe('delivered');
  });
});

it.each([
  ['the agent dies, and continues with a new agent', 'die', 'error', 1],
  // The same agent continues if it still considers the sign-in valid. It must not use the returned steer.
  ['the sign-in expires, and continues with the same agent', 'fail auth', 'authRequired', 0],
] as const)('keeps half a reply and returns its steers when %s', async (_case, end, event, loads) => {
  const gate = gateIn(home());
  const prompt = heldTurn(gate, end);
  const sent = send(prompt);
  await when('streamToken');
  await fixture.sender.steers.send(fixture.session.id, 'Left');
  gate.open();
  expect(await sent).toBe('delivered');
  expect(eventsOf(event)).toHaveLength(1);
  expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
  expect(storedTexts()).toEqual([`user: ${prompt}`, `assistant: ${spoken()}`]);
  expect(await send('/script steer 1')).toBe('delivered');
  expect(eventsOf('steerAcknowledged')).toEqual([]);
  expect(received('session/load')).toHaveLength(loads);
});

it('keeps the refusal of a prompt with the conversation until the next prompt', async () => {
  const shownLater = async () => (await loadNonStreamingMessages(stored(), logs())).context.turnError?.text;
  await send('/script [{"stop":"refusal"}]');
  expect(eventsOf('error')).toMatchObject([{ text: 'Agent refused the request' }]);
  expect(await shownLater()).toBe('Agent refused the request');
  await send('Hello');
  expect(await shownLater()).toBeUndefined();
});

it.each(['max_tokens', 'max_turn_requests'])('reports a turn that ended early because of %s', async (stop) => {
  const prompt = `/script ${JSON.stringify([{ say: 'Half.' }, { stop }])}`;
  expect(await send(prompt)).toBe('delivered');
  expect(eventsOf('error')).toMatchObject([{ text: expect.stringContaining('before it had finished') }]);
  expect(storedTexts()).toEqual([`user: ${prompt}`, 'assistant: Half.']);
});

it('stores the steers of a turn where the agent picked them up, and shows them once with or without its log', async () => {
  const gate = gateIn(home());
  const prompt = heldTurn(gate);
  const sent = send(prompt);
  await when('streamToken');
  await fixture.sender.steers.send(fixture.session.id, 'Left');
  gate.open();
  await sent;
  const texts = [`user: ${prompt}`, expect.stringMatching(/^assistant: Going on/), 'user: Left'];
  expect(storedTexts()).toEqual([...texts, expect.stringMatching(/^assistant: Understood.*Left/)]);
  for (const [root, isLogged] of [
    [logs(), true],
    [`${logs()}-gone`, false],
  ] as const) {
    const { messages } = await loadNonStreamingMessages(stored(), root);
    expect(messages.flatMap((item) => (item.type === 'user' ? item.content : []))).toEqual([prompt, 'Left']);
    expect(messages.some((item) => 'stopReason' in item)).toBe(isLogged);
  }
});

it('can save a reply that is still streaming, without storing it twice', async () => {
  const gate = gateIn(home());
  const prompt = heldTurn(gate, { say: 'And done.' });
  const sent = send(prompt);
  await when('streamToken');
  await fixture.sender.saveStreamContexts(true);
  expect(storedTexts()[1]).toMatch(/^assistant: Going on/);
  gate.open();
  await sent;
  expect(storedTexts()).toEqual([`user: ${prompt}`, `assistant: ${spoken()}`]);
});

it.each([true, false])(
  'stores a tool call once and in order if it is saved while it runs (quitting: %s)',
  async (quitting) => {
    const call = { sessionUpdate: 'tool_call', toolCallId: 't', title: 'Read', kind: 'read', status: 'in_progress' };
    const end = { sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'completed' };
    let saved: Promise<void> | undefined;
    fixture.onEvent = ({ type }) => {
      if (type === 'streamToken') saved ??= fixture.sender.saveStreamContexts(quitting);
    };
    await send(`/script ${JSON.stringify([{ update: call }, { say: 'Reading it now.' }, { update: end }])}`);
    await saved;
    expect(stored().messages.slice(1)).toMatchObject([
      { tool_calls: [{ id: 't', name: 'read' }] },
      { tool_call_id: 't', success: true },
      { content: 'Reading it now.' },
    ]);
  },
);

it('stores a tool call once if announced twice, and as successful if only the end of its turn is reported', async () => {
  const call = {
    sessionUpdate: 'tool_call',
    toolCallId: 't',
    kind: 'read',
    rawInput: { path: 'a' },
    status: 'pending',
  };
  const again = { sessionUpdate: 'tool_call', toolCallId: 't', status: 'in_progress' };
  await send(`/script ${JSON.stringify([{ update: call }, { update: again }, { say: 'Read.' }])}`);
  expect(stored().messages.slice(1)).toMatchObject([
    { tool_calls: [{ id: 't', name: 'read', args: { path: 'a' } }] },
    { tool_call_id: 't', success: true },
    { content: 'Read.' },
  ]);
});

it('keeps a prompt in the conversation that the agent has not answered when the application exits', async () => {
  const sent = send('/script hang');
  await expect.poll(() => received('session/prompt')).toHaveLength(1);
  onTestFinished(resetAppQuitting);
  markAppQuitting();
  await fixture.handler.dispose();
  // The page must not return it to the composer.
  expect(await sent).toBe('delivered');
  expect(storedTexts()).toEqual(['user: /script hang']);
});

describe('in a remote workspace', () => {
  const prompts = async () => (await fixture.store.get(fixture.session.id))?.messages.map(({ content }) => content);

  beforeEach(async () => {
    vi.resetAllMocks();
    const environment = { kind: 'remote', workspaceId: 'ws-1' } as const;
    fixture.session = (await fixture.sessions.newSession('code', { isWorktree: false, environment }))!;
    // Like the real service, this stores the session's folder while its first send is still running.
    fixture.remote.start.create.mockImplementation(async () => {
      await fixture.store.update(fixture.session.id, { cwd: '/home/dev/shop', isWorktree: true });
      return new RemoteSessionPendingAttachError('There.');
    });
  });

  it('returns a prompt with a file that only this machine has, without starting the workspace', async () => {
    const attachments = [{ path: '/home/me/report.pdf', mimeType: 'application/pdf', blobId: 'a' }];
    expect(await send('Read this', { attachments })).toBe('unsendable');
    expect(eventsOf('error')).toMatchObject([{ text: expect.stringContaining('runs on another machine') }]);
    expect(fixture.remote.start.create).not.toHaveBeenCalled();
    expect(await prompts()).toEqual([]);
  });

  it('returns a prompt without a connection, but keeps the folder that the start has stored', async () => {
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', fixture.session.id);
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    expect(await send('Hello')).toBe('refused');
    expect(await prompts()).toEqual([]);
    expect(await fixture.store.get(fixture.session.id)).toMatchObject({
      cwd: '/home/dev/shop',
      acpSessionId: 'acp-away',
    });
    expect(eventsOf('error')).toMatchObject([{ text: expect.stringContaining('not connected') }]);

    // The remote session is not created a second time.
    expect(await send('Again')).toBe('refused');
    expect(fixture.remote.start.create).toHaveBeenCalledOnce();
  });

  /** Sends a prompt and loses the connection during its turn. */
  async function loseConnection(steer?: string) {
    const { session, sender } = fixture;
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', session.id);
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    const lost = Object.assign(new Error('The link is lost.'), { data: { kind: 'transport_failure' } });
    const link = new AbortController();
    const prompt = vi.fn(() => new Promise((_, reject) => link.signal.addEventListener('abort', () => reject(lost))));
    const setSessionConfigOption = async () => ({ configOptions: [] });
    const extMethod = async () => ({ status: 'injected' });
    const connection = { signal: link.signal, setSessionConfigOption, prompt, extMethod };
    provider.setConnection(connection as unknown as AcpConnection);
    provider.continueTurn(state, false);
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    const sent = send('Hello');
    await expect.poll(() => prompt.mock.calls.length).toBe(1);
    if (steer) await sender.steers.send(session.id, steer);
    link.abort();
    provider.setConnection(null);
    return { provider, lost, sent };
  }

  it('reconnects a running turn when the user needs it, and keeps its messages if the connection is lost for good', async () => {
    const { sender, session, store } = fixture;
    const { attach } = fixture.remote.attach;
    const { provider, lost, sent } = await loseConnection('Go on');
    attach.mockClear();
    await sender.connect((await store.get(session.id))!, true);
    expect(attach).toHaveBeenCalledOnce();
    // The second one is for a page that was reloaded in the meantime.
    const isLost = { event: { kind: 'auto_retry_start' } };
    expect(eventsOf('agentActivity')).toMatchObject([isLost, isLost]);

    provider.releaseAll(lost);
    await sent;
    expect(eventsOf('error')).toMatchObject([{ text: lost.message }]);
    // Otherwise, the page would show "Reconnecting…" during the next compaction.
    expect(eventsOf('agentActivity').at(-1)).toMatchObject({ event: { kind: 'auto_retry_end' } });
    expect(await prompts()).toEqual(['Hello']);
    // The agent may still pick this up.
    expect((await store.get(session.id))?.waitingSteers).toEqual(['Go on']);
  });

  const agentIsGone = Object.assign(new Error('It is gone.'), { data: { kind: 'remote_dead' } });
  it.each<[string, (provider: RemoteAcpProvider) => void]>([
    ['whose agent has ended', (provider) => provider.releaseAll(agentIsGone)],
    [
      'that has failed',
      (provider) => {
        const { signal } = new AbortController();
        provider.setConnection({ signal, cancel: async () => {} } as unknown as AcpConnection);
        provider.continueTurn({ acpSessionId: 'acp-away', cwd: '/home/dev/shop' }, false);
      },
    ],
    [
      'after which the agent has begun to work by itself',
      (provider) => {
        const { signal } = new AbortController();
        provider.setConnection({ signal, cancel: async () => {} } as unknown as AcpConnection);
        provider.continueTurn({ acpSessionId: 'acp-away', cwd: '/home/dev/shop' }, true);
        const params = { sessionId: 'acp-away' };
        provider['deps'].callbacks.onExtNotification('acp-away', EXT_BACKGROUND_RUN_END_NOTIFICATION, params);
      },
    ],
  ])('returns the steers of a turn %s while there was no connection', async (_how, end) => {
    const { provider, sent } = await loseConnection('Left');
    end(provider);
    await sent;
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
    expect((await fixture.store.get(fixture.session.id))?.waitingSteers).toBeUndefined();
  });

  it.each<[string, string[], string[]]>([
    ['was lost, because the agent has not used it', ['Hello'], ['Go on']],
    ['was received, because the agent has used it', ['Hello', 'Go on'], []],
  ])('finds out whether a steer %s, if the connection is lost before the answer', async (_what, history, returned) => {
    const { provider, sent } = await loseConnection();
    const link = new AbortController();
    const extMethod = () =>
      new Promise((_, reject) => link.signal.addEventListener('abort', () => reject(new Error())));
    provider.setConnection({ signal: link.signal, extMethod } as unknown as AcpConnection);
    const steered = fixture.sender.steers.send(fixture.session.id, 'Go on');
    link.abort();
    expect(await steered).toEqual({ status: 'injected' });
    provider.setConnection(null);
    const { signal } = new AbortController();
    provider.setConnection({ signal, cancel: async () => {} } as unknown as AcpConnection);
    provider.prompts = history;
    provider.continueTurn({ acpSessionId: 'acp-away', cwd: '/home/dev/shop' }, false);
    await sent;
    expect(eventsOf('steerQueueDropped').flatMap(({ steering }) => steering)).toEqual(returned);
  });

  it('does not return a steer that the agent has used, even if the same text was refused without a connection', async () => {
    const { provider, sent } = await loseConnection();
    const { sender, session } = fixture;
    await expect(sender.steers.send(session.id, 'Go on')).rejects.toThrow();
    const connection = { signal: new AbortController().signal, cancel: async () => {} };
    provider.setConnection({ ...connection, extMethod: async () => ({ status: 'injected' }) } as never);
    await sender.steers.send(session.id, 'Go on');
    // The agent's history contains both.
    provider['prompts'] = ['Hello', 'Go on'];
    provider.continueTurn({ acpSessionId: 'acp-away', cwd: '/home/dev/shop' }, false);
    await sent;
    expect(eventsOf('steerQueueDropped')).toEqual([]);
  });

  it('returns an unused steer after an outage, even if the agent has used the same text before', async () => {
    const { provider, sent } = await loseConnection();
    const { sender, session } = fixture;
    const connect = (isRunning: boolean) => {
      const connection = { signal: new AbortController().signal, cancel: async () => {} };
      provider.setConnection({ ...connection, extMethod: async () => ({ status: 'injected' }) } as never);
      provider.continueTurn({ acpSessionId: 'acp-away', cwd: '/home/dev/shop' }, isRunning);
    };
    connect(true);
    await sender.steers.send(session.id, 'Go on');
    provider['deps'].streamRouter.lookup('acp-away')?.onUserToken?.('Go on');
    await sender.steers.send(session.id, 'Go on');
    provider.setConnection(null);
    provider.prompts = ['Hello', 'Go on'];
    connect(false);
    await sent;
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Go on'] }]);
  });

  it('shows the steers of a turn that has outlived the application, and returns them if it is stopped', async () => {
    const { sender, session, store } = fixture;
    const waiting = async () => (await store.get(session.id))?.waitingSteers;
    await store.update(session.id, {
      acpSessionId: 'acp-away',
      cwd: '/home/dev/shop',
      waitingSteers: ['Taken', 'Before'],
    });
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', session.id);
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    const connection = { signal: new AbortController().signal, cancel: async () => {} };
    provider.setConnection({ ...connection, extMethod: async () => ({ status: 'injected' }) } as never);
    provider.continueTurn(state, true);
    provider.prompts = ['Taken'];
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    await sender.connect((await store.get(session.id))!, true);
    expect(eventsOf('userMessageSent')).toMatchObject([{ text: 'Before', steerPending: true }]);
    await sender.steers.send(session.id, 'After');
    expect(await waiting()).toEqual(['Before', 'After']);
    await sender.abortSession(session.id);
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Before', 'After'] }]);
    expect([await waiting(), await prompts()]).toEqual([undefined, ['Taken']]);
  });

  it('adds steers to the conversation whose turn has ended without a connection, before the next prompt', async () => {
    const { session, store } = fixture;
    const messages = [{ role: 'user' as const, content: 'Hello' }];
    await store.update(session.id, { acpSessionId: 'acp-away', cwd: '/far', messages, waitingSteers: ['Go on'] });
    const state = buildSessionState('acp-away', { configOptions: [] }, '/far', session.id);
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    provider.setConnection({ signal: new AbortController().signal } as AcpConnection);
    provider.prompts = ['Hello', 'Go on'];
    vi.spyOn(provider, 'sendMessage').mockResolvedValue();
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    expect(await send('And now?')).toBe('delivered');
    expect(await prompts()).toEqual(['Hello', 'Go on', 'And now?']);
    expect(await store.get(session.id)).not.toHaveProperty('waitingSteers', expect.anything());
  });

  it.each<[string, string[], object]>([
    ['not used', ['Go on'], { returned: ['Go on'], texts: ['Go on'] }],
    ['used', ['Go on', 'Go on'], { returned: [], texts: ['Go on', 'Go on'] }],
  ])(
    'finds out whether a steer from before a restart was %s, even if it repeats a prompt',
    async (_, history, expected) => {
      const { sender, session, store } = fixture;
      const messages = [{ role: 'user' as const, content: 'Go on' }];
      await store.update(session.id, { acpSessionId: 'acp-away', cwd: '/far', messages, waitingSteers: ['Go on'] });
      const state = buildSessionState('acp-away', { configOptions: [] }, '/far', session.id);
      const provider = new RemoteAcpProvider(fixture.acpCallbacks);
      provider.prompts = history;
      fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
      const opened = (await store.get(session.id))!;
      // The second time, the page doesn't have the new record yet.
      for (let time = 0; time < 2; time++) expect(await sender.connect(opened, false)).toBe(false);
      const returned = eventsOf('steerQueueDropped').flatMap(({ steering }) => steering);
      expect({ returned, texts: await prompts() }).toEqual(expected);
      expect((await store.get(session.id))?.waitingSteers).toBeUndefined();
    },
  );

  it.each<[string, RemoteSessionRefusal, boolean, string[]]>([
    ['returns its steers if its agent is gone', new RemoteSessionLostError('It is gone.'), false, []],
    ['keeps them if it is used elsewhere', new RemoteSessionTakenOverError('Used elsewhere.'), false, ['Left']],
    ['keeps them if it is suspended', new RemoteWorkspaceSuspendedError('It is suspended.'), false, ['Left']],
    ['keeps them if it can be reached later', new RemoteSessionUnreachableError('No answer.'), true, ['Left']],
  ])('cannot be connected after a restart, and %s', async (_what, refusal, mayRetry, waiting) => {
    const { sender, session, store } = fixture;
    await store.update(session.id, { acpSessionId: 'acp-away', cwd: '/far', waitingSteers: ['Left'] });
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'refused', refusal });
    expect(await sender.connect((await store.get(session.id))!, false)).toBe(mayRetry);
    expect((await store.get(session.id))?.waitingSteers ?? []).toEqual(waiting);
    expect(eventsOf('steerQueueDropped')).toHaveLength(1 - waiting.length);
  });

  it('knows which steers its agent has used in its own work while there was no connection', async () => {
    const { sender, session, store } = fixture;
    await store.update(session.id, { acpSessionId: 'acp-away', cwd: '/far' });
    const state = buildSessionState('acp-away', { configOptions: [] }, '/far', session.id);
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    const connect = () => {
      const connection = { signal: new AbortController().signal, cancel: async () => {} };
      provider.setConnection({ ...connection, extMethod: async () => ({ status: 'injected' }) } as never);
    };
    connect();
    provider.prompts = ['Hello'];
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    await sender.connect((await store.get(session.id))!, false);
    const params = { sessionId: 'acp-away' };
    fixture.acpCallbacks.onExtNotification('', EXT_BACKGROUND_RUN_START_NOTIFICATION, params);
    for (const text of ['Used', 'Left']) await sender.steers.send(session.id, text);
    provider.setConnection(null);
    provider.prompts = ['Hello', 'Used'];
    connect();
    provider.continueTurn(state, false);
    await when('agentDone');
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
    expect(await prompts()).toEqual(['Used']);
  });

  it('is free again if work that its agent began just after a reply has ended without a connection', async () => {
    const { sender, session } = fixture;
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', session.id);
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    const prompt = vi.fn(async () => ({ stopReason: 'end_turn' }));
    const connect = () => {
      const setSessionConfigOption = async () => ({ configOptions: [] });
      const connection = {
        signal: new AbortController().signal,
        cancel: async () => {},
        prompt,
        setSessionConfigOption,
      };
      provider.setConnection(connection as unknown as AcpConnection);
    };
    connect();
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    const sent = send('Hello');
    await expect.poll(() => prompt.mock.calls.length).toBe(1);
    fixture.acpCallbacks.onExtNotification('', EXT_BACKGROUND_RUN_START_NOTIFICATION, { sessionId: 'acp-away' });
    provider.setConnection(null);
    connect();
    provider.continueTurn(state, false);
    await sent;
    expect(sender.isBusy(session.id)).toBe(false);
  });

  it('keeps a permission mode that was chosen without a connection, and sets it over the next one', async () => {
    const { sender, session, store } = fixture;
    await store.update(session.id, { acpSessionId: 'acp-away', cwd: '/home/dev/shop', permissionMode: 'yolo' });
    const modes = (currentValue: string) => ({
      configOptions: [{ id: PERMISSION_MODE_OPTION_ID, type: 'select', currentValue, options: [] }] as never[],
    });
    const provider = new RemoteAcpProvider(fixture.acpCallbacks);
    const setOption = vi.fn<AcpConnection['setSessionConfigOption']>();
    const connect = () => {
      const link = new AbortController();
      provider.setConnection({ signal: link.signal, setSessionConfigOption: setOption } as unknown as AcpConnection);
      return link;
    };
    const state = buildSessionState('acp-away', modes('yolo'), '/home/dev/shop', session.id);
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    const link = connect();
    for (let time = 0; time < 2; time++) await sender.connect((await store.get(session.id))!, true);
    expect(fixture.remote.attach.attach).toHaveBeenCalledOnce();
    expect(setOption).not.toHaveBeenCalled();

    setOption.mockImplementationOnce(async () => {
      link.abort();
      throw new Error('The link is lost.');
    });
    await sender.setPermissionMode('default', session.id);
    expect((await store.get(session.id))?.permissionMode).toBe('default');
    expect(eventsOf('permissionModeChanged')).toMatchObject([{ permissionMode: 'default' }]);

    connect();
    setOption.mockResolvedValueOnce(modes('default'));
    await sender.connected(session.id);
    const option = { sessionId: 'acp-away', configId: PERMISSION_MODE_OPTION_ID };
    expect(setOption.mock.lastCall).toEqual([{ ...option, value: 'default' }]);

    // If the agent refuses the mode, the user must see the one that is in force.
    provider.setConnection(null);
    await sender.setPermissionMode('plan', session.id);
    connect();
    setOption.mockRejectedValueOnce(new Error('not here'));
    await sender.connected(session.id);
    expect(eventsOf('permissionModeChanged').at(-1)).toMatchObject({ permissionMode: 'default' });
    expect((await store.get(session.id))?.permissionMode).toBe('default');
    expect(eventsOf('notify')).toMatchObject([{ message: expect.stringContaining('did not accept') }]);

    // The answer may still arrive, so the choice stays.
    setOption.mockReturnValueOnce(new Promise(() => {}));
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    try {
      const calls = setOption.mock.calls.length;
      const unanswered = sender.setPermissionMode('plan', session.id);
      await expect.poll(() => setOption.mock.calls.length).toBe(calls + 1);
      vi.advanceTimersByTime(OPTION_TIMEOUT_MS);
      await unanswered;
    } finally {
      vi.useRealTimers();
    }
    expect((await store.get(session.id))?.permissionMode).toBe('plan');
    expect(eventsOf('notify').at(-1)).toMatchObject({ message: expect.stringContaining('has not confirmed') });
  });

  it('keeps a title that was chosen without a connection, and passes it on with the next prompt', async () => {
    const { acpCallbacks, session, store } = fixture;
    await store.update(session.id, { acpSessionId: 'acp-away', cwd: '/home/dev/shop' });
    await store.rename(session.id, 'Mine', true);
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', session.id);
    const provider = new RemoteAcpProvider(acpCallbacks);
    const setSessionTitle = vi.spyOn(provider, 'setSessionTitle').mockResolvedValue();
    vi.spyOn(provider, 'sendMessage').mockResolvedValue();
    provider.setConnection({ signal: new AbortController().signal } as AcpConnection);
    fixture.remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    await fixture.sender.connect((await store.get(session.id))!, true);
    const title = async (reported: string) => {
      acpCallbacks.onSessionTitle('acp-away', reported);
      return (await store.get(session.id))?.title;
    };
    expect(await title('The old one')).toBe('Mine');
    await send('Hello');
    expect(setSessionTitle.mock.calls).toEqual([['acp-away', 'Mine']]);
    expect(await title('A better one')).toBe('A better one');
    await send('Again');
    expect(setSessionTitle).toHaveBeenCalledOnce();
  });

  it('returns a prompt when the session cannot be started, and starts no local agent', async () => {
    fixture.remote.start.create.mockResolvedValueOnce(new RemoteSessionError('The workspace is full.'));
    expect(await send('Hello')).toBe('refused');
    expect(await prompts()).toEqual([]);
    fixture.remote.start.create.mockResolvedValueOnce(new RemoteSessionLostError('It is gone.'));
    expect(await send('Hello')).toBe('refused');
    expect(await prompts()).toEqual([]);
    const [full, gone] = eventsOf('error');
    expect(full).toMatchObject({ text: 'The workspace is full.' });
    expect(full).not.toHaveProperty('kind');
    // For this kind of error, the user isn't told to try again.
    expect(gone).toMatchObject({ text: 'It is gone.', kind: 'remote_dead' });
    expect(fixture.handler.getProvider()).toBeNull();
  });

  it('ends immediately when it is stopped during a long start', async () => {
    fixture.remote.start.create.mockReturnValue(new Promise(() => {}));
    const sending = send('Hello');
    await expect.poll(() => fixture.remote.start.create.mock.calls.length).toBe(1);
    await fixture.sender.abortSession(fixture.session.id);
    expect(await sending).toBe('aborted');
    expect(fixture.remote.attach.attach).not.toHaveBeenCalled();
  });
});

describe('a setting that changes during a turn', () => {
  it('survives the turn, and applies to the next prompt, even after a restart', async () => {
    const gate = gateIn(home());
    const sent = send(heldTurn(gate));
    await when('streamToken');
    const modelId = MODELS.at(-1)!.id;
    const changes = [
      fixture.store.rename(fixture.session.id, 'My own title'),
      fixture.store.update(fixture.session.id, { pinned: true }),
      fixture.sender.setModel(modelId, fixture.session.id),
      fixture.sender.setPermissionMode('yolo', fixture.session.id),
      fixture.sender.setPermissionMode('plan', fixture.session.id),
    ];
    // Choices are confirmed before they are stored. Later, the page could already show a newer one.
    const confirmed = [{ permissionMode: 'yolo' }, { permissionMode: 'plan' }];
    expect(eventsOf('permissionModeChanged')).toMatchObject(confirmed);
    await Promise.all(changes);
    expect(eventsOf('permissionModeChanged')).toMatchObject(confirmed);
    gate.open();
    await sent;
    const changed = { title: 'My own title', pinned: true, permissionMode: 'plan' };
    expect(stored()).toMatchObject({ ...changed, modelHistory: [{ modelId }] });

    await fixture.handler.dispose();
    fixture.events = [];
    fixture.startServices();
    await send('/script state', { permissionMode: stored().permissionMode });
    expect(JSON.parse(/\{[\s\S]*\}/.exec(spoken())![0])).toMatchObject({ model: modelId, mode: 'plan' });
    expect(stored()).toMatchObject(changed);
  });

  it('is applied again when the agent has changed its own mode', async () => {
    await send('/script mode yolo');
    fixture.events = [];
    await send('/script state');
    expect(spoken()).toContain('"mode": "default"');
  });

  it('applies to a prompt whose session is still starting', async () => {
    await send('/script state');
    const modelId = MODELS.at(-1)!.id;
    await fixture.handler.dispose();
    const gate = gateIn(home());
    script({ startGate: gate.file });
    fixture.events = [];
    const sent = send('/script state');
    await whenStarting();
    await Promise.all([
      fixture.sender.setModel(modelId, fixture.session.id),
      fixture.sender.setPermissionMode('yolo', fixture.session.id),
    ]);
    gate.open();
    await sent;
    expect(JSON.parse(/\{[\s\S]*\}/.exec(spoken())![0])).toMatchObject({ model: modelId, mode: 'yolo' });
    expect(stored()).toMatchObject({ permissionMode: 'yolo' });
  });
});
