// Tests the scripted agent with raw lines, as its clients see it.
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import { awaitValue } from '@/test/support/awaitValue';
import { removeDir } from '@/test/support/tempDir';
import { harnessExecutable } from './executable';
import type { Script } from './script';

/**
 * One shape for everything the agent sends: a request has `id` and `method`, a notification only
 * `method`, and a response only `id`. `Record<string, never>` lets the tests read nested fields
 * without casts.
 */
interface Message {
  id?: number;
  method?: string;
  params?: Record<string, never>;
  result?: Record<string, never>;
  error?: { code: number; message: string; data?: unknown };
}
type Update = Record<string, unknown> & { sessionUpdate: string; content?: { text?: string } };

let executable: string;
let home: string;
let cwd: string;
/**
 * Every agent that a test starts through `Client`, so that `afterEach` can end those that are
 * still running.
 */
const children: ChildProcess[] = [];

beforeAll(async () => {
  executable = await harnessExecutable();
});
// Each test gets its own home, so the agent's logs and account start empty. Clients within one
// test share it, which lets a second process load what the first one stored.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'scripted-'));
  cwd = join(home, 'project');
  mkdirSync(cwd);
});
afterEach(async () => {
  // The processes are killed before their home is removed, since they may still write to it.
  // `splice(0)` also empties the list for the next test.
  for (const child of children.splice(0)) child.kill('SIGKILL');
  await removeDir(home);
});

/**
 * Declares what the scenes depend on. Without `subagents`, for example, a loaded session would be
 * replayed without its subagents' updates.
 */
const CLIENT = {
  fs: { readTextFile: true, writeTextFile: true },
  terminal: true,
  subagents: {},
  elicitation: { form: {} },
  _meta: { vexel: {} },
};

/**
 * A minimal client that starts its own agent and speaks JSON-RPC over stdin and stdout, one
 * message per line. It keeps all messages in the order of arrival, so tests can examine them
 * during a turn or afterwards.
 */
class Client {
  readonly messages: Message[] = [];
  readonly child: ChildProcess;
  /** Responses to the agent's requests, by method. */
  answers: Record<string, (params: Record<string, unknown>) => unknown> = {};
  #id = 0;
  #waiting = new Map<number, (message: Message) => void>();

  constructor(script: Script = {}) {
    this.child = spawn(executable, ['--mode', 'acp'], {
      env: { ...process.env, HOME: home, VEXEL_SCRIPT: JSON.stringify({ delayMs: 0, ...script }) },
    });
    children.push(this.child);
    createInterface({ input: this.child.stdout! }).on('line', (line) => {
      const message = JSON.parse(line) as Message;
      this.messages.push(message);
      const { id, method, params } = message;
      // A message without a method is a response and settles the request with the same id.
      if (method === undefined) this.#waiting.get(id!)?.(message);
      else if (id !== undefined && this.answers[method]) this.send({ id, result: this.answers[method](params!) });
    });
  }

  send(message: object): void {
    this.child.stdin!.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);
  }

  request(method: string, params: object = {}): Promise<Message> {
    const id = ++this.#id;
    // Registered before the request is sent, so that the response finds its entry. The promise
    // also resolves for an error response, which lets tests compare `error` directly.
    const answer = new Promise<Message>((resolve) => this.#waiting.set(id, resolve));
    this.send({ id, method, params });
    return answer;
  }

  /**
   * Performs the handshake in the required order, because the agent rejects other methods before
   * `initialize`.
   */
  async open(capabilities: object = CLIENT): Promise<string> {
    await this.request('initialize', { protocolVersion: 1, clientCapabilities: capabilities });
    return (await this.request('session/new', { cwd, mcpServers: [] })).result!.sessionId!;
  }

  prompt(sessionId: string, text: string): Promise<Message> {
    return this.request('session/prompt', { sessionId, prompt: [{ type: 'text', text }] });
  }

  /**
   * Without an id, the updates of all sessions are included, those of subagents too.
   */
  updates(sessionId?: string): Update[] {
    return this.messages
      .filter(({ method, params }) => method === 'session/update' && (!sessionId || params!.sessionId === sessionId))
      .map(({ params }) => params!.update as unknown as Update);
  }

  /**
   * Joins the chunks of one kind from all sessions, so the result does not depend on how the agent
   * split its text.
   */
  text(kind = 'agent_message_chunk'): string {
    return this.updates()
      .filter(({ sessionUpdate }) => sessionUpdate === kind)
      .map(({ content }) => content?.text)
      .join('');
  }
}

interface LogLine {
  type: string;
  id: string;
  parentId?: string;
  message?: { role: string };
}

function logLines(): LogLine[] {
  // The agent names the folder after the working directory. For `/tmp/scripted-ab/project` it is
  // `--tmp-scripted-ab-project--`.
  const folder = join(home, '.config/vexel/harness/sessions', `--${cwd.slice(1).replaceAll('/', '-')}--`);
  return readdirSync(folder).flatMap((name) =>
    readFileSync(join(folder, name), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as LogLine),
  );
}

it('prints its version and rejects unknown options', async () => {
  const run = async (...args: string[]) => {
    const child = spawn(executable, args);
    const output: string[] = [];
    child.stdout.on('data', (chunk) => output.push(String(chunk)));
    // `close` comes after the output streams have ended, unlike `exit`, so the collected output is
    // complete.
    const [status] = await once(child, 'close');
    return [status, output.join('')];
  };
  expect(await run('--version')).toEqual([0, expect.stringMatching(/^\d+\.\d+\.\d+\n$/)]);
  // The message about a wrong option must not go to stdout, which carries the protocol.
  expect(await run('--mode', 'acp', '--skills', 'x')).toEqual([2, '']);
});

it('streams a turn, logs it, and replays it in the next process', async () => {
  const client = new Client();
  const sessionId = await client.open();
  // Allows each tool once. Without an answer, a scene that asks for permission would wait and the
  // prompt would not end.
  client.answers['session/request_permission'] = () => ({ outcome: { outcome: 'selected', optionId: 'once' } });
  expect((await client.prompt(sessionId, '/script tools; run echo hello')).result).toEqual({ stopReason: 'end_turn' });

  // Collapses runs of the same kind, so many text chunks in a row count as one. The comparison
  // below requires these kinds to occur, but neither their order nor the absence of others.
  const order = client
    .updates(sessionId)
    .map(({ sessionUpdate }) => sessionUpdate)
    .filter((kind, index, all) => kind !== all[index - 1]);
  expect(order).toEqual(
    expect.arrayContaining([
      'agent_thought_chunk',
      'agent_message_chunk',
      'tool_call',
      'tool_call_update',
      'usage_update',
    ]),
  );
  const ids = client
    .updates()
    .filter(({ sessionUpdate }) => sessionUpdate === 'agent_message_chunk')
    .map(({ messageId }) => messageId);
  // Every chunk needs a message id, by which a client can tell which reply it belongs to.
  expect(ids.every(Boolean)).toBe(true);

  const lines = logLines();
  expect(lines[0]).toMatchObject({ type: 'session', id: sessionId, cwd });
  // From the third line on, each line names the line before it as its parent. After `slice(2)`,
  // index 0 is the third line, so its parent is `lines[1]`. The first line is the session's
  // header.
  expect(lines.slice(2).every(({ parentId }, index) => parentId === lines[index + 1]!.id)).toBe(true);
  // Lines without a message, such as the header, vanish here because `flatMap` flattens the empty
  // list.
  const messages = lines.flatMap(({ message }) => message ?? []);
  expect(messages.map(({ role }) => role)).toEqual([
    'user',
    'assistant',
    'toolResult',
    'assistant',
    'toolResult',
    'assistant',
    'toolResult',
    'assistant',
  ]);
  // The last tool result is second from the end, because the assistant's closing text follows it.
  expect(messages.at(-2)).toMatchObject({ toolName: 'bash', isError: false, content: [{ text: 'hello\n' }] });

  // A new process has no sessions in memory, so whatever it replays must come from the log.
  const next = new Client();
  await next.request('initialize', { protocolVersion: 1 });
  expect((await next.request('session/load', { sessionId, cwd, mcpServers: [] })).result).toHaveProperty(
    'configOptions',
  );
  // Chunks may be cut differently in the replay, so the joined texts are compared.
  expect(next.text()).toBe(client.text());
  expect((await next.request('session/load', { sessionId: 'gone', cwd, mcpServers: [] })).error).toBeDefined();
});

it('delivers every token of a flood in order to a slow reader', async () => {
  const client = new Client();
  const sessionId = await client.open();
  const turn = client.prompt(sessionId, '/script flood 20000 0');
  // While the client does not read, the pipe fills up and the agent has to hold back its output.
  // The numbers from 0 to 19999 show afterwards that no token was lost, repeated or moved.
  client.child.stdout!.pause();
  await new Promise((done) => setTimeout(done, 300));
  client.child.stdout!.resume();
  await turn;
  expect(client.text().trim().split(/\s+/).map(Number)).toEqual(Array.from({ length: 20_000 }, (_, index) => index));
});

it('sends two permission requests at the same time, and runs only the allowed command', async () => {
  const client = new Client();
  const sessionId = await client.open();
  const turn = client.prompt(sessionId, 'two permissions');
  // Both requests must be open before either is answered. That is why `answers` has no entry for
  // them here.
  const asked = await awaitValue(() => {
    const requests = client.messages.filter(({ method }) => method === 'session/request_permission');
    return requests.length === 2 && requests;
  });
  // Answered in reverse order, so the agent has to match the answers by id and not by arrival.
  client.send({ id: asked[1]!.id, result: { outcome: { outcome: 'selected', optionId: 'once' } } });
  client.send({ id: asked[0]!.id, result: { outcome: { outcome: 'selected', optionId: 'no' } } });
  await turn;
  expect(client.text()).toBe('Allowed: 1 of 2.');
});

it('stops asking about a tool that the user has always allowed, even in a subagent', async () => {
  const client = new Client();
  const sessionId = await client.open();
  client.answers['session/request_permission'] = () => ({ outcome: { outcome: 'selected', optionId: 'always' } });
  const inSubagent = '/script [{"subagent":"Look","steps":["permission"]}]';
  // The tool is allowed in a subagent first, then used in the parent and in another subagent. One
  // request in total shows that the decision holds for the whole session.
  for (const prompt of [inSubagent, 'permission', inSubagent]) await client.prompt(sessionId, prompt);
  expect(client.messages.filter(({ method }) => method === 'session/request_permission')).toHaveLength(1);
});

it('accepts steers, and stops when it is cancelled', async () => {
  const client = new Client();
  const sessionId = await client.open();
  // Without a running turn, a steer is not an error, but its status tells the client that it was
  // not used.
  expect((await client.request('_vexel/steering', { sessionId, prompt: 'early' })).result).toEqual({
    status: 'noActiveTurn',
  });
  const turn = client.prompt(sessionId, 'steer 1000');
  // Waits until the turn has visibly begun, so that the steer meets an active turn.
  await awaitValue(() => client.text().includes('Step 1'));
  expect((await client.request('_vexel/steering', { sessionId, prompt: 'use tabs' })).result).toEqual({
    status: 'injected',
  });
  await awaitValue(() => client.text().includes('into account: use tabs'));
  // The steer comes back as a user message, so that a client can show it in its place in the
  // conversation.
  expect(client.text('user_message_chunk')).toBe('use tabs');
  // A notification has no response, so the effect shows in the result of the prompt.
  client.send({ method: 'session/cancel', params: { sessionId } });
  expect((await turn).result).toEqual({ stopReason: 'cancelled' });
});

it('lets a subagent speak, ask and finish under its parent', async () => {
  const client = new Client();
  const sessionId = await client.open();
  client.answers['session/request_permission'] = () => ({ outcome: { outcome: 'selected', optionId: 'once' } });
  await client.prompt(sessionId, 'subagent');
  const announced = client.updates(sessionId).filter(({ sessionUpdate }) => sessionUpdate === 'subagent_update');
  // Sorted, because subagents that run at the same time may report in any order. Two of them give
  // two "running" and two "idle" states.
  expect(announced.map(({ state }) => (state as { state: string }).state).sort()).toEqual([
    'idle',
    'idle',
    'running',
    'running',
  ]);
  const asking = client.messages.find(({ method }) => method === 'session/request_permission')!.params!.sessionId;
  // The request for permission carries the subagent's session id and not the parent's.
  expect(announced.map((child) => child.sessionId)).toContain(asking);

  const next = new Client();
  await next.request('initialize', { protocolVersion: 1, clientCapabilities: CLIENT });
  // Only the parent is loaded. The subagent's text must still arrive, under the subagent's own
  // session id.
  await next.request('session/load', { sessionId, cwd, mcpServers: [] });
  expect(next.updates(String(asking))).toContainEqual(
    expect.objectContaining({ content: { type: 'text', text: 'The files are counted.' } }),
  );
});

// A failure reaches the client as an error of the prompt's request, while a refusal is a normal
// result with its own stop reason. `toMatchObject` ignores further fields such as the error's
// message.
it.each([
  ['fail rate_limit', { error: { code: -32603, data: { kind: 'rate_limit' } } }],
  ['fail auth', { error: { code: -32000 } }],
  ['refuse', { result: { stopReason: 'refusal' } }],
])('reports the failure of "%s"', async (scene, ending) => {
  const client = new Client();
  expect(await client.prompt(await client.open(), `/script ${scene}`)).toMatchObject(ending);
});

it('plays the steps of a test, and responds as the script says', async () => {
  // `prompts` is matched by position, so the text of the first prompt does not matter. An entry in
  // `methods` replaces the agent's own answer to that method.
  const client = new Client({
    prompts: [[{ say: 'one ' }, { ask: 'Go on?', properties: { go: { type: 'boolean' } } }]],
    methods: { '_vexel/compact': { error: { code: -32603, message: 'no room' } } },
  });
  client.answers['elicitation/create'] = () => ({ action: 'accept', content: { go: true } });
  const sessionId = await client.open();
  await client.prompt(sessionId, 'anything');
  expect(client.text()).toBe('one The answer was true.');
  expect((await client.request('_vexel/compact', { sessionId })).error).toMatchObject({ message: 'no room' });
});

it('can crash in the middle of a reply, and ignores SIGTERM if told to', async () => {
  const dying = new Client();
  // Not awaited, because the process ends before it can respond to the prompt.
  void dying.prompt(await dying.open(), '/script die 3');
  // `close` passes the exit code and then the signal. Here the code is the 3 from the scene, and
  // below the signal is checked instead.
  expect((await once(dying.child, 'close'))[0]).toBe(3);
  expect(dying.text()).toContain('beginning');

  const stubborn = new Client({ ignoreSigterm: true });
  await stubborn.open();
  stubborn.child.kill('SIGTERM');
  // An answer to a request sent after the signal shows that the agent is still running.
  expect((await stubborn.request('_vexel/auth_status')).result).toEqual({ authenticated: true });

  const ordinary = new Client();
  await ordinary.open();
  ordinary.child.kill('SIGTERM');
  expect((await once(ordinary.child, 'close'))[1]).toBe('SIGTERM');
});
