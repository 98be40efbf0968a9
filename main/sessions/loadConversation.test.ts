import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Session } from '@/shared/types/session';
import type { ChatMessage } from '@/shared/types/transcript';
import { encodeCwdDir } from './harnessLog';
import {
  buildEmitContext,
  joinWithLog,
  loadNonStreamingMessages,
  maybeSyncSessionTitle,
  readLog,
} from './loadConversation';
import { SessionLogParser } from './parseSessionLog';
import { ProjectStore } from './projectStore';
import { SessionStore } from './sessionStore';
import { readCliSessionMessagesAsync } from './transcriptReaders';

const CWD = '/home/ana/app';
const START = Date.UTC(2025, 0, 1);
let root: string;
let store: SessionStore;

beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), 'vexel-load-'));
  store = new SessionStore(path.join(root, 'records'), new ProjectStore(path.join(root, 'projects.json')));
});
afterEach(() => fs.rmSync(root, { recursive: true, force: true }));

const iso = (second: number) => new Date(START + second * 1000).toISOString();
const line = (second: number, type: string, fields: object = {}) =>
  JSON.stringify({ type, timestamp: iso(second), ...fields });
const says = (second: number, role: string, text: string) =>
  line(second, 'message', { message: { role, content: [{ type: 'text', text }] } });
function writeLog(id: string, ...lines: string[]): string {
  const file = path.join(root, encodeCwdDir(CWD), `${id}.jsonl`);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, `${lines.join('\n')}\n`);
  return file;
}
const turn = (second: number, prompt: string, reply?: string): ChatMessage[] => [
  { role: 'user', content: prompt, timestamp: START + second * 1000 },
  ...(reply === undefined
    ? []
    : [{ role: 'assistant' as const, content: reply, timestamp: START + second * 1000 + 500 }]),
];
const session = (fields: Partial<Session> = {}): Session => ({
  ...store.create({ scope: 'chat', acpSessionId: 's', cwd: CWD }),
  ...fields,
});
const shown = async (record: Session) =>
  (await loadNonStreamingMessages(record, root)).messages.map((item) => ('content' in item ? item.content : item.type));

describe('a conversation', () => {
  it('uses the stored messages while there is no log', async () => {
    const messages = turn(0, 'hi', 'hello');
    expect(await shown(session({ messages }))).toEqual(['hi', 'hello']);
    expect(await shown(session({ messages, acpSessionId: undefined }))).toEqual(['hi', 'hello']);
  });

  it('shows every turn once if the log was restarted after a failed load and a crash cut off its end', async () => {
    const messages = [
      ...turn(0, 'go on', 'lost with the old log'),
      // Sent while the agent was still starting, so before the first line of the log.
      ...turn(98, 'go on', 'stored'),
      ...turn(110, 'cut off', 'half a rep'),
      ...turn(120, 'never logged', 'stored only'),
      ...turn(130, 'after the restart', 'stored'),
      ...turn(140, 'last'),
    ];
    writeLog(
      's',
      line(100, 'session', { id: 's', cwd: CWD }),
      says(100, 'user', 'go on'),
      says(101, 'assistant', 'logged'),
      says(102, 'user', 'a steer'),
      says(103, 'assistant', 'steered'),
      says(110, 'user', 'cut off, as the harness expanded it'),
      says(131, 'user', 'after the restart'),
      says(132, 'assistant', 'logged too'),
    );
    expect(await shown(session({ messages }))).toEqual([
      'go on',
      'lost with the old log',
      'go on',
      'logged',
      'a steer',
      'steered',
      'cut off, as the harness expanded it',
      'half a rep',
      'never logged',
      'stored only',
      'after the restart',
      'logged too',
      'last',
    ]);
  });

  const untimed = (messages: ChatMessage[]) => messages.map((message) => ({ ...message, timestamp: undefined }));
  const logs = (second: number, prompt: string, reply: string) => [
    says(second, 'user', prompt),
    says(second, 'assistant', reply),
  ];

  it.each<[string, ChatMessage[], string[], string[]]>([
    [
      'keeps its last turn if the new log has only a prompt that failed',
      [...turn(0, 'a', 'A'), ...turn(5, '/b', 'B')],
      [says(7, 'user', 'failed')],
      ['a', 'A', '/b', 'B', 'failed'],
    ],
    [
      "shows no turn twice if the log's clock is slow",
      [...turn(10, 'a', 'A'), ...turn(20, 'b', 'B')],
      [...logs(9, 'a', 'A'), ...logs(19, 'b', 'B')],
      ['a', 'A', 'b', 'B'],
    ],
    [
      "distinguishes equal prompts by their replies if the log's clock is far off",
      [...turn(3600, 'on', 'A'), ...turn(3610, 'on', 'B')],
      logs(10, 'on', 'B'),
      ['on', 'A', 'on', 'B'],
    ],
    [
      'keeps turns without a time',
      untimed([...turn(0, 'a', 'A'), ...turn(0, 'b', 'B'), ...turn(0, 'c', 'C')]),
      logs(9, 'b', 'B'),
      ['a', 'A', 'b', 'B', 'c', 'C'],
    ],
    [
      'recognises a command that the agent expanded by its reply',
      turn(0, '/review', 'Fine'),
      logs(60, 'Look at the changes', 'Fine'),
      ['Look at the changes', 'Fine'],
    ],
    [
      'ends with a reply that was cut off, after the steer that it answers',
      [...turn(0, 'a', 'A'), { role: 'assistant', content: 'I un', messageId: 'm' }],
      [...logs(0, 'a', 'A'), says(2, 'user', 'a steer')],
      ['a', 'A', 'a steer', 'I un'],
    ],
    [
      'keeps a reply that was cut off before the user continued in a terminal',
      turn(0, 'a', 'Half a rep'),
      [says(0, 'user', 'a'), ...logs(9, 'in a terminal', 'T')],
      ['a', 'Half a rep', 'in a terminal', 'T'],
    ],
    [
      'begins with what was said to the agent in a terminal',
      turn(50, 'here', 'H'),
      logs(0, 'in a terminal', 'T'),
      ['in a terminal', 'T', 'here', 'H'],
    ],
  ])('%s', async (_name, messages, lines, expected) => {
    writeLog('s', ...lines);
    expect(await shown(session({ messages }))).toEqual(expected);
  });

  it.each([
    ['keeps text that was cut off after a tool call', 'It says', ['go', 'I look.', 'tool', 'It says', 'next']],
    ['does not repeat text before a tool call that was still running', 'I look.', ['go', 'I look.', 'tool', 'next']],
    ['does not repeat text that was only partly received', 'I lo', ['go', 'I look.', 'tool', 'next']],
  ])('%s', async (_name, lastWords, expected) => {
    const content = [
      { type: 'text', text: 'I look.' },
      { type: 'toolCall', id: 'c', name: 'read' },
    ];
    writeLog(
      's',
      says(0, 'user', 'go'),
      line(1, 'message', { message: { role: 'assistant', content } }),
      says(9, 'user', 'next'),
    );
    expect(await shown(session({ messages: [...turn(0, 'go', lastWords), ...turn(9, 'next')] }))).toEqual(expected);
  });

  it('shows a reply once if the agent called a tool before it wrote the text', async () => {
    const content = [
      { type: 'toolCall', id: 'c', name: 'read' },
      { type: 'text', text: 'Meanwhile I' },
      { type: 'thinking', thinking: 'Hm.' },
    ];
    const reply = line(1, 'message', { id: 'm', message: { role: 'assistant', content } });
    writeLog('s', says(0, 'user', 'go'), reply, says(2, 'assistant', 'wait.'));
    const messages: ChatMessage[] = [
      ...turn(0, 'go'),
      { role: 'assistant', content: null, tool_calls: [{ id: 'c', name: 'read', args: {} }] },
      { role: 'tool', content: 'text', tool_call_id: 'c', name: 'read' },
      { role: 'assistant', content: 'Meanwhile I', messageId: 'm' },
      { role: 'tool', content: 'Hm.', tool_call_id: 'm', name: 'think' },
      { role: 'assistant', content: 'wait.' },
    ];
    expect(await shown(session({ messages }))).toEqual(['go', 'tool', 'Meanwhile I', 'tool', 'wait.']);
  });

  it('shows a reply once if the terminal was closed during a tool call', async () => {
    const content = [
      { type: 'text', text: 'I look.' },
      { type: 'toolCall', id: 'c', name: 'read' },
    ];
    const call = line(61, 'message', { message: { role: 'assistant', content } });
    writeLog('s', says(0, 'user', 'here'), says(1, 'assistant', 'H'), says(60, 'user', 'in a terminal'), call);
    const messages = turn(0, 'here', 'H');
    expect(await shown(session({ messages }))).toEqual(['here', 'H', 'in a terminal', 'I look.', 'tool']);
  });
});

it('shows prompts from the log as typed, with their attachments, however long the agent took to start', async () => {
  const [prompt] = turn(0, 'look') as [ChatMessage];
  const attachments = [{ path: 'a.txt', content: 'all of the file' }];
  writeLog(
    's',
    says(60, 'user', 'look\n<attachment path="a.txt">all of the file</attachment>'),
    says(61, 'assistant', 'nice'),
  );
  const { messages } = await loadNonStreamingMessages(
    session({ messages: [{ ...prompt, attachments } as ChatMessage] }),
    root,
  );
  expect(messages).toMatchObject([{ type: 'user', content: 'look', attachments }, { type: 'assistant' }]);
});

describe('the settings of a loaded conversation', () => {
  it('come from the log if it has them', async () => {
    writeLog(
      's',
      line(0, 'session', { cwd: CWD }),
      line(0, 'session_info', { name: 'From the log' }),
      says(1, 'user', 'hi'),
      line(5, 'custom', { customType: 'vexel_error_classification', data: { rawMessage: 'Failed' } }),
    );
    const record = session({
      modelHistory: [{ messageIndex: 0, modelId: 'p/stored' }],
      usage: { used: 1, size: 2 },
      lastUserPromptAt: iso(1),
    });
    const loaded = await loadNonStreamingMessages(record, root);
    expect(loaded.context.title).toBe('From the log');
    expect(buildEmitContext(loaded)).toMatchObject({
      modelId: 'p/stored',
      usage: { used: 1 },
      turnError: { text: 'Failed' },
    });
    const sentAgain = await loadNonStreamingMessages({ ...record, lastUserPromptAt: iso(6) }, root);
    expect(sentAgain.context.turnError).toBeUndefined();
  });

  it.each([
    ['include the failure of an agent that died before it could log it', 2, { text: 'It has stopped' }],
    ['drop that failure once the log has a later prompt', 4, undefined],
  ])('%s', async (_, promptedAt, turnError) => {
    writeLog('s', line(0, 'session', { cwd: CWD }), says(promptedAt, 'user', 'hi'));
    const record = session({ turnError: { text: 'It has stopped', occurredAt: iso(3) } });
    expect((await loadNonStreamingMessages(record, root)).context).toMatchObject({ turnError });
  });

  const settings = async (id: string) => {
    const log = (await readLog((await store.get(id))!, root))!;
    return buildEmitContext(joinWithLog((await store.adoptChoices(id, log))!, log));
  };

  it('include the model and mode that were chosen in the log, until others are chosen in the application', async () => {
    writeLog(
      's',
      line(0, 'custom', { customType: 'permission_mode', data: { mode: 'auto' } }),
      line(0, 'model_change', { provider: 'p', modelId: 'logged' }),
      says(1, 'user', 'hi'),
    );
    const { id } = (await store.save(session()))!;
    expect(await settings(id)).toMatchObject({ permissionMode: 'auto', modelId: 'p/logged' });
    await store.updatePermissionMode(id, 'plan');
    expect(await settings(id)).toMatchObject({ permissionMode: 'plan', modelId: 'p/logged' });
    await store.addModelHistoryEntry(id, 'p/chosen');
    expect(await settings(id)).toMatchObject({ permissionMode: 'plan', modelId: 'p/chosen' });
  });

  it('include the mode that was set by a patch of the record', async () => {
    writeLog('s', line(0, 'custom', { customType: 'permission_mode', data: { mode: 'auto' } }), says(1, 'user', 'hi'));
    const { id } = (await store.updateSession('', session().id, { permissionMode: 'plan' }))!;
    expect((await settings(id)).permissionMode).toBe('plan');
  });

  it('rename the session to its title in the log, except for runs of scheduled tasks', async () => {
    const scheduledRun = {
      taskId: 't',
      taskName: 'T',
      scheduledFor: 1,
      expiresAt: null,
      replied: false,
      outcome: 'succeeded' as const,
    };
    const [chat, run] = [session({ title: 'Old' }), session({ title: 'Task', scheduledRun, model: 'p/run' })];
    for (const record of [chat, run]) await maybeSyncSessionTitle({ sessionStore: store }, record, 'New');
    expect([chat.title, run.title]).toEqual(['New', 'Task']);
    expect((await store.get(chat.id))?.title).toBe('New');
    expect(buildEmitContext(await loadNonStreamingMessages(run, root)).modelId).toBe('p/run');
  });
});

describe('parsed logs', () => {
  const read = (id: string) => readCliSessionMessagesAsync(CWD, id, root);

  it('are cached until the file changes or four others were read', async () => {
    const files = ['a', 'b', 'c', 'd', 'e'].map((id) => writeLog(id, says(0, 'user', id)));
    const first = await read('a');
    expect(await read('a')).toBe(first);
    fs.appendFileSync(files[0]!, `${says(1, 'assistant', 'more')}\n`);
    const second = await read('a');
    expect(second.messages).toHaveLength(2);
    for (const id of ['b', 'c', 'd', 'a', 'e']) await read(id);
    expect(await read('a')).toBe(second);
    const b = await read('b');
    expect(await read('b')).toBe(b);
  });

  it('are complete for lines and characters that cross chunk boundaries', async () => {
    const long = 'ä€🚀'.repeat(300_000);
    writeLog('long', says(0, 'user', `x${long}`), says(1, 'assistant', long), says(2, 'user', 'end'));
    const { messages } = await read('long');
    expect(messages.map(({ content }) => content?.length)).toEqual([long.length + 1, long.length, 3]);
    expect(messages[1]?.content === long).toBe(true);
  });

  it('are not cached if the log grew while it was read', async () => {
    const file = writeLog('growing', says(0, 'user', 'x'));
    const finish = vi.spyOn(SessionLogParser.prototype, 'finish');
    finish.mockImplementationOnce(function (this: SessionLogParser) {
      finish.mockRestore();
      fs.appendFileSync(file, `${says(1, 'assistant', 'late')}\n`);
      return this.finish();
    });
    expect((await read('growing')).messages).toHaveLength(1);
    expect((await read('growing')).messages).toHaveLength(2);
  });

  it('are not cached if a character is cut off', async () => {
    const file = writeLog('cut', says(0, 'user', 'x'));
    fs.appendFileSync(file, Buffer.from('€').subarray(0, 2));
    expect(await read('cut')).not.toBe(await read('cut'));
    expect((await read('nothing')).messages).toEqual([]);
  });
});
