// A queued prompt runs with the model and mode from when it was queued. Everything else, such as what the agent does by
// itself, uses the user's latest choices.
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { OPTION_TIMEOUT_MS } from '@/main/sessionProvider/handler/sessionOptions';
import { getSessionModel, type PermissionMode } from '@/shared/types/session';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { MODELS } from '@/test/doubles/harness/session';
import { replaceScript } from '@/test/doubles/serve';
import { readJsonLines } from '@/test/support/jsonLines';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;
let id: string;

const OWN = MODELS[0]!.id;
const OTHER = MODELS.at(-1)!.id;

const setScript = (script: Script) => replaceScript(path.join(dir(), 'script.json'), { delayMs: 0, ...script });
/** Decides how the agent answers a change of its settings. */
const setAnswer = (answer: NonNullable<Script['methods']>[string]) =>
  setScript({ methods: { 'session/set_config_option': answer } });
function holdAnswers() {
  const gate = gateIn(dir());
  setAnswer({ gate: gate.file });
  return gate;
}

const send = (text: string, permissionMode: PermissionMode, modelId = OWN, isQueued?: boolean) =>
  main.ask('send', { text }, { permissionMode, modelId, isQueued, cwd: '', scope: 'chat' }, id);
const choose = (mode: PermissionMode) => main.ask('setPermissionMode', mode, id);

/** Sends a prompt that was queued with these settings. Its turn lasts until `end` is called. */
function sendQueued(mode: PermissionMode, modelId = OWN) {
  const gate = gateIn(dir());
  const text = `/script ${JSON.stringify([{ say: 'Working' }, { gate: gate.file }])}`;
  const sent = send(text, mode, modelId, true);
  return {
    sent,
    end: () => {
      gate.open();
      return sent;
    },
  };
}

const agent = () => {
  const { permissionMode, modelId } = main.root.acpHandler.getSessionState(id)!;
  return [permissionMode, modelId];
};
/** The stored settings, and what the menus show after a reload. */
async function session() {
  const record = (await main.root.sessionStore.get(id))!;
  main.root.sessionSwitch.pageReplaced();
  await main.ask('requestTabState', 'chat');
  const { context } = await main.next('loadMessages');
  return [record.permissionMode, getSessionModel(record), context.permissionMode, context.modelId];
}
const unchanged = ['default', OWN, 'default', OWN];

/** What the agent has received since the test began: the values of changed settings, and "prompt" for each prompt. */
const received = () =>
  readJsonLines<{ method?: string; params?: { value?: string } }>(path.join(dir(), 'record'))
    .flatMap(({ method, params }) =>
      method === 'session/prompt' ? 'prompt' : method === 'session/set_config_option' ? params!.value! : [],
    )
    .slice(1);
const whenReceived = (...values: string[]) => expect.poll(received).toEqual(values);

beforeEach(async () => {
  main = await startMainProcess(dir());
  process.env.VEXEL_SCRIPT = path.join(dir(), 'script.json');
  setScript({});
  id = (await main.ask('newSession', undefined, 'chat', { isWorktree: false })).sessionId;
  await send('Hi', 'default');
  expect(received()).toEqual([]);
  main.events.length = 0;
});

afterEach(() => main.stop());

it('uses its settings only for its turn, and neither stores nor shows them', async () => {
  const { end } = sendQueued('yolo', OTHER);
  await main.next('streamToken');
  expect([agent(), main.root.sessionStore.permissionModeOf(id)]).toEqual([['yolo', OTHER], 'yolo']);
  expect(await session()).toEqual(unchanged);
  await end();
  await whenReceived('yolo', OTHER, 'prompt', 'default', OWN);
  expect(await session()).toEqual(unchanged);
  expect(main.events.map(({ type }) => type)).not.toContain('permissionModeChanged');
  expect(main.events.map(({ type }) => type)).not.toContain('modelChanged');
});

it('keeps its mode if the agent is still returning from the previous prompt’s', async () => {
  const first = sendQueued('yolo');
  await main.next('streamToken');
  const answers = holdAnswers();
  await first.end();
  const second = sendQueued('yolo');
  await expect.poll(() => main.root.acpHandler.restartGate.count('startingSends')).toBe(1);
  answers.open();
  await main.next('streamToken');
  expect(received()).toEqual(['yolo', 'prompt', 'default', 'yolo', 'prompt']);
  await second.end();
});

it('keeps its mode if the user chooses another one just before it is sent', async () => {
  const answers = holdAnswers();
  const chosen = choose('yolo');
  const { end } = sendQueued('default');
  await whenReceived('yolo');
  answers.open();
  await chosen;
  await main.next('streamToken');
  expect(received()).toEqual(['yolo', 'default', 'prompt']);
  await end();
  await whenReceived('yolo', 'default', 'prompt', 'yolo');
});

it.each(['starting', 'running'])('changes to the mode that the user chooses while it is %s', async (phase) => {
  const answers = holdAnswers();
  if (phase === 'running') answers.open();
  const { end } = sendQueued('yolo');
  if (phase === 'running') await main.next('streamToken');
  else await whenReceived('yolo');
  const chosen = choose('plan');
  await expect.poll(received).toContain('plan');
  answers.open();
  await chosen;
  if (phase === 'starting') await main.next('streamToken');
  expect(agent()).toEqual(['plan', OWN]);
  await end();
  const before = received().length;
  await send('Next', 'plan');
  expect(received().slice(before)).toEqual(['prompt']);
  expect(await session()).toEqual(['plan', OWN, 'plan', OWN]);
});

it('is not sent if the agent refuses the mode that the user chooses for it, but accepts the same one from before', async () => {
  const answers = holdAnswers();
  const earlier = choose('yolo');
  await whenReceived('yolo');
  const { sent } = sendQueued('default');
  setAnswer({ error: { code: -32602, message: 'Not today' } });
  await expect(choose('yolo')).rejects.toThrow('Not today');
  setScript({});
  answers.open();
  await earlier;
  expect(await Promise.race([sent, main.next('streamToken')])).toBe('refused');
  await whenReceived('yolo', 'yolo', 'default');
  expect(await session()).toEqual(unchanged);
});

it('is not sent either if it was just typed, and the agent refuses the mode chosen for it', async () => {
  const gate = gateIn(dir());
  setAnswer({ gate: gate.file, error: { code: -32602, message: 'Not today' } });
  const refused = expect(choose('yolo')).rejects.toThrow('Not today');
  await whenReceived('yolo');
  const sent = send('Next', 'yolo');
  await expect.poll(() => main.root.acpHandler.restartGate.count('startingSends')).toBe(1);
  setScript({});
  gate.open();
  await refused;
  expect(await sent).toBe('refused');
  expect([received(), agent(), await session()]).toEqual([['yolo'], ['default', OWN], unchanged]);
});

it('leaves nothing behind if it is stopped while the agent is changing its settings', async () => {
  const answers = holdAnswers();
  const { sent } = sendQueued('yolo');
  await whenReceived('yolo');
  await main.ask('abort', id);
  expect(await sent).toBe('aborted');
  answers.open();
  await whenReceived('yolo', 'default');
  expect(await session()).toEqual(unchanged);
});

it('leaves the user’s mode in force if the agent does not return to it in time', async () => {
  const { end } = sendQueued('yolo');
  await main.next('streamToken');
  setAnswer({ never: true });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  try {
    await end();
    await whenReceived('yolo', 'prompt', 'default');
    vi.advanceTimersByTime(OPTION_TIMEOUT_MS);
    expect(await main.next('notify')).toMatchObject({ message: expect.stringContaining('did not respond') });
  } finally {
    vi.useRealTimers();
  }
  expect(await session()).toEqual(unchanged);
  setScript({});
  await send('Next', 'default');
  expect(received()).toEqual(['yolo', 'prompt', 'default', 'default', 'prompt']);
});

it('does not give the session its mode if the agent refuses another one', async () => {
  const { end } = sendQueued('yolo');
  await main.next('streamToken');
  setAnswer({ error: { code: -32602, message: 'Not today' } });
  await expect(choose('plan')).rejects.toThrow('Not today');
  expect(main.events.findLast(({ type }) => type === 'permissionModeChanged')).toMatchObject({
    permissionMode: 'default',
  });
  expect([main.root.sessionStore.permissionModeOf(id), ...(await session())]).toEqual(['yolo', ...unchanged]);
  setScript({});
  await end();
  await whenReceived('yolo', 'prompt', 'plan', 'default');
});

it.each([
  ['between prompts', undefined, 'default'],
  ['during a queued prompt', 'auto' as const, 'auto'],
])('never returns to a choice that the agent has refused %s', async (_, queuedMode, kept) => {
  const queued = queuedMode && sendQueued(queuedMode);
  if (queued) await main.next('streamToken');
  const gate = gateIn(dir());
  setAnswer({ gate: gate.file, error: { code: -32602, message: 'Not today' } });
  const refused = [expect(choose('yolo')).rejects.toThrow('Not today')];
  await expect.poll(received).toContain('yolo');
  refused.push(expect(choose('plan')).rejects.toThrow('Not today'));
  await expect.poll(received).toContain('plan');
  gate.open();
  await Promise.all(refused);
  expect([main.root.sessionStore.permissionModeOf(id), ...(await session())]).toEqual([kept, ...unchanged]);
  expect(main.events.findLast(({ type }) => type === 'permissionModeChanged')).toMatchObject({
    permissionMode: 'default',
  });
  await queued?.end();
});

it('never gives the session a mode that the agent has chosen for itself', async () => {
  await send('/script mode yolo', 'default');
  expect(agent()).toEqual(['yolo', OWN]);
  await main.ask('invalidateAcpSession', id);
  expect(await session()).toEqual(unchanged);
});

it('leaves the user’s mode in force if it is stopped while the session is being opened', async () => {
  await main.ask('invalidateAcpSession', id);
  await choose('plan');
  const gate = gateIn(dir());
  setScript({ methods: { 'session/load': { gate: gate.file } } });
  const sent = send('Next', 'plan');
  await expect.poll(() => main.root.acpHandler.restartGate.count('startingSends')).toBe(1);
  await main.ask('abort', id);
  expect(await sent).toBe('aborted');
  gate.open();
  await whenReceived('plan');
});

it.each(['a compaction', 'a command'])(
  '%s uses the mode that was chosen while the session was not open',
  async (what) => {
    await send('Hi', 'yolo');
    await main.ask('invalidateAcpSession', id);
    await choose('plan');
    if (what === 'a compaction') await main.ask('compactSession', id);
    else await main.ask('command', '/review');
    expect(received().slice(2)).toEqual(what === 'a compaction' ? ['plan'] : ['plan', 'prompt']);
  },
);

it('uses the session’s model if its own is no longer offered', async () => {
  await sendQueued('default', 'retired').end();
  expect(received()).toEqual(['prompt']);
  expect(await main.next('notify')).toMatchObject({ message: expect.stringContaining('"retired"') });
  expect(await session()).toEqual(unchanged);
});
