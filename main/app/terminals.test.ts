// Checks a session's terminals with the complete main process, through the page's operations.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { RemoteSessionUnreachableError } from '@/main/core/remoteSessionErrors';
import { cliPtyKey, terminalPtyKey } from '@/shared/utils/ptyKeys';
import { gateIn } from '@/test/doubles/harness/gate';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { isRunning } from '@/test/support/processes';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;
let id: string;
let key: string;

beforeEach(async () => {
  vi.stubEnv('SHELL', '/bin/sh');
  main = await startMainProcess(dir());
  id = (await main.ask('newSession', undefined, 'chat', { isWorktree: false })).sessionId;
  key = terminalPtyKey(id, 'tab');
});
afterEach(async () => {
  await main.stop();
  vi.unstubAllEnvs();
});

/** Opens a shell that runs a program, and returns the program's process id. */
async function runInShell(): Promise<number> {
  await main.ask('terminalOpen', id, key, 80, 24);
  main.tell('terminalWrite', id, key, 'sh -c \'echo "pid:$$"; exec sleep 60\'\r');
  await expect.poll(() => main.ask('ptyGetBuffer', key)).toMatch(/pid:\d/);
  return Number(/pid:(\d+)/.exec(await main.ask('ptyGetBuffer', key))?.[1]);
}

it.each([
  ['its tab is closed', () => main.ask('closeTab', id)],
  ['it is deleted', () => main.ask('deleteSession', '', id)],
  ['the application exits', () => main.stop()],
])('a program in the terminal of a session ends when %s', async (_name, end) => {
  const pid = await runInShell();
  expect(isRunning(pid)).toBe(true);
  await end();
  await expect.poll(() => isRunning(pid)).toBe(false);
  expect(main.root.ptyManager.list()).toEqual([]);
  expect(main.events.filter(({ type }) => type === 'ptyExit')).toEqual([]);
});

it('a terminal that is opened while its session is being deleted ends with it', async () => {
  const gate = gateIn(dir());
  process.env.VEXEL_SCRIPT = JSON.stringify({ delayMs: 0, methods: { 'session/close': { gate: gate.file } } });
  await main.ask('send', { text: 'Hi' }, { permissionMode: 'yolo', modelId: '', cwd: '', scope: 'chat' }, id);
  const deleted = main.ask('deleteSession', '', id);
  await expect.poll(() => fs.readFileSync(path.join(dir(), 'record'), 'utf8')).toContain('session/close');
  await main.ask('terminalOpen', id, key, 80, 24);
  gate.open();
  await deleted;
  expect(await main.ask('ptyList')).toEqual([]);
});

it("a session can only access its own terminals, and cannot open one with its agent's key", async () => {
  await main.ask('terminalOpen', id, key, 80, 24);
  const written = path.join(dir(), 'written');
  main.tell('terminalWrite', 'other', key, `touch ${written}\r`);
  await expect(main.ask('terminalResize', 'other', key, 90, 20)).rejects.toThrow('ptyKey: must belong to sessionId');
  await expect(main.ask('terminalClose', 'other', key)).rejects.toThrow('ptyKey: must belong to sessionId');
  await expect(main.ask('terminalOpen', id, cliPtyKey(id), 80, 24)).rejects.toThrow('name a generic shell');
  main.tell('terminalWrite', id, key, 'echo done; pwd\r');
  await expect.poll(() => main.ask('ptyGetBuffer', key)).toMatch(/done\r\n/);
  expect(fs.existsSync(written)).toBe(false);
  await main.ask('terminalClose', id, key);
  expect(await main.ask('ptyList')).toEqual([]);
});

it("a remote session's local terminal opens in its project, because the session's own folder is in the workspace", async () => {
  const folderPath = path.join(dir(), 'project');
  fs.mkdirSync(folderPath);
  const { id: projectId } = await main.ask('createProject', { name: 'Project', folderPath });
  const environment = { kind: 'remote', workspaceId: 'far' } as const;
  await main.root.sessionStore.update(id, { environment, projectId, cwd: '/workspace/project' });
  const tabs = { instances: [{ id: 'tab', kind: 'terminal' as const }], activeTabId: 'tab' };
  await main.ask('setUiState', 'codeWorkPanelTabs', { [id]: tabs });
  await main.ask('terminalOpen', id, key, 80, 24);
  main.tell('terminalWrite', id, key, 'pwd\r');
  await expect.poll(() => main.ask('ptyGetBuffer', key)).toContain(`${folderPath}\r\n`);
});

it('a remote workspace that does not answer has its own error code', async () => {
  vi.spyOn(main.root.terminalSessions, 'open').mockRejectedValue(new RemoteSessionUnreachableError('No answer.'));
  const failure = { code: 'REMOTE_WORKSPACE_UNREACHABLE', message: 'No answer.' };
  await expect(main.ask('terminalOpen', id, key, 80, 24)).rejects.toMatchObject(failure);
});

it("the exit of the agent's terminal is reported again to a view that opens later", async () => {
  const command = { file: 'sh', args: ['-c', 'echo bye; exit 4'] };
  await main.root.terminalSessions.open(cliPtyKey(id), { kind: 'local', cwd: dir(), cols: 80, rows: 24, command });
  const exit = { type: 'ptyExit', ptyKey: cliPtyKey(id), exitCode: 4 };
  expect(await main.next('ptyExit')).toEqual(exit);
  expect(await main.ask('ptyGetBuffer', cliPtyKey(id))).toMatch(/bye\r\n$/);
  expect(await main.next('ptyExit')).toEqual(exit);
});
