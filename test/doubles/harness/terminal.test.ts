// Tests the scripted agent's terminal interface as a user would, with typed lines.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type IPty, spawn } from '@lydell/node-pty';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { LIFECYCLE_EXTENSION, OSC_PREFIX, OSC_TERMINATOR } from '@/shared/acp/agentLifecycle';
import { type AgentStatus, AgentStatusSchema } from '@/shared/types/agentStatus';
import { removeDir } from '@/test/support/tempDir';
import { harnessExecutable } from './executable';

let home: string;
const terminals: IPty[] = [];

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'scripted-terminal-')));
  const settings = join(home, '.config/vexel/harness');
  mkdirSync(settings, { recursive: true });
  writeFileSync(join(settings, 'scripted-agent-terminal.json'), JSON.stringify({ delayMs: 0 }));
});
afterEach(async () => {
  for (const terminal of terminals.splice(0)) terminal.kill('SIGKILL');
  await removeDir(home);
});

async function start(...args: string[]) {
  const env = { HOME: home, PATH: process.env.PATH, VEXEL_TAVRIN_SESSION_ID: 'mine' };
  const terminal = spawn(await harnessExecutable(), args, { cwd: home, env, cols: 100, rows: 30 });
  terminals.push(terminal);
  const agent = { output: '', exitCode: -1, write: (text: string) => terminal.write(text), statuses: statusesIn };
  terminal.onData((data) => (agent.output += data));
  terminal.onExit(({ exitCode }) => (agent.exitCode = exitCode));
  return agent;
}

function statusesIn(this: { output: string }): AgentStatus[] {
  const records = this.output.split(OSC_PREFIX).slice(1);
  return records.map((record) => {
    const payload = record.slice(0, record.indexOf(OSC_TERMINATOR));
    return AgentStatusSchema.parse(JSON.parse(Buffer.from(payload, 'base64').toString()));
  });
}

it('talks, asks, reports what it is doing, and continues the conversation later', async () => {
  const first = await start(' --help me', '--plan', '--extension', `/somewhere/${LIFECYCLE_EXTENSION}`);
  await expect.poll(() => first.output).toContain('You wrote: “--help me”');
  first.write('/script permission\r');
  await expect.poll(() => first.output).toContain('(y/n)');
  first.write('y\r');
  await expect.poll(() => first.statuses().map(({ type }) => type)).toHaveLength(8);
  expect(first.statuses().map(({ type }) => type)).toEqual([
    'session_start',
    'agent_running',
    'session_title',
    'agent_done',
    'agent_running',
    'agent_needs_input',
    'agent_running',
    'agent_done',
  ]);
  first.write('/script hang\r');
  await expect.poll(() => first.statuses()).toHaveLength(9);
  first.write('\x03');
  await expect.poll(() => first.statuses().at(-1)).toMatchObject({ type: 'agent_done', stopReason: 'aborted' });
  first.write('/exit\r');
  await expect.poll(() => first.exitCode).toBe(0);

  const [begin] = first.statuses();
  const id = begin?.type === 'session_start' ? begin.piSessionId : '';
  const again = await start(`--resume=${id}`);
  await expect.poll(() => again.output).toContain('You wrote: “--help me”');
  expect(again.output).not.toContain(OSC_PREFIX);
  again.write('tools\r');
  const sessions = join(home, '.config/vexel/harness/sessions');
  const logs = readdirSync(sessions, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.jsonl'));
  expect(logs).toEqual([expect.stringContaining(id)]);
  await expect.poll(() => readFileSync(join(sessions, logs[0] ?? ''), 'utf8')).toContain('"text":"tools"');
});

it('rejects unknown options, and therefore also a prompt that begins with a dash', async () => {
  const refused = await start('- fix this');
  await expect.poll(() => refused.exitCode).toBe(2);
});
