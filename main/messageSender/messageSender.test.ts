// The whole road of a message in the main process: stored sessions, the harness client and the scripted agent as a
// child process. Only the window is missing; its events are collected.
import { existsSync, readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import {
  RemoteSessionError,
  RemoteSessionLostError,
  RemoteSessionPendingAttachError,
} from '@/main/core/remoteSessionErrors';
import { SessionCallbackDispatcher } from '@/main/orchestration/sessionCallbacks';
import { SessionManager } from '@/main/orchestration/sessionManager';
import {
  LocalSessionCreator,
  type RemoteSessions,
  SessionStartDecisionResolver,
  SessionStartWorkflow,
} from '@/main/orchestration/sessionStart';
import { createSessionStatusPolicy } from '@/main/orchestration/sessionStatusPolicy';
import { WebviewMessenger } from '@/main/orchestration/webviewMessenger';
import { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import { TerminalManager } from '@/main/sessionProvider/handler/terminalManager';
import { buildSessionState } from '@/main/sessionProvider/handler/sessionState';
import type { AcpConnection, SessionCallbacks } from '@/main/sessionProvider/types';
import { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import {
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION,
} from '@/shared/acp/vendor';
import { cloneDefaultConfig } from '@/shared/types/config';
import type { MessageInput, SendContext } from '@/shared/types/message';
import type { Session } from '@/shared/types/session';
import { harnessExecutable } from '@/test/doubles/harness/executable';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { MODELS } from '@/test/doubles/harness/session';
import type { Step } from '@/test/doubles/harness/steps';
import { useTempDir } from '@/test/support/tempDir';
import type { MessageSender } from './messageSender';
import { createMessagingServices } from './messagingServices';

const home = useTempDir();
let executable: string;
let config: ReturnType<typeof cloneDefaultConfig>;
let events: MainEvent[];
let onEvent: ((event: MainEvent) => void) | undefined;
let store: SessionStore;
let sessions: SessionManager;
let handler: AcpHandler;
let sender: MessageSender;
let acpCallbacks: SessionCallbacks;
let session: Session;
const remote = {
  start: { create: vi.fn<RemoteSessions['start']['create']>() },
  attach: { attach: vi.fn<RemoteSessions['attach']['attach']>() },
};

beforeAll(async () => {
  executable = await harnessExecutable();
});

beforeEach(async () => {
  events = [];
  onEvent = undefined;
  config = cloneDefaultConfig();
  script({});
  startServices();
  session = (await sessions.newSession('code', { isWorktree: false }))!;
  await store.update(session.id, { cwd: home() });
});

afterEach(async () => {
  await handler.dispose();
  await store.whenWritten();
});

function script(rest: Script): void {
  config.vexel = {
    executablePath: executable,
    env: {
      HOME: home(),
      VEXEL_SCRIPT: JSON.stringify({ delayMs: 0, ...rest }),
      VEXEL_SCRIPT_RECORD: path.join(home(), 'record'),
    },
  };
}

function startServices(): void {
  const emit = (event: MainEvent) => {
    events.push(event);
    onEvent?.(event);
  };
  store = new SessionStore(path.join(home(), 'sessions'), new ProjectStore(path.join(home(), 'projects.json')));
  sessions = new SessionManager(store, { get: () => undefined, set: async () => {} });
  const registry = new SessionRegistry();
  const webviewMessenger = new WebviewMessenger();
  webviewMessenger.setEmitter(emit);
  const sessionStatusPolicy = createSessionStatusPolicy({
    updateStatus: (id, patch) => store.updateStatus(id, patch),
    clearNeedsInput: (id) => store.clearNeedsInput(id),
    notifySessionMetaChanged: () => sessions.notifySessionMetaChanged(),
  });
  const sessionCallbackDispatcher = new SessionCallbackDispatcher({
    registry,
    webviewMessenger,
    sessionManager: sessions,
    sessionStatusPolicy,
  });
  const host = {
    runtime: { isPackaged: false },
    paths: { tavrinSkillsDir: () => path.join(home(), 'skills') },
    fs: {
      readFile: (file: string) => fs.readFile(file),
      writeFile: (file: string, bytes: Uint8Array) => fs.writeFile(file, bytes),
      exists: async (file: string) => existsSync(file),
    },
    editor: { openFile: async () => {} },
    emit,
  };
  handler = new AcpHandler({ getConfig: () => config }, new TerminalManager(), host, {
    registry,
    sessionStore: store,
    createSessionStart: (deps) =>
      new SessionStartWorkflow(
        new LocalSessionCreator({ registry, ...deps }),
        new SessionStartDecisionResolver({ sessionStore: store, ...deps }),
        remote,
      ),
  });
  acpCallbacks = sessionCallbackDispatcher.createSessionCallbacks();
  sender = createMessagingServices({
    sessionManager: sessions,
    webviewMessenger,
    acpHandler: handler,
    sessionStatusPolicy,
    sessionCallbackDispatcher,
    attachmentBlobStore: new AttachmentBlobStore(path.join(home(), 'attachments')),
    host,
    acpCallbacks,
  });
}

const send = (text: string, rest: Partial<MessageInput & SendContext> = {}) => {
  const { attachments, echoUserMessage, ...context } = rest;
  return sender.send(
    { text, attachments, echoUserMessage },
    { permissionMode: 'default', modelId: '', cwd: '', scope: 'code', ...context },
    session.id,
  );
};
/** A prompt whose turn says something, and goes on with the rest when the gate is open. */
const heldTurn = (gate: { file: string }, ...rest: Step[]) =>
  `/script ${JSON.stringify([{ say: 'Going on. ' }, { gate: gate.file }, ...rest])}`;
const eventsOf = <T extends MainEventType>(type: T) =>
  events.filter((event) => event.type === type) as unknown as MainEventOf<T>[];
const when = (type: MainEventType, count = 1) => expect.poll(() => eventsOf(type).length).toBeGreaterThanOrEqual(count);
const spoken = () =>
  eventsOf('streamToken')
    .map(({ token }) => token)
    .join('');
/** As it is on the disk. */
const stored = () => JSON.parse(readFileSync(store.filePath(session.id), 'utf8')) as Session;
const storedTexts = () => stored().messages.map(({ role, content }) => `${role}: ${content}`);
const received = (method: string) =>
  existsSync(path.join(home(), 'record'))
    ? readFileSync(path.join(home(), 'record'), 'utf8')
        .trim()
        .split('\n')
        .map((line) => JSON.parse(line))
        .filter((entry) => entry.method === method)
    : [];

describe('a turn', () => {
  it('streams to the page and ends up in the session file, in the order in which it was said', async () => {
    expect(await send('/script tools')).toBe('delivered');

    const types = events.map(({ type }) => type).filter((type) => type !== 'toolCallUpdate' && type !== 'usageUpdate');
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
      acpSessionId: handler.getSessionState(session.id)?.acpSessionId,
    });
    expect(Object.keys(stored()).at(-1)).toBe('messages');
  });

  it('takes the next prompt as soon as the page knows of its end, and none before', async () => {
    let next: Promise<string> | undefined;
    onEvent = ({ type }) => {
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

  it('waits for the user until the last of several permission requests is answered', async () => {
    const sent = send('two permissions');
    await when('requestApproval', 2);
    const waiting = sender.getPendingApprovalMessages(session.id);
    expect(waiting).toEqual(eventsOf('requestApproval'));
    expect(waiting[0]).toMatchObject({
      name: 'execute',
      options: expect.arrayContaining([expect.objectContaining({ kind: 'allow_once' })]),
    });

    sender.resolveApproval(waiting[0]!.approvalId!, 'allow_once');
    expect(sender.getPendingApprovalMessages(session.id)).toEqual([waiting[1]]);
    await store.whenWritten();
    expect(stored()).toMatchObject({ status: 'review', needsInput: true });
    sender.resolveApproval(waiting[1]!.approvalId!, 'reject_once');
    await expect.poll(() => stored()).toMatchObject({ status: 'in-progress', needsInput: false });
    await sent;
    expect(spoken()).toContain('Allowed: 1 of 2');
  });

  it('waits in the same way for the answer to a question, which can be shown again', async () => {
    const sent = send(`/script ${JSON.stringify([{ together: ['permission', 'question select'] }])}`);
    await Promise.all([when('requestApproval'), when('elicitationRequest')]);
    const [question] = sender.getPendingElicitationMessages(session.id);
    expect(question).toEqual(eventsOf('elicitationRequest')[0]);

    sender.resolveElicitation(question!.id, { value: 'red', cancelled: false });
    await store.whenWritten();
    expect(stored()).toMatchObject({ status: 'review', needsInput: true });
    sender.resolveApproval(eventsOf('requestApproval')[0]!.approvalId!, 'allow_once');
    expect(await sent).toBe('delivered');
    expect(spoken()).toContain('"red"');
    expect(sender.getPendingElicitationMessages(session.id)).toEqual([]);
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

  it('goes on by itself when the agent does, without touching the record', async () => {
    const gate = gateIn(home());
    await send(`/script wake 0 ${gate.file}`);
    const before = stored().messages;
    gate.open();
    await when('agentDone', 2);
    expect(spoken()).toContain('Here I am again');
    expect([eventsOf('streamStart').length, eventsOf('streamEnd').length]).toEqual([2, 2]);
    expect(stored().messages).toEqual(before);
    expect(sender.streamingSessionIds).toEqual([]);
  });
});

describe('a prompt', () => {
  it('is on the disk before the harness has started', async () => {
    const gate = gateIn(home());
    script({ startGate: gate.file });
    const sent = send('Do not lose me');
    await expect.poll(() => storedTexts()).toEqual(['user: Do not lose me']);
    expect(received('initialize')).toEqual([]);
    gate.open();
    expect(await sent).toBe('delivered');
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

  it('gives way to a run that the agent begins meanwhile, whose end still reaches the page', async () => {
    const tell = (method: string) =>
      acpCallbacks.onExtNotification('', method, { sessionId: stored().acpSessionId, stopReason: 'end_turn' });
    onEvent = ({ type }) => {
      if (type !== 'streamStart') return;
      onEvent = undefined;
      tell(EXT_BACKGROUND_RUN_START_NOTIFICATION);
      // While the prompt is taken out of the file.
      setImmediate(() => tell(EXT_BACKGROUND_RUN_END_NOTIFICATION));
    };
    expect(await send('Hello')).toBe('refused');
    expect(eventsOf('agentDone')).toHaveLength(1);
    expect(storedTexts()).toEqual([]);
  });

  it('is taken back when the harness cannot start', async () => {
    script({ exitAtStart: 3 });
    const before = (await store.update(session.id, { lastUserPromptAt: '2020-01-01T00:00:00.000Z' }))!;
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

describe('a stop', () => {
  it('ends a send whose harness is still starting at once, and no prompt gets there', async () => {
    const gate = gateIn(home());
    script({ startGate: gate.file });
    const sent = send('Too late');
    await expect.poll(() => storedTexts()).toHaveLength(1);
    await sender.abortSession(session.id);
    expect(await sent).toBe('aborted');
    expect(received('initialize')).toEqual([]);
    expect(events.filter(({ type }) => type !== 'cliStatus').map(({ type }) => type)).toEqual([
      'streamStart',
      'agentDone',
    ]);
    expect(eventsOf('agentDone')[0]).toMatchObject({ aborted: true });
    expect(storedTexts()).toEqual([]);

    gate.open();
    expect(await send('Next')).toBe('delivered');
    expect(received('session/prompt')).toHaveLength(1);
  });

  it('leaves the session that was being bound to the next prompt', async () => {
    // The record learns of it too late.
    vi.spyOn(sessions, 'persistSessionId').mockReturnValueOnce(new Promise(() => {}));
    const gate = gateIn(home());
    script({ methods: { 'session/new': { gate: gate.file } } });
    const sent = send('Not this');
    await expect.poll(() => received('session/new')).toHaveLength(1);
    await sender.abortSession(session.id);
    await sent;
    gate.open();
    await expect.poll(() => handler.getSessionState(session.id)).not.toBeNull();
    expect(await send('But this')).toBe('delivered');
    expect(received('session/new')).toHaveLength(1);
    expect(stored().acpSessionId).toBe(handler.getSessionState(session.id)?.acpSessionId);
  });

  it('counts while the end of the turn waits for a restart, so that no queued prompt follows', async () => {
    vi.spyOn(handler, 'maybeFirePendingRestart').mockImplementation(() => sender.abortSession(session.id));
    expect(await send('Hello')).toBe('delivered');
    expect(eventsOf('agentDone')).toMatchObject([{ aborted: true }]);
  });

  it('does not hand back again a steer that the harness has dropped', async () => {
    const sent = send('/script slow 30');
    await when('streamToken');
    await Promise.all([handler.steer(session.id, 'Dropped'), handler.steer(session.id, 'Waiting')]);
    const notice = { sessionId: stored().acpSessionId, steering: ['Dropped'], followUp: [], reason: 'busy' };
    acpCallbacks.onExtNotification('', EXT_QUEUE_DROPPED_NOTIFICATION, notice);
    await sender.abortSession(session.id);
    await sent;
    expect(eventsOf('steerQueueDropped')[0]).toMatchObject({ steering: ['Dropped'] });
    expect(eventsOf('streamCancelling')).toMatchObject([{ steerPrompts: ['Waiting'] }]);
  });

  it('hands the waiting steers back when the turn ends while it waits for another', async () => {
    script({ methods: { '_vexel/steering': { result: { status: 'injected' } } } });
    const gate = gateIn(home());
    const sent = send(heldTurn(gate));
    await when('streamToken');
    await handler.steer(session.id, 'Left');
    vi.spyOn(handler, 'awaitSteersSettled').mockImplementation(async () => {
      gate.open();
      await sent;
    });
    await sender.abortSession(session.id);
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
  });

  it('keeps what was said, and hands back the steers that the agent has not taken up', async () => {
    const sent = send('/script slow 30');
    await when('streamToken', 2);
    await Promise.all([handler.steer(session.id, 'Left'), handler.steer(session.id, 'No, right')]);
    await Promise.all([sender.abortSession(session.id), sender.abortSession(session.id)]);
    expect(await sent).toBe('delivered');
    expect(eventsOf('streamCancelling')).toEqual([
      {
        type: 'streamCancelling',
        sessionId: session.id,
        steerPrompt: 'Left\nNo, right',
        steerPrompts: ['Left', 'No, right'],
      },
    ]);
    expect(eventsOf('agentDone')).toEqual([
      { type: 'agentDone', sessionId: session.id, aborted: true, stopReason: 'cancelled' },
    ]);
    expect(storedTexts()).toEqual(['user: /script slow 30', `assistant: ${spoken()}`]);
    expect(stored()).toMatchObject({ status: 'review', needsInput: false });
  });
});

it.each<[string, Step[]]>([
  ['is stopped', ['hang']],
  ['ends before the answer', []],
])('never hands back a steer that the agent took up before the harness answered, when the turn %s', async (_, rest) => {
  const [echoed, answered] = [gateIn(home()), gateIn(home())];
  script({ methods: { '_vexel/steering': { gate: answered.file, result: { status: 'injected' } } } });
  const echo = { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'Left' } };
  const sent = send(heldTurn(echoed, { update: echo }, ...rest));
  await when('streamToken');
  const steered = handler.steer(session.id, 'Left');
  echoed.open();
  await when('steerAcknowledged');
  if (rest.length === 0) await sent;
  answered.open();
  await steered;
  await sender.abortSession(session.id);
  await sent;
  expect(eventsOf('steerQueueDropped')).toEqual([]);
  expect(eventsOf('streamCancelling').flatMap(({ steerPrompts = [] }) => steerPrompts)).toEqual([]);
});

it('keeps half a reply when the agent dies, hands back its steers, and goes on in a new one', async () => {
  const gate = gateIn(home());
  const prompt = heldTurn(gate, 'die');
  const sent = send(prompt);
  await when('streamToken');
  await handler.steer(session.id, 'Left');
  gate.open();
  expect(await sent).toBe('delivered');
  expect(eventsOf('error')).toHaveLength(1);
  expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
  expect(storedTexts()).toEqual([`user: ${prompt}`, `assistant: ${spoken()}`]);
  expect(await send('/script state')).toBe('delivered');
  expect(received('session/load')).toHaveLength(1);
});

it('writes a running reply when it is asked to, and once', async () => {
  const gate = gateIn(home());
  const prompt = heldTurn(gate, { say: 'And done.' });
  const sent = send(prompt);
  await when('streamToken');
  await sender.saveStreamContexts(true);
  expect(storedTexts()[1]).toMatch(/^assistant: Going on/);
  gate.open();
  await sent;
  expect(storedTexts()).toEqual([`user: ${prompt}`, `assistant: ${spoken()}`]);
});

it.each([true, false])(
  'stores a tool call once and in its place when it is written while it runs (quitting: %s)',
  async (quitting) => {
    const call = { sessionUpdate: 'tool_call', toolCallId: 't', title: 'Read', kind: 'read', status: 'in_progress' };
    const end = { sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'completed' };
    let saved: Promise<void> | undefined;
    onEvent = ({ type }) => {
      if (type === 'streamToken') saved ??= sender.saveStreamContexts(quitting);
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

it.each([
  ['that the agent has not answered', false, '/script hang'],
  ['whose harness is starting', true, 'Hello'],
])('keeps a prompt %s when the application quits', async (_, isStarting, text) => {
  if (isStarting) script({ startGate: gateIn(home()).file });
  const sent = send(text).catch(() => {});
  await expect.poll(() => storedTexts()).toHaveLength(1);
  await (isStarting ? expect.poll(() => existsSync(path.join(home(), 'record'))).toBe(true) : when('streamStart'));
  await sender.saveStreamContexts(true);
  await handler.dispose();
  await sent;
  expect(storedTexts()).toEqual([`user: ${text}`]);
});

it('leaves the next turn alone when the stopped one has ended by itself', async () => {
  const [first, second] = [gateIn(home()), gateIn(home())];
  const sent = send(heldTurn(first));
  await when('streamToken');
  // The stop waits for a steer until the next turn runs.
  vi.spyOn(handler, 'awaitSteersSettled').mockImplementationOnce(async () => {
    await expect.poll(() => received('session/prompt')).toHaveLength(2);
  });
  const stopped = sender.abortSession(session.id);
  first.open();
  await sent;
  const next = send(heldTurn(second));
  await stopped;
  second.open();
  await next;
  expect(eventsOf('agentDone').map(({ stopReason }) => stopReason)).toEqual(['end_turn', 'end_turn']);
  expect(received('session/cancel')).toEqual([]);
});

describe('in a remote workspace', () => {
  const prompts = async () => (await store.get(session.id))?.messages.map(({ content }) => content);

  beforeEach(async () => {
    vi.resetAllMocks();
    const environment = { kind: 'remote', workspaceId: 'ws-1' } as const;
    session = (await sessions.newSession('code', { isWorktree: false, environment }))!;
    // The start stores where the session works, while its first send is under way.
    remote.start.create.mockImplementation(async () => {
      await store.update(session.id, { cwd: '/home/dev/shop', isWorktree: true });
      return new RemoteSessionPendingAttachError('There.');
    });
  });

  it('keeps a prompt that finds no link, and the folder that the start has stored', async () => {
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', session.id);
    const provider = new RemoteAcpProvider({ callbacks: () => acpCallbacks });
    remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    expect(await send('Hello')).toBe('delivered');
    expect(await prompts()).toEqual(['Hello']);
    expect(await store.get(session.id)).toMatchObject({ cwd: '/home/dev/shop', acpSessionId: 'acp-away' });
    expect(eventsOf('error')).toMatchObject([{ text: expect.stringContaining('not connected') }]);

    // Nothing is created a second time.
    expect(await send('Again')).toBe('delivered');
    expect(remote.start.create).toHaveBeenCalledOnce();
  });

  it('keeps a prompt whose agent has not answered when the link is lost', async () => {
    const state = buildSessionState('acp-away', { configOptions: [] }, '/home/dev/shop', session.id);
    const provider = new RemoteAcpProvider({ callbacks: () => acpCallbacks });
    const lost = Object.assign(new Error('The link is lost.'), { data: { kind: 'transport_failure' } });
    provider.setConnection({
      signal: new AbortController().signal,
      setSessionConfigOption: async () => ({ configOptions: [] }),
      prompt: () => Promise.reject(lost),
    } as unknown as AcpConnection);
    remote.attach.attach.mockResolvedValue({ kind: 'attached', state, provider });
    await send('Hello');
    expect(eventsOf('error')).toMatchObject([{ text: lost.message }]);
    expect(await prompts()).toEqual(['Hello']);
  });

  it('hands a prompt back when the session cannot be started, and starts no agent here', async () => {
    remote.start.create.mockResolvedValueOnce(new RemoteSessionError('The workspace is full.'));
    expect(await send('Hello')).toBe('refused');
    expect(await prompts()).toEqual([]);
    remote.start.create.mockResolvedValueOnce(new RemoteSessionLostError('It is gone.'));
    expect(await send('Hello')).toBe('refused');
    expect(await prompts()).toEqual([]);
    const [full, gone] = eventsOf('error');
    expect(full).toMatchObject({ text: 'The workspace is full.' });
    expect(full).not.toHaveProperty('kind');
    // Nobody is told to try that again.
    expect(gone).toMatchObject({ text: 'It is gone.', kind: 'remote_dead' });
    expect(handler.getProvider()).toBeNull();
  });

  it('ends at once when it is stopped during a long start, with the prompt stored until then', async () => {
    remote.start.create.mockReturnValue(new Promise(() => {}));
    const sending = send('Hello');
    await expect.poll(() => remote.start.create.mock.calls.length).toBe(1);
    expect(await prompts()).toEqual(['Hello']);
    await sender.abortSession(session.id);
    expect(await sending).toBe('aborted');
    expect(remote.attach.attach).not.toHaveBeenCalled();
  });
});

describe('what is changed meanwhile', () => {
  it('outlives the turn, and the next prompt runs with it, also after a restart', async () => {
    const gate = gateIn(home());
    const sent = send(heldTurn(gate));
    await when('streamToken');
    const modelId = MODELS.at(-1)!.id;
    await Promise.all([
      sessions.renameSession(session.id, 'My own title'),
      store.update(session.id, { pinned: true }),
      sender.setModel(modelId, session.id),
      sender.setPermissionMode('plan', session.id),
    ]);
    gate.open();
    await sent;
    const changed = { title: 'My own title', pinned: true, permissionMode: 'plan' };
    expect(stored()).toMatchObject({ ...changed, modelHistory: [{ modelId }] });

    await handler.dispose();
    events = [];
    startServices();
    await send('/script state', { permissionMode: stored().permissionMode });
    expect(JSON.parse(/\{[\s\S]*\}/.exec(spoken())![0])).toMatchObject({ model: modelId, mode: 'plan' });
    expect(stored()).toMatchObject(changed);
  });

  it('is set again when the agent has changed its mode by itself', async () => {
    await send('/script mode yolo');
    events = [];
    await send('/script state');
    expect(spoken()).toContain('"mode": "default"');
  });

  it('counts for a prompt whose session is still starting', async () => {
    await send('/script state');
    const modelId = MODELS.at(-1)!.id;
    await handler.dispose();
    const gate = gateIn(home());
    script({ startGate: gate.file });
    events = [];
    const sent = send('/script state');
    await expect.poll(() => storedTexts().at(-1)).toBe('user: /script state');
    await Promise.all([sender.setModel(modelId, session.id), sender.setPermissionMode('yolo', session.id)]);
    gate.open();
    await sent;
    expect(JSON.parse(/\{[\s\S]*\}/.exec(spoken())![0])).toMatchObject({ model: modelId, mode: 'yolo' });
    expect(stored()).toMatchObject({ permissionMode: 'yolo' });
  });
});
