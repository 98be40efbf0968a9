// Tests how the agent uses the application's tools, from the first message of a chat to its deletion.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { flushAcpTrace, setAcpLogDir } from '@/main/sessionProvider/process/acpTrace';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;
afterEach(async () => {
  setAcpLogDir(undefined);
  await main.stop();
});

it('gives a new chat access that lasts through a restart and ends with the chat, and logs no token', async () => {
  const send = (text: string, sessionId: string) =>
    main.ask('send', { text }, { permissionMode: 'default', modelId: '', cwd: '', scope: 'chat' }, sessionId);
  /** The URL and the token that the agent received last. */
  const given = () => {
    const record = fs.readFileSync(path.join(dir(), 'record'), 'utf8');
    const [, url = '', token = ''] = [...record.matchAll(/"url":"([^"]+)","headers":[^\]]*Bearer (\w+)/g)].at(-1) ?? [];
    return { url, token };
  };
  const statusFor = async ({ url, token }: { url: string; token: string }) =>
    (await fetch(url, { headers: { authorization: `Bearer ${token}` } })).status;

  main = await startMainProcess(dir());
  setAcpLogDir(dir());
  const { sessionId } = await main.ask('newSession', undefined, 'chat', { isWorktree: false });
  await send('schedule task', sessionId);
  expect(await main.next('scheduledTasksChanged')).toMatchObject({ tasks: [{ origin: 'chat' }] });
  const before = given();
  await main.stop();
  await expect(fetch(before.url)).rejects.toThrow();

  main = await startMainProcess(dir());
  await send('/script mcp tavrin tavrin_list_scheduled_tasks', sessionId);
  expect(JSON.stringify(main.events)).toContain('\\"Harbour briefing\\" — Daily at');
  const after = given();
  expect(after.token).not.toBe(before.token);
  expect(await statusFor(after)).toBe(405);
  await main.ask('deleteSession', '', sessionId);
  expect(await statusFor(after)).toBe(401);

  flushAcpTrace();
  const log = fs.readFileSync(path.join(dir(), 'logs/acp.jsonl'), 'utf8');
  expect(log).toContain('session/load');
  for (const { token } of [before, after]) expect(log).not.toContain(token);
});
