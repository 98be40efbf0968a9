// Moves a conversation between the chat and the agent's own interface in a terminal, with the complete main process.
// Only one of them may use the conversation at a time, and both must see everything that was said.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { appendCliSessionInfo } from '@/main/sessions/harnessLog';
import type { AgentStatus } from '@/shared/types/agentStatus';
import { cliPtyKey } from '@/shared/utils/ptyKeys';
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

const setScript = (script: Script) => replaceScript(path.join(dir(), 'script.json'), { delayMs: 0, ...script });

beforeEach(async () => {
  main = await startMainProcess(dir());
  process.env.VEXEL_SCRIPT = path.join(dir(), 'script.json');
  setScript({});
  id = (await main.ask('newSession', undefined, 'code', { isWorktree: false })).sessionId;
});
afterEach(() => main.stop());

const send = (text: string) =>
  main.ask('send', { text }, { permissionMode: 'yolo', modelId: '', cwd: '', scope: 'code' }, id);
const received = (method: string) =>
  readJsonLines<{ method?: string }>(path.join(dir(), 'record')).filter((entry) => entry.method === method);

/** Performs the same steps as the page. */
async function toTerminal(): Promise<void> {
  await main.ask('updateSession', '', id, { codeMode: 'cli' });
  await main.ask('cancelAcpSession', id);
  await main.ask('invalidateAcpSession', id);
}

async function toChat(): Promise<void> {
  await main.ask('updateSession', '', id, { codeMode: 'chat' });
  await main.ask('terminalClose', id, cliPtyKey(id));
}

const openTerminal = () => {
  main.root.terminalOutput.drawn(cliPtyKey(id), 0);
  return main.ask('ptyCreateCli', id, { cols: 100, rows: 30 });
};
const type = (line: string) => main.root.terminalSessions.write(cliPtyKey(id), `${line}\r`);
const shown = () => main.events.flatMap((event) => (event.type === 'ptyData' ? [event.data] : [])).join('');
const nextStatus = (wanted: AgentStatus['type']) => main.next('agentStatus', ({ status }) => status.type === wanted);
const stored = async () => (await main.root.sessionStore.get(id))!;

it('continues in the terminal, and then in the chat with everything that was said there', async () => {
  await send('One');
  const { acpSessionId, cwd } = await stored();
  await toTerminal();
  await openTerminal();
  await expect.poll(shown).toContain('You wrote: “One”');
  type('Two');
  await nextStatus('agent_done');
  await appendCliSessionInfo(cwd!, acpSessionId!, 'Named there');

  await toChat();
  await main.ask('requestTabState', 'code');
  const listed = () => main.events.findLast(({ type }) => type === 'sessionMetasChanged');
  await expect.poll(listed).toMatchObject({ sessions: [{ title: 'Named there' }] });
  const { messages } = await main.next('loadMessages');
  expect(messages.flatMap((item) => (item.type === 'user' ? [item.content] : []))).toEqual(['One', 'Two']);
  expect(await send('Three')).toBe('delivered');
  expect(received('session/load')).toHaveLength(1);
  expect((await stored()).acpSessionId).toBe(acpSessionId);
});

it('continues in the chat with the model and permission mode that were chosen in the terminal', async () => {
  await main.ask('setModel', MODELS[0]!.id, id);
  await send('One');
  await toTerminal();
  await openTerminal();
  await expect.poll(shown).toContain('You wrote: “One”');
  for (const scene of ['choose model', 'mode plan']) {
    type(`/script ${scene}`);
    await nextStatus('agent_done');
  }
  await toChat();
  await main.ask('requestTabState', 'code');
  const { context } = await main.next('loadMessages');
  const chosen = { modelId: 'vexel-dev/heron-3-large', permissionMode: 'plan' } as const;
  expect(context).toMatchObject(chosen);
  await main.ask('send', { text: 'Two' }, { ...chosen, cwd: '', scope: 'code' }, id);
  expect(main.root.acpHandler.getSessionState(id)).toMatchObject(chosen);
});

it.each(['before', 'while'])(
  'continues in the permission mode that was chosen %s the agent closed the session',
  async (when) => {
    await send('One');
    const gate = gateIn(dir());
    setScript({ methods: { 'session/set_config_option': { gate: gate.file } } });
    if (when === 'before') await main.ask('invalidateAcpSession', id);
    const chosen = main.ask('setPermissionMode', 'default', id);
    if (when === 'while') await expect.poll(() => received('session/set_config_option').length).toBeGreaterThan(1);
    await toTerminal();
    gate.open();
    await chosen;
    await openTerminal();
    await expect.poll(shown).toContain('You wrote: “One”');
    type('/script run ls');
    await expect.poll(shown).toContain('(y/n)');
  },
);

it('begins in the terminal, and keeps the stored session and its status up to date', async () => {
  const begin = async (prompt: string) => {
    id = (await main.ask('newSession', prompt, 'code', { isWorktree: false })).sessionId;
    await toTerminal();
  };
  await begin('é'.repeat(70_000));
  await expect(openTerminal()).rejects.toThrow('too long');
  expect((await stored()).firstPrompt).toHaveLength(70_000);
  await toChat();
  expect(main.root.unsentPrompts.getDraft(id)?.text).toHaveLength(70_000);
  await begin('--help me');
  await openTerminal();
  await nextStatus('agent_done');
  await expect.poll(stored).toMatchObject({ title: '--help me', status: 'review', needsInput: true });
  expect(shown()).toContain('You wrote: “--help me”');
  expect(shown()).not.toContain('vexel-agent-lifecycle');

  type('/script hang');
  await nextStatus('agent_running');
  // The status is also sent to a terminal view that opens later, and after a reload.
  await main.ask('ptyGetBuffer', cliPtyKey(id));
  await nextStatus('agent_running');
  await main.ask('requestTabState', 'code');
  await nextStatus('agent_running');
  await main.ask('markSessionSeen', id);
  await expect.poll(stored).toMatchObject({ status: 'in-progress' });
  await main.ask('terminalClose', id, cliPtyKey(id));
  expect(await nextStatus('agent_done')).toMatchObject({ status: { stopReason: 'aborted' } });
  await expect.poll(stored).toMatchObject({ status: 'review', needsInput: false });

  const { acpSessionId } = await stored();
  await openTerminal();
  await expect.poll(() => shown().match(/You wrote: “--help me”/g)).toHaveLength(2);
  expect((await stored()).acpSessionId).toBe(acpSessionId);
});

it('neither repeats the first prompt nor forgets the permission mode after `/clear` in the terminal', async () => {
  id = (await main.ask('newSession', 'Deploy', 'code', { isWorktree: false })).sessionId;
  await toTerminal();
  await openTerminal();
  await expect.poll(shown).toContain('You wrote: “Deploy”');
  await nextStatus('agent_done');
  type('/script mode plan');
  await nextStatus('agent_done');
  const { acpSessionId } = await stored();
  type('/clear');
  await expect.poll(async () => (await stored()).acpSessionId).not.toBe(acpSessionId);
  await main.ask('terminalClose', id, cliPtyKey(id));
  await openTerminal();
  type('Hello');
  await expect.poll(shown).toContain('You wrote: “Hello”');
  expect(shown().match(/You wrote: “Deploy”/g)).toHaveLength(1);
  await toChat();
  await main.ask('requestTabState', 'code');
  expect((await main.next('loadMessages')).context.permissionMode).toBe('plan');
});

it('keeps the title that a session had before its conversation began, until the agent gets another one', async () => {
  await main.ask('renameSession', id, 'Payments');
  await toTerminal();
  await openTerminal();
  type('Hello');
  const log = async () => Buffer.from((await main.ask('readHarnessSessionJsonl', id)) ?? []).toString();
  await expect.poll(log).toMatch(/"name":"Hello"[^]*"name":"Payments"/);
  expect((await stored()).title).toBe('Payments');
  type('/script title Refunds');
  await expect.poll(async () => (await stored()).title).toBe('Refunds');
});

it('adds the folder and the conversation id that the agent reports to the session lists', async () => {
  await toTerminal();
  // The session belongs to no project, so only the agent knows its folder.
  await main.root.sessionStore.update(id, { cwd: '' });
  await openTerminal();
  await expect.poll(async () => (await stored()).cwd).toBeTruthy();
  const { acpSessionId, cwd } = await stored();
  await main.next('sessionMetasChanged', ({ sessions }) =>
    sessions.some((session) => session.id === id && session.acpSessionId === acpSessionId && session.cwd === cwd),
  );
});

it('passes the prompt to the agent again if the agent exited before receiving it', async () => {
  const script = path.join(dir(), '.config/vexel/harness/scripted-agent-terminal.json');
  fs.mkdirSync(path.dirname(script), { recursive: true });
  fs.writeFileSync(script, JSON.stringify({ exitAtStart: 1 }));
  id = (await main.ask('newSession', 'Keep me', 'code', { isWorktree: false })).sessionId;
  await toTerminal();
  await openTerminal();
  await main.next('ptyExit');
  fs.rmSync(script);
  await openTerminal();
  await expect.poll(shown).toContain('You wrote: “Keep me”');
});

it('returns the prompt to the chat if the agent may have received it, but has not reported a conversation', async () => {
  id = (await main.ask('newSession', 'Keep me', 'code', { isWorktree: false })).sessionId;
  await toTerminal();
  // The session is marked like this when an agent has run for ten seconds.
  await main.root.sessionStore.update(id, { lastUserPromptAt: new Date().toISOString() });
  await toChat();
  expect(main.root.unsentPrompts.getDraft(id)?.text).toBe('Keep me');
});

it('begins a new conversation if the first turn was stopped before the agent had written a log', async () => {
  setScript({ methods: { 'session/prompt': { never: true } } });
  const sent = send('One');
  await expect.poll(() => received('session/prompt')).toHaveLength(1);
  await toTerminal();
  expect(await sent).toBe('delivered');
  await openTerminal();
  type('Two');
  await nextStatus('agent_done');
  expect(shown()).toContain('You wrote: “Two”');
});

it('does not load a conversation that the terminal uses, and returns the prompt', async () => {
  await send('One');
  await toTerminal();
  await expect(send('Two')).rejects.toMatchObject({ code: 'SESSION_IN_TERMINAL' });
  await expect(main.ask('readModelThinking', id)).rejects.toMatchObject({ code: 'SESSION_IN_TERMINAL' });
  await expect(main.ask('compactSession', id)).rejects.toMatchObject({ code: 'SESSION_IN_TERMINAL' });
  expect(main.root.acpHandler.getSessionState(id)).toBeNull();
  expect(received('session/load')).toHaveLength(0);
  const { messages = [] } = (await main.root.sessionStore.get(id)) ?? {};
  expect(messages.flatMap(({ role, content }) => (role === 'user' ? [content] : []))).toEqual(['One']);

  await main.ask('updateSession', '', id, { codeMode: 'chat' });
  // The user has returned to the chat before the terminal was ready.
  await expect(openTerminal()).rejects.toThrow('no longer runs in the terminal');
  expect(await send('Three')).toBe('delivered');
});

it('stops a send that is still starting', async () => {
  const gate = gateIn(dir());
  setScript({ methods: { 'session/new': { gate: gate.file } } });
  const starting = send('One');
  await expect.poll(() => received('session/new')).toHaveLength(1);
  await toTerminal();
  expect(await starting).toBe('aborted');
  gate.open();
  await expect.poll(() => received('session/close')).toHaveLength(1);
  await expect.poll(() => main.root.acpHandler.getSessionState(id)).toBeNull();
  expect(received('session/prompt')).toHaveLength(0);
  expect((await main.root.sessionStore.get(id))?.acpSessionId).toBeUndefined();
});

it('stops a compaction before the conversation moves to the terminal', async () => {
  await send('One');
  setScript({ compaction: { gate: gateIn(dir()).file } });
  const compacting = main.ask('compactSession', id);
  await main.next('agentActivity', ({ event }) => event.kind === 'compaction_start');
  await toTerminal();
  expect(await compacting).toMatchObject({ status: 'cancelled' });
});
