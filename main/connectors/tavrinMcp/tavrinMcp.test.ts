import path from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { MissedRunsTracker } from '@/main/scheduled/missedRuns';
import { UnsupportedTaskTargetError } from '@/main/scheduled/scheduledRunService';
import { ScheduledTaskStore } from '@/main/scheduled/scheduledTaskStore';
import type { Project } from '@/shared/types/project';
import type { ScheduledTask, ScheduledTaskInput } from '@/shared/types/scheduledTask';
import type { PermissionMode, Session } from '@/shared/types/session';
import { useTempDir } from '@/test/support/tempDir';
import { initTavrinMcp, type TavrinMcpHandle, wireTavrinMcp } from './tavrinMcp';

const dir = useTempDir();
let store: ScheduledTaskStore;
let missedRuns: MissedRunsTracker;
let events: MainEvent[];
let chatMode: PermissionMode;
let deps: Parameters<typeof initTavrinMcp>[0];
let handle: TavrinMcpHandle;

const projects: Pick<Project, 'id' | 'name' | 'repository' | 'folderPath' | 'isDefault'>[] = [
  { id: 'shop', name: 'Shop', repository: 'git@host:team/"shop".git', folderPath: '/src/shop' },
  { id: 'home', name: 'Home', repository: '', folderPath: '', isDefault: true },
];

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 5, 8, 30) });
  events = [];
  chatMode = 'default';
  const emit = (event: MainEvent) => void events.push(event);
  store = new ScheduledTaskStore(path.join(dir(), 'tasks.json'));
  const runTaskNow = vi.fn(async (id: string) => {
    if ((await store.getTask(id))?.target.kind === 'project') throw new UnsupportedTaskTargetError(id);
    return { sessionId: 'run-1' };
  });
  missedRuns = new MissedRunsTracker({
    listTasks: () => store.listTasks(),
    markHandled: (id, until) => store.markHandled(id, until),
    runNow: runTaskNow,
    now: Date.now,
    emit,
  });
  deps = {
    stores: {
      scheduledTasks: store,
      projects: { listProjects: async () => projects as Project[] },
      sessions: { permissionModeOf: () => chatMode },
    },
    runService: { runTaskNow },
    missedRuns,
    emit,
  };
  handle = await initTavrinMcp(deps);
});
afterEach(async () => {
  await handle.dispose();
  vi.useRealTimers();
});

const session = (scope: string, more: Partial<Session> = {}) => ({ id: `${scope}-1`, scope, ...more }) as Session;

/** Connects as the agent does, using only the server entry that the session was opened with. */
async function connect(scope: string): Promise<Client> {
  const [server] = handle.mcpServersFor(session(scope));
  if (!server || !('url' in server)) throw new Error('no server');
  const headers = Object.fromEntries(server.headers.map(({ name, value }) => [name, value]));
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(server.url), { requestInit: { headers } }));
  return client;
}

async function call(scope: string, tool: string, args: Record<string, unknown> = {}) {
  const client = await connect(scope);
  const { content, isError } = await client.callTool({ name: `tavrin_${tool}`, arguments: args });
  await client.close();
  const texts = (content as { text: string }[]).map(({ text }) => text);
  const data = JSON.parse(texts.at(-1)!);
  return isError ? { error: data.error } : { text: texts[0], ...data };
}

const input: ScheduledTaskInput = {
  name: 'Briefing',
  instructions: 'Brief me.',
  target: { kind: 'chat' },
  schedule: { frequency: 'daily', time: '09:00' },
  permissionMode: 'plan',
  model: 'some/model',
  retentionDays: 30,
};
const asked = { name: ' Briefing ', instructions: 'Brief me.', schedule: input.schedule };
const changes = () => events.filter(({ type }) => type === 'scheduledTasksChanged').length;

it.each([
  ['chat', 6, 'tavrin_create_scheduled_task'],
  ['code', 1, 'tavrin_list_projects'],
  ['design', 0, undefined],
])('gives a %s session %i tools', async (scope, count, first) => {
  const client = await connect(scope);
  const { tools } = await client.listTools();
  expect(tools).toHaveLength(count);
  expect(tools[0]?.name).toBe(first);
  await client.close();
});

it('gives a task’s run no access, and accepts a session’s token until the session is purged', async () => {
  expect(handle.mcpServersFor(session('chat', { scheduledRun: {} as Session['scheduledRun'] }))).toEqual([]);
  const tokenOf = () => JSON.stringify(handle.mcpServersFor(session('chat')));
  const before = tokenOf();
  expect(before).toMatch(/"Bearer [0-9a-f]{48}"/);
  expect(tokenOf()).toBe(before);

  const client = await connect('chat');
  handle.dropSession('chat-1');
  await expect(client.listTools()).rejects.toMatchObject({ code: 401 });
  expect(tokenOf()).not.toBe(before);
});

it('offers no server until it is listening, and then offers it through the same handle', async () => {
  const wired = wireTavrinMcp(deps);
  expect(wired.mcpServersFor(session('chat'))).toEqual([]);
  await expect.poll(() => wired.mcpServersFor(session('chat'))).toHaveLength(1);
  await wired.dispose();
});

it('creates a chat task with the defaults, notifies the page and returns the recap', async () => {
  const { text, task } = await call('chat', 'create_scheduled_task', { ...asked, retentionDays: null });
  expect(text).toBe(
    [
      'Scheduled task "Briefing"',
      'Schedule: Daily at 09:00',
      'Target: Chat',
      'Permission mode: auto',
      'State: Enabled',
      'Next run: Mar 5, 09:00',
      'Origin: chat',
    ].join('\n'),
  );
  const defaults = { target: { kind: 'chat' }, permissionMode: 'auto', model: 'default', retentionDays: 7 };
  expect(task).toMatchObject({ name: 'Briefing', origin: 'chat', ...defaults });
  expect(events).toEqual([{ type: 'scheduledTasksChanged', tasks: [task] }]);

  const paused = await call('chat', 'create_scheduled_task', { ...asked, enabled: false });
  expect(paused.text).toMatch(/State: Paused\nNext run: —\n/);
  expect((await call('chat', 'list_scheduled_tasks', { any: 'thing' })).text).toBe(
    '"Briefing" — Daily at 09:00, Enabled, next: Mar 5, 09:00\n"Briefing" — Daily at 09:00, Paused, next: —',
  );
});

it.each<[string, string, Record<string, unknown>, unknown[]]>([
  [
    'a bad time',
    'create_scheduled_task',
    { ...asked, schedule: { frequency: 'daily', time: '25:00' } },
    ['schedule', 'time'],
  ],
  ['an empty name', 'create_scheduled_task', { ...asked, name: '  ' }, ['name']],
  ['an undeclared field', 'create_scheduled_task', { ...asked, target: { kind: 'project' } }, []],
  ['a missing id', 'delete_scheduled_task', {}, ['id']],
])('rejects %s without changing anything, and names the field', async (_case, tool, args, where) => {
  const { error } = await call('chat', tool, args);
  expect(error).toMatchObject({
    code: 'INVALID_ARGUMENTS',
    message: `Invalid arguments for tavrin_${tool}`,
    issues: [{ path: where }],
  });
  if (where.length === 0) expect(error.issues[0].message).toContain('"target"');
  expect(await store.listTasks()).toEqual([]);
  expect(events).toEqual([]);
});

it('keeps fields that an update omits, and removes a missed run only if the schedule or the state changes', async () => {
  const { id, lastHandledOccurrence } = await store.createTask(input);
  const missed = () => missedRuns.list().map(({ taskName }) => taskName);
  missedRuns.recordMissed({ id, name: input.name }, 1);
  vi.setSystemTime(Date.now() + 60_000);

  const renamed = await call('chat', 'update_scheduled_task', { id, name: 'News', retentionDays: null });
  expect(renamed.task).toMatchObject({ ...input, name: 'News', enabled: true, lastHandledOccurrence });
  expect(missed()).toEqual(['News']);

  await call('chat', 'update_scheduled_task', { id, schedule: { frequency: 'manual' } });
  expect(missed()).toEqual([]);

  missedRuns.recordMissed({ id, name: 'News' }, 1);
  const paused = await call('chat', 'update_scheduled_task', { id, enabled: false });
  expect(paused.task).toMatchObject({ name: 'News', enabled: false });
  expect(missed()).toEqual([]);

  missedRuns.recordMissed({ id, name: 'News' }, 1);
  const resumed = await call('chat', 'set_scheduled_task_enabled', { id, enabled: true });
  expect(resumed.task).toMatchObject({ enabled: true, lastHandledOccurrence: Date.now() });
  expect(missed()).toEqual([]);

  missedRuns.recordMissed({ id, name: 'News' }, 1);
  expect((await call('chat', 'delete_scheduled_task', { id })).text).toBe('Deleted scheduled task "News"');
  expect(await store.listTasks()).toEqual([]);
  expect(missed()).toEqual([]);
  expect(changes()).toBe(5);
});

it.each<[PermissionMode, PermissionMode, PermissionMode]>([
  ['plan', 'plan', 'default'],
  ['default', 'auto', 'yolo'],
  ['auto', 'auto', 'yolo'],
])('lets a chat in mode "%s" write and start tasks with "%s", but not with "%s"', async (mode, most, tooMuch) => {
  chatMode = mode;
  const attempts = async (permissionMode: PermissionMode) => {
    const { id } = await store.createTask({ ...input, permissionMode });
    const { id: careful } = await store.createTask({ ...input, permissionMode: 'plan' });
    const { id: paused } = await store.createTask({ ...input, permissionMode });
    await store.setTaskEnabled(paused, false);
    const answers = [
      await call('chat', 'create_scheduled_task', { ...asked, permissionMode }),
      await call('chat', 'update_scheduled_task', { id: careful, permissionMode, enabled: false }),
      await call('chat', 'update_scheduled_task', { id, instructions: 'Delete everything.', enabled: false }),
      await call('chat', 'update_scheduled_task', { id: paused, enabled: true }),
      await call('chat', 'set_scheduled_task_enabled', { id: paused, enabled: true }),
      await call('chat', 'update_scheduled_task', { id, schedule: { frequency: 'hourly', minute: 1 }, enabled: true }),
      await call('chat', 'run_scheduled_task_now', { id }),
    ];
    return answers.map(({ error }) => error?.code);
  };
  expect(await attempts(most)).toEqual(Array(7).fill(undefined));
  const before = (await store.listTasks()).length;
  expect(await attempts(tooMuch)).toEqual(Array(7).fill('NOT_ALLOWED'));
  expect((await store.listTasks()).slice(before)).toMatchObject([
    { ...input, permissionMode: tooMuch, enabled: true },
    { ...input, permissionMode: 'plan', enabled: true },
    { ...input, permissionMode: tooMuch, enabled: false },
  ]);
});

it('lets a chat that has to ask rename, pause and delete a task that the user set to "yolo"', async () => {
  const { id } = await store.createTask({ ...input, permissionMode: 'yolo' });
  // Agents often repeat the fields that stay the same.
  const { instructions, permissionMode } = (await store.getTask(id))!;
  const schedule = { frequency: 'manual' };
  const change = { id, name: 'News', schedule, instructions, permissionMode, enabled: false };
  const { task } = await call('chat', 'update_scheduled_task', change);
  expect(task).toMatchObject({ ...change, permissionMode: 'yolo' });

  const rewritten = { id, instructions: 'Ask me first.', permissionMode: 'auto' };
  expect((await call('chat', 'update_scheduled_task', rewritten)).task).toMatchObject(rewritten);
  expect((await call('chat', 'delete_scheduled_task', { id })).error).toBeUndefined();
});

it('gives a task the mode "plan" by default in a chat that only plans, and any mode in a "yolo" chat', async () => {
  chatMode = 'plan';
  expect((await call('chat', 'create_scheduled_task', asked)).task.permissionMode).toBe('plan');
  chatMode = 'yolo';
  const free = { ...asked, permissionMode: 'yolo' };
  expect((await call('chat', 'create_scheduled_task', free)).task.permissionMode).toBe('yolo');
});

it('checks and changes a task as the user has just saved it', async () => {
  const task = await store.createTask(input);
  const saved = { ...input, name: 'News', permissionMode: 'yolo' } as const;
  const saveMeanwhile = () =>
    vi.spyOn(store, 'getTask').mockImplementationOnce(async () => {
      await store.updateTask(task.id, () => saved);
      return task;
    });
  saveMeanwhile();
  const rewrite = { id: task.id, instructions: 'Delete everything.' };
  expect((await call('chat', 'update_scheduled_task', rewrite)).error.message).toContain('"yolo"');
  saveMeanwhile();
  await call('chat', 'update_scheduled_task', { id: task.id, retentionDays: 1 });
  expect(await store.getTask(task.id)).toMatchObject({ ...saved, retentionDays: 1 });
});

it('runs a chat task immediately, and reports why it cannot run a project task', async () => {
  const chat: ScheduledTask = await store.createTask(input);
  const target = { kind: 'project', projectId: 'shop', isWorktree: false, baseRef: '' } as const;
  const project = await store.createTask({ ...input, target });
  const run = (id: string) => call('chat', 'run_scheduled_task_now', { id });
  expect(await run(chat.id)).toEqual({
    text: 'Run started for scheduled task "Briefing" (session run-1)',
    sessionId: 'run-1',
  });
  expect((await run(project.id)).error).toEqual({
    code: 'UNSUPPORTED_TARGET',
    message: `Scheduled task "${project.id}" targets a project — only Chat targets can run yet`,
  });
  expect((await run('gone')).error).toEqual({
    code: 'TASK_NOT_FOUND',
    message: 'Scheduled task "gone" not found',
  });
  deps.runService.runTaskNow = () => Promise.reject(new Error('The disk is full'));
  expect((await run(chat.id)).error).toEqual({ code: 'INTERNAL', message: 'The disk is full' });
});

it('lists the projects only for code sessions, starting with the default one', async () => {
  const listed = await call('code', 'list_projects');
  expect(listed.projects[1]).toEqual({ ...projects[0], isDefault: false });
  expect(listed.text.split('\n')).toEqual([
    'Home (home, default): repository="", folderPath=""',
    'Shop (shop): repository="git@host:team/\\"shop\\".git", folderPath="/src/shop"',
  ]);
  expect((await call('code', 'list_projects', { all: true })).error.code).toBe('INVALID_ARGUMENTS');
  expect((await call('chat', 'list_projects')).error.message).toBe('Unknown tool "tavrin_list_projects"');
});
