// Logs are sent with bug reports, so they must not contain any text of a conversation or a file.
import fs from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { setDebugLogging, setLogDir } from '@/main/core/logging';
import { flushAcpTrace, setAcpLogDir } from '@/main/sessionProvider/process/acpTrace';
import { EXT_SET_SESSION_TITLE_METHOD, EXT_STEERING_METHOD } from '@/shared/acp/vendor';
import type { FileAttachment } from '@/shared/types/attachment';
import type { Step } from '@/test/doubles/harness/steps';
import { useScriptedMain } from '@/test/support/scriptedMain';

const { dir, start, setScript } = useScriptedMain();

it('logs a conversation and its errors without any of their text', async () => {
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  const main = await start();
  setLogDir(dir());
  setAcpLogDir(dir());
  setDebugLogging(true);
  onTestFinished(() => {
    setDebugLogging(false);
    setAcpLogDir(undefined);
    vi.restoreAllMocks();
  });
  const file = path.join(dir(), 'my marzipan.md');
  const { id } = (await main.ask('listSessionsMeta'))[0]!;
  const send = (text: string, attachments?: FileAttachment[]) =>
    main.ask('send', { text, attachments }, { permissionMode: 'yolo', modelId: '', cwd: '', scope: 'chat' }, id);

  await send('Where is the marzipan?');
  const steps: Step[] = [
    { think: 'marzipan' },
    { say: 'The marzipan is here.' },
    { terminal: 'marzipan --now' },
    { write: file, text: 'marzipan' },
    { read: `${file}.gone` },
    { tool: { name: 'edit', kind: 'edit', title: 'marzipan', input: { path: file }, result: { text: 'marzipan' } } },
    { subagent: 'marzipan', steps: [{ say: 'marzipan' }] },
    { update: { sessionUpdate: 'session_info_update', title: 'marzipan' } },
    {
      update: { sessionUpdate: 'agent_message_chunk', content: { type: 'resource_link', uri: file, name: 'marzipan' } },
    },
    { request: 'terminal/create', params: { command: 'marzipan', args: [] } },
    { line: 'marzipan' },
  ];
  await send(`/script ${JSON.stringify(steps)}`);

  const error = { code: -32603, message: 'Cannot answer "marzipan"', data: { details: 'marzipan' } };
  const methods = ['session/prompt', 'session/set_config_option', EXT_SET_SESSION_TITLE_METHOD, EXT_STEERING_METHOD];
  setScript({ methods: Object.fromEntries(methods.map((method) => [method, { error }])) });
  await send('More marzipan');
  await main.ask('command', 'marzipan', 'marzipan');
  await Promise.allSettled([
    main.ask('renameSession', id, 'marzipan'),
    main.ask('setPermissionMode', 'plan', id),
    main.ask('steer', id, 'marzipan'),
    main.ask('readImageForAttachment', id, file),
  ]);
  await send('This marzipan', [{ name: 'marzipan', path: `${file}.gone` }]);
  fs.writeFileSync(path.join(dir(), 'data/sessions/broken.json'), '{"title": marzipan}');
  await main.ask('openSession', 'broken').catch(() => {});

  flushAcpTrace();
  const logs = ['main.log', 'acp.jsonl'].map((name) => fs.readFileSync(path.join(dir(), 'logs', name), 'utf8'));
  expect(
    logs
      .join('\n')
      .split('\n')
      .filter((line) => line.includes('marzipan')),
  ).toEqual([]);
  expect(logs[0]).toContain('code -32603');
});
