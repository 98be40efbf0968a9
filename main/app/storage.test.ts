// Checks what the complete main process stores on the disk, even if the disk can't be written at times.
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { whenAllWritten } from '@/main/core/keyedWriteQueue';
import type { Session } from '@/shared/types/session';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { MODELS } from '@/test/doubles/harness/session';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';
import { awaitValue } from '@/test/support/awaitValue';

const dir = useTempDir();
let main: MainProcess;
let id: string;

async function start(script?: Script): Promise<void> {
  main = await startMainProcess(dir(), script);
  id = (await main.ask('newSession', undefined, 'chat', { isWorktree: false })).sessionId;
}

afterEach(async () => {
  await main.stop();
  vi.restoreAllMocks();
});

const context = { permissionMode: 'default', modelId: '', cwd: '', scope: 'chat' } as const;
const send = (text: string) => main.ask('send', { text }, context, id);
const inData = (...names: string[]) => path.join(dir(), 'data', ...names);
const stored = () => JSON.parse(fs.readFileSync(inData('sessions', `${id}.json`), 'utf8')) as Session;
const storedTexts = () => stored().messages.map(({ content }) => content);

/** Each function breaks the disk and returns a function that repairs it. */
const DISK_ERRORS = {
  'is full'() {
    const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    const write = vi.spyOn(fs.promises, 'writeFile').mockRejectedValue(full);
    return () => write.mockRestore();
  },
  'can be neither read nor written'() {
    fs.renameSync(inData('sessions'), inData('away'));
    fs.writeFileSync(inData('sessions'), '');
    return () => {
      fs.rmSync(inData('sessions'));
      fs.renameSync(inData('away'), inData('sessions'));
    };
  },
};

describe.each(Object.entries(DISK_ERRORS))('while the disk %s', (_name, breakDisk) => {
  beforeEach(async () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    await start({ prompts: [[{ say: 'One' }], [{ say: 'Two' }], [{ say: 'Three' }]] });
  });

  it('turns stay visible, the user is notified once, and the next write or the exit stores the turns', async () => {
    let repair = breakDisk();
    expect([await send('1'), await send('2')]).toEqual(['delivered', 'delivered']);
    const notices = () => main.events.filter(({ type }) => type === 'notify');
    expect(notices()).toMatchObject([{ level: 'error', message: expect.stringContaining('could not be saved') }]);
    await main.ask('switchTab', id);
    expect((await main.next('loadMessages')).messages).toHaveLength(4);
    repair();
    await main.ask('renameSession', id, 'Room again');
    expect(storedTexts()).toEqual(['1', 'One', '2', 'Two']);

    repair = breakDisk();
    await send('3');
    expect(notices()).toHaveLength(2);
    repair();
    await main.stop();
    expect(storedTexts().slice(4)).toEqual(['3', 'Three']);
  });

  it('a change of model or mode fails and leaves no trace, and a deleted chat stays deleted', async () => {
    let repair = breakDisk();
    await send('1');
    await expect(main.ask('setModel', MODELS.at(-1)!.id, id)).rejects.toThrow('saved');
    await expect(main.ask('setPermissionMode', 'yolo', id)).rejects.toThrow('saved');
    expect(main.root.acpHandler.getSessionState(id)?.permissionMode).toBe('default');
    expect(main.events.findLast(({ type }) => type === 'permissionModeChanged')).toMatchObject({
      permissionMode: 'default',
    });
    repair();
    await main.root.sessionStore.whenWritten();
    expect(stored()).toMatchObject({ permissionMode: 'default', modelHistory: [] });

    repair = breakDisk();
    await send('2');
    repair();
    await main.ask('deleteSession', '', id);
    await main.stop();
    expect(await main.root.sessionStore.listFiles()).toEqual([]);
  });
});

it.each<[string, string, string, () => Promise<unknown>]>([
  ['a setting', 'config.json', '"debug": true', () => main.ask('updateConfig', { debug: true })],
  ['a project', 'projects.json', '"Last"', () => main.ask('createProject', { name: 'Last' })],
  [
    'a scheduled task',
    'scheduled-tasks.json',
    '"Last"',
    () =>
      main.ask('createScheduledTask', {
        name: 'Last',
        instructions: 'Look',
        target: { kind: 'chat' },
        schedule: { frequency: 'manual' },
        permissionMode: 'auto',
        model: 'default',
        retentionDays: 7,
      }),
  ],
  [
    'an MCP server',
    'harness/mcp.json',
    '"last"',
    () =>
      main.ask('applyHarnessMcpChanges', {
        baseRevision: null,
        changes: [{ op: 'add', id: 'last', server: { command: 'last' } }],
      }),
  ],
  [
    'an attachment',
    `attachments/${createHash('sha256').update('Last').digest('hex')}`,
    'Last',
    () => main.ask('stageImageAttachment', new TextEncoder().encode('Last'), 'last.png', 'image/png'),
  ],
])('waits on exit for %s that is still being written', async (_what, file, text, change) => {
  await start();
  await whenAllWritten();
  const { rename } = fs.promises;
  const whenWritten = vi.spyOn(main.root.sessionStore, 'whenWritten');
  // The write finishes only after the shutdown has begun to wait for the sessions.
  vi.spyOn(fs.promises, 'rename').mockImplementationOnce(async (...args) => {
    await awaitValue(() => whenWritten.mock.calls.length > 0);
    return rename(...args);
  });
  const saved = change();
  await main.stop();
  expect(fs.readFileSync(inData(file), 'utf8')).toContain(text);
  await saved;
});

it("stores the session's folder before the turn ends, even if the prompt does not come from the page", async () => {
  const gate = gateIn(dir());
  await start({ prompts: [[{ say: 'Hm' }, { gate: gate.file }]] });
  ({ id } = await main.root.sessionStore.createSession({}));
  const sent = main.root.messageSender.send({ text: 'Run' }, { ...context, cwd: dir() }, id);
  await main.next('streamToken');
  expect(stored().cwd).toBe(dir());
  gate.open();
  await sent;
});

it.each(['its end is reported', 'the stop is answered'])(
  'leaves no trace of a first prompt that is stopped while starting, and accepts the next as soon as %s',
  async (moment) => {
    const gate = gateIn(dir());
    await start({ startGate: gate.file });
    const sent = send('Not this');
    await expect.poll(() => fs.existsSync(path.join(dir(), 'record'))).toBe(true);
    const stopped = main.ask('abort', id);
    await (moment === 'its end is reported' ? main.next('agentDone') : stopped);
    expect.soft(stored()).not.toHaveProperty('lastUserPromptAt');
    // A request of the page always arrives in a later iteration of the event loop.
    await new Promise(setImmediate);
    const next = send('But this');
    gate.open();
    expect([await sent, await next]).toEqual(['aborted', 'delivered']);
  },
);

it.each(['constructor', '__proto__', '../projects'])('creates neither a session nor a tab for "%s"', async (name) => {
  await start();
  await expect(main.ask('switchTab', name)).rejects.toThrow('Not a session id');
  expect(main.root.sessionManager.tabs).toEqual([id]);
  expect(await main.root.sessionStore.listFiles()).toEqual([`${id}.json`]);
});

it.skipIf(process.platform === 'win32')('keeps only its own data private', async () => {
  for (const name of ['sessions', 'attachments']) fs.mkdirSync(inData(name), { recursive: true, mode: 0o755 });
  await start();
  await send('Secret');
  await main.ask('createProject', { name: 'App' });
  await main.root.configManager.openConfigInEditor();
  const modeOf = (file: string) => fs.statSync(file).mode & 0o777;
  const names = ['', ...fs.readdirSync(inData(), { recursive: true, encoding: 'utf8' })];
  expect(names).toEqual(expect.arrayContaining(['config.json', 'projects.json']));
  expect(names.filter((name) => modeOf(inData(name)) & 0o077)).toEqual([]);

  const [ordinary, ofAgent] = [path.join(dir(), 'ordinary'), path.join(dir(), 'of-agent')];
  fs.writeFileSync(ordinary, '');
  await main.root.host.fs.writeFile(ofAgent, new Uint8Array());
  expect(modeOf(ofAgent)).toBe(modeOf(ordinary));
});
