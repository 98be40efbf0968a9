// Checks that a reopened conversation looks the same as it did live. Runs the whole main process with the scripted
// agent, and passes the events to a session store.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { withoutDiffMentions } from '@/shared/tools/toolContent';
import type { ToolDiff } from '@/shared/types/toolCall';
import { gateIn } from '@/test/doubles/harness/gate';
import { scenarios } from '@/test/doubles/harness/scenarios';
import { awaitValue } from '@/test/support/awaitValue';
import { readJsonLines } from '@/test/support/jsonLines';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { removeDir } from '@/test/support/tempDir';
import { getEventSessionId } from './applyEvent';
import { createSessionStore, type ModeSessionStore } from './sessionStore';
import { stubBridge } from './testing/testSession';
import type { SessionViewState, TimelineItem } from './types';

vi.hoisted(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  });
});

const dir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tavrin-test-')));
let main: MainProcess;
/** By session id. Each session has its own page. */
const pages = new Map<string, ModeSessionStore>();

beforeAll(async () => {
  main = await startMainProcess(dir, {}, handleEvent);
  stubBridge({ readEarlierMessages: (id: string) => main.ask('readEarlierMessages', id) });
});
afterAll(async () => {
  await main.stop();
  await removeDir(dir);
});

/** Also allows every tool call and answers every question. */
function handleEvent(event: MainEvent): void {
  const id = getEventSessionId(event);
  if (id !== undefined) pages.get(id)?.getState().applyEvent(event);
  if (event.type === 'requestApproval')
    void main.ask('approveToolCall', event.toolCallId, 'allow_once', event.approvalId);
  if (event.type === 'elicitationRequest')
    void main.ask('elicitationResponse', event.id, { value: event.options?.[0] ?? 'Harbour', cancelled: false });
}

function showOnNewPage(id: string): void {
  // Every scene can be played in design mode.
  pages.set(id, createSessionStore('design'));
  pages.get(id)!.getState().setActiveSession(id);
}

async function begin(): Promise<string> {
  const { sessionId } = await main.ask('newSession', undefined, 'design', { isWorktree: false });
  showOnNewPage(sessionId);
  return sessionId;
}

function send(id: string, text: string): Promise<unknown> {
  pages.get(id)!.getState().addUserMessage(id, text);
  const context = { permissionMode: 'default', modelId: '', cwd: '', scope: 'design' } as const;
  return main.ask('send', { text }, context, id).catch(() => 'failed');
}

async function reopen(id: string): Promise<void> {
  showOnNewPage(id);
  await main.ask('openSession', id);
  await expect.poll(() => shown(id)).toMatchObject({ timelineHydrated: true, earlierId: undefined });
}

const shown = (id: string): SessionViewState => pages.get(id)!.getState().sessions[id]!;

/**
 * Fields that a row doesn't show. The agent's log has different ids and times, and only the log says how a reply ended.
 */
const HIDDEN_FIELDS = ['id', 'messageId', 'createdAt', 'stopReason'];
/** Fields that a row shows only while the call runs. */
const PROGRESS = ['generatedChars', 'backgroundWaitCommands', 'backgrounded'];

const isEmpty = (value: unknown) => value === undefined || (Array.isArray(value) && value.length === 0);

/** The rows of a conversation with everything that they show. */
function rowsOf({ timeline, messages, thoughts, toolCalls, artifacts, subagents }: SessionViewState): object[] {
  const records = {
    'user-message': messages,
    'assistant-message': messages,
    thought: thoughts,
    tool: toolCalls,
    artifact: artifacts,
    subagent: subagents,
    'routing-decision': undefined,
    compaction: undefined,
  };
  return timeline.map((row) => {
    const fields: Record<string, unknown> = { ...row, ...records[row.kind]?.get(row.id) };
    // The agent's events also mention the changed files in a call's text, but its log doesn't.
    if (fields.diffs) fields.content = withoutDiffMentions(String(fields.content), fields.diffs as ToolDiff[]);
    // Neither the log nor the record contains the end time or the output of a background command.
    if (fields.handoff) for (const field of ['content', 'durationMs']) delete fields[field];
    for (const field of [...HIDDEN_FIELDS, ...PROGRESS]) delete fields[field];
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => !isEmpty(value)));
  });
}

/** For each type of row, a scene that shows it. Live, a subagent is always part of its tool call's row. */
const SCENE_WITH: Record<Exclude<TimelineItem['kind'], 'subagent'>, string> = {
  'user-message': 'help',
  'assistant-message': 'help',
  thought: 'think',
  tool: 'run',
  artifact: 'image',
  'routing-decision': 'routed model',
  compaction: 'compact',
};

describe('every scene', () => {
  const sessions = new Map<string, string>();

  async function play(name: string): Promise<void> {
    const { briefly = '', lastWords } = scenarios[name]!;
    const gate = gateIn(dir);
    const text = `/script ${name} ${briefly.replace('$GATE', gate.file)}`;
    const id = await begin();
    sessions.set(name, id);
    const sent = send(id, text);
    if (lastWords !== undefined) {
      const prompts = () =>
        readJsonLines<{ method?: string }>(path.join(dir, 'record')).filter(
          ({ method }) => method === 'session/prompt',
        );
      await awaitValue(() => JSON.stringify(prompts()).includes(text));
      await main.ask('abort', id);
    }
    await sent;
    if (lastWords) {
      await awaitValue(() => JSON.stringify(rowsOf(shown(id))).includes(lastWords));
      await awaitValue(async () => Buffer.from((await main.ask('readHarnessSessionJsonl', id))!).includes(lastWords));
    }
    gate.open();
    const ends = () => main.events.filter((event) => event.type === 'agentDone' && event.sessionId === id);
    if (briefly.includes('$GATE')) await awaitValue(() => ends().length === 2);
  }

  beforeAll(async () => {
    const { die: _endsAllOthers, ...others } = scenarios;
    await Promise.all(Object.keys(others).map(play));
    await play('die');
  });

  it.each(Object.keys(scenarios))('%s', async (name) => {
    const id = sessions.get(name)!;
    const live = rowsOf(shown(id));
    await reopen(id);
    expect(rowsOf(shown(id))).toEqual(live);
  });

  it.each(Object.entries(SCENE_WITH))('includes a row of the type %s', (kind, name) => {
    expect(Object.keys(scenarios)).toContain(name);
    expect(rowsOf(shown(sessions.get(name)!))).toContainEqual(expect.objectContaining({ kind }));
  });
});

it('keeps the output of a command that the user stopped', async () => {
  const id = await begin();
  const sent = send(id, '/script run seq 1 5 && sleep 600');
  await expect.poll(() => JSON.stringify(rowsOf(shown(id)))).toContain('5\\n');
  await main.ask('abort', id);
  await sent;
  const live = rowsOf(shown(id));
  await reopen(id);
  expect(rowsOf(shown(id))).toEqual(live);
});

it('says that a call was interrupted, but not if the agent has reported its failure', async () => {
  const id = await begin();
  const edit = { name: 'edit', kind: 'edit', diffs: [{ path: 'a', newText: 'b' }] };
  const steps = [{ tool: { ...edit, result: { failed: true } } }, { tool: { ...edit, gate: gateIn(dir).file } }];
  const sent = send(id, `/script ${JSON.stringify(steps)}`);
  const edits = () => rowsOf(shown(id)).slice(1);
  await expect.poll(edits).toMatchObject([{ status: 'error' }, { status: 'running' }]);
  await main.ask('abort', id);
  await sent;
  const expected = ['', 'This was interrupted before it had finished.'].map((content) => ({
    status: 'error',
    content,
  }));
  expect(edits()).toMatchObject(expected);
  await reopen(id);
  expect(edits()).toMatchObject(expected);
});

it('shows a call once if the agent picks up a steer while it runs, even after a reload during the turn', async () => {
  const id = await begin();
  const gates = [gateIn(dir), gateIn(dir)] as const;
  const read = (file: string, gate?: string) => ({ tool: { name: 'read', kind: 'read', input: { path: file }, gate } });
  const work = [{ say: 'Now.' }, { gate: gates[0].file }, { together: [read('a'), read('b', gates[1].file)] }];
  const sent = send(id, `/script ${JSON.stringify([...work, { say: 'Done.' }])}`);
  const rows = () => rowsOf(shown(id)) as { text?: string; steerPending?: boolean; args?: { path: string } }[];
  await expect.poll(rows).toContainEqual(expect.objectContaining({ text: 'Now.' }));
  pages.get(id)!.getState().addUserMessage(id, 'Left', { steerPending: true });
  await main.ask('steer', id, 'Left', []);
  gates[0].open();
  await expect.poll(rows).toContainEqual(expect.objectContaining({ text: 'Left', steerPending: false }));
  const live = rows().flatMap(({ args }) => args?.path ?? []);
  main.root.sessionSwitch.pageReplaced();
  await reopen(id);
  expect(rows().flatMap(({ args }) => args?.path ?? [])).toEqual(live);
  gates[1].open();
  await sent;
  await reopen(id);
  expect(rows().map(({ text, args }) => args?.path ?? text)).toEqual([
    expect.anything(),
    'Now.',
    'a',
    'b',
    'Left',
    expect.stringMatching('^Done'),
  ]);
});

it('shows a prompt only once if it failed before the agent replied and was sent again', async () => {
  const id = await begin();
  const prompts = () => rowsOf(shown(id)).filter((row) => 'role' in row && row.role === 'user');
  expect(await send(id, '/script [{"exit":1}]')).toBe('refused');
  await reopen(id);
  expect(prompts()).toEqual([]);
  await send(id, '/script [{"exit":1}]');
  await send(id, 'Hello');
  await reopen(id);
  expect(prompts()).toHaveLength(1);
});
