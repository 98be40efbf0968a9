import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { encodeCwdDir, harnessSessionsRoot } from '@/main/sessions/harnessLog';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;
beforeEach(async () => {
  main = await startMainProcess(dir());
});
afterEach(() => main.stop());

/** Writes the log of a conversation that was begun outside the application. */
function writeLog(id: string, text: string, cwd?: string): void {
  const folder = path.join(harnessSessionsRoot(), encodeCwdDir(cwd ?? '/lost'));
  fs.mkdirSync(folder, { recursive: true });
  const timestamp = '2025-05-01T10:00:00.000Z';
  const lines = [
    { type: cwd ? 'session' : 'custom', id, cwd, timestamp },
    { type: 'session_info', name: '{"data":1}', timestamp },
    { type: 'message', id: '1', timestamp, message: { role: 'user', content: [{ type: 'text', text }] } },
  ];
  fs.writeFileSync(path.join(folder, `1_${id}.jsonl`), lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
}

it('adopts a foreign conversation once, in the project of its folder, and can open and continue it', async () => {
  const cwd = path.join(dir(), 'harbour');
  fs.mkdirSync(cwd);
  const { id: projectId } = await main.ask('createProject', { name: 'Harbour', folderPath: `${cwd}/` });
  writeLog('foreign-1', 'The old lantern', cwd);
  const [hit] = (await main.ask('searchSessions', ' lantern ')).hits;
  expect(hit).toMatchObject({ harnessSessionId: 'foreign-1', tavrinSessionId: null, scope: 'code', messageId: '1' });

  const adopted = await Promise.all([1, 2].map(() => main.ask('adoptHarnessSession', 'foreign-1')));
  const { sessionId } = adopted[0]!;
  expect(adopted).toEqual(Array(2).fill({ sessionId, scope: 'code' }));
  expect(main.root.sessionStore.listMeta()).toMatchObject([
    { id: sessionId, title: 'Untitled session', cwd, projectId },
  ]);
  expect((await main.ask('searchSessions', 'lantern')).hits).toMatchObject([{ tavrinSessionId: sessionId }]);
  // Stored before the next prompt, so that its name and draft are not lost.
  expect(fs.existsSync(main.root.sessionStore.filePath(sessionId))).toBe(true);

  await main.ask('openSession', sessionId);
  const opened = await main.next('loadMessages', (event) => event.sessionId === sessionId);
  expect([opened.scope, opened.messages]).toMatchObject(['code', [{ type: 'user', content: 'The old lantern' }]]);
  const options = { permissionMode: 'default', modelId: '', cwd, scope: 'code' } as const;
  expect(await main.ask('send', { text: 'And then?' }, options, sessionId)).toBe('delivered');
  expect((await main.ask('searchSessions', '"and then"')).hits).toMatchObject([{ harnessSessionId: 'foreign-1' }]);
});

it('leaves the composer empty if the log has been deleted since', async () => {
  writeLog('foreign-2', 'The old lantern', dir());
  const { sessionId } = await main.ask('adoptHarnessSession', 'foreign-2');
  fs.rmSync(harnessSessionsRoot(), { recursive: true });
  await main.ask('openSession', sessionId);
  expect(main.events.filter(({ type }) => type === 'loadMessages')).toMatchObject([{ messages: [] }]);
  expect(await main.ask('readUnsent')).toEqual([]);
});

it('refuses invalid searches and conversations that cannot be adopted', async () => {
  writeLog('headless', 'Lantern');
  const [headless] = (await main.ask('searchSessions', 'lantern')).hits;
  await expect(main.ask('searchSessions', ' a ')).rejects.toThrow('Invalid IPC payload');
  await expect(main.ask('searchSessions', 'a'.repeat(201))).rejects.toThrow('at most 200 characters');
  await expect(main.ask('searchSessions', 'lantern', 51)).rejects.toThrow('Invalid IPC payload');
  await expect(main.ask('adoptHarnessSession', 'not-there')).rejects.toThrow('harness session not found');
  await expect(main.ask('adoptHarnessSession', headless!.harnessSessionId)).rejects.toThrow(
    'no session header (no cwd)',
  );
  expect(main.root.sessionStore.listMeta()).toEqual([]);
});
