// Tests the file of scheduled tasks: unreadable files, a full disk, and concurrent changes.
import fs from 'node:fs';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ScheduledTaskInput } from '@/shared/types/scheduledTask';
import { useTempDir } from '@/test/support/tempDir';
import { ScheduledTaskStore } from './scheduledTaskStore';

const dir = useTempDir();
const tell = vi.fn();
let store: ScheduledTaskStore;
/**
 * The `data` folder doesn't exist at first. The store creates it when it writes, and tests that
 * plant a file create it themselves.
 */
const file = () => path.join(dir(), 'data', 'tasks.json');
const names = async () => (await store.listTasks()).map(({ name }) => name);
/**
 * Reads past the store, to compare the file with the list in memory.
 */
const namesOnDisk = () =>
  (JSON.parse(fs.readFileSync(file(), 'utf8')) as { tasks: { name: string }[] }).tasks.map(({ name }) => name);
const beside = () => fs.readdirSync(path.dirname(file())).filter((name) => name !== 'tasks.json');

const input: ScheduledTaskInput = {
  name: ' One ',
  instructions: 'Do it',
  target: { kind: 'chat' },
  schedule: { frequency: 'weekly', time: '09:00', weekdays: [1, 3] },
  permissionMode: 'auto',
  model: 'default',
  retentionDays: 7,
};

beforeEach(() => {
  // The constructor doesn't touch the disk, so a test can still plant a file before its first
  // call.
  store = new ScheduledTaskStore(file(), tell);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // `tell` is shared by all tests here, so calls left over from one would spoil the counts in the
  // next.
  tell.mockClear();
});

it('keeps every task if reads and changes start at the same time, even without a file', async () => {
  // All six calls start before the first read has ended and must share it. A later second read
  // could bring back an empty list.
  const changes = ['1', '2', '3'].map((name) => [store.listTasks(), store.createTask({ ...input, name })]);
  await Promise.all(changes.flat());
  expect(await names()).toEqual(['1', '2', '3']);
  expect(namesOnDisk()).toEqual(['1', '2', '3']);
});

it('moves the cursor only if the schedule changes or the task is resumed', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 });
  const task = await store.createTask(input, 'chat');
  expect(task).toMatchObject({ name: 'One', enabled: true, lastHandledOccurrence: 1000, origin: 'chat' });
  vi.setSystemTime(2000);
  // 1500 differs from both the creation time and the current time, so the checks below can tell a
  // kept cursor from one that was reset to either.
  await store.markHandled(task.id, 1500);
  // Stale data from a caller must not move the cursor back.
  const renamed = { ...task, name: 'Two', schedule: { ...input.schedule, weekdays: [3, 1] } } as ScheduledTaskInput;
  // The same weekdays in another order count as the same schedule, so the cursor stays at 1500.
  // The 1000 that the caller passes along is dropped, because only editable fields are taken over.
  expect(await store.updateTask(task.id, () => renamed)).toMatchObject({
    name: 'Two',
    lastHandledOccurrence: 1500,
    createdAt: 1000,
    updatedAt: 2000,
    origin: 'chat',
  });
  expect(await store.setTaskEnabled(task.id, false)).toMatchObject({ enabled: false, lastHandledOccurrence: 1500 });
  expect(await store.setTaskEnabled(task.id, true)).toMatchObject({ enabled: true, lastHandledOccurrence: 2000 });
  vi.setSystemTime(3000);
  const moved = await store.updateTask(task.id, () => ({ ...input, schedule: { frequency: 'manual' } }));
  expect(moved.lastHandledOccurrence).toBe(3000);
  // Makes the next call read the file, which shows that the last change was stored and not just
  // held in memory.
  store.dispose();
  expect(await store.listTasks()).toEqual([moved]);
});

it('rejects only the change that could not be written', async () => {
  const { id } = await store.createTask(input);
  // Changes run in the order of the calls, so this failure hits the deletion. The list in memory
  // is replaced only after a successful write, so the creation that follows still finds the first
  // task.
  vi.spyOn(fsp, 'rename').mockRejectedValueOnce(new Error('full'));
  const [lost, kept] = await Promise.allSettled([store.deleteTask(id), store.createTask({ ...input, name: 'Two' })]);
  expect([lost, kept.status]).toMatchObject([{ reason: { message: expect.stringContaining('disk') } }, 'fulfilled']);
  expect([await names(), namesOnDisk()]).toEqual([
    ['One', 'Two'],
    ['One', 'Two'],
  ]);
  await expect(store.setTaskEnabled('x', true)).rejects.toThrow('Scheduled task "x" not found');
  // Unlike a change by the user, these two accept an unknown task silently, because it may have
  // been deleted in the meantime.
  await store.markHandled('x', 1);
  await store.deleteTask('x');
});

// One text is broken JSON, the other is valid JSON with a version that the schema rejects. Both
// take the same path: the file is renamed, an empty list is written, and the new task is added to
// that.
it.each(['{"version":1,"tas', '{"version":2,"tasks":[]}'])('sets aside a file that contains %s', async (text) => {
  fs.mkdirSync(path.dirname(file()));
  fs.writeFileSync(file(), text);
  await store.createTask(input);
  expect([beside(), namesOnDisk()]).toEqual([[expect.stringMatching(/^tasks\.json\.corrupt-\d{13}$/)], ['One']]);
  expect(fs.readFileSync(path.join(dir(), 'data', beside()[0]!), 'utf8')).toBe(text);
  expect(tell).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(beside()[0]!));
});

it('writes nothing while an unreadable file cannot be moved, and reads it once it is repaired', async () => {
  fs.mkdirSync(path.dirname(file()));
  fs.writeFileSync(file(), '{');
  // The rename fails each time, so reading stops before an empty list could overwrite the file.
  vi.spyOn(fsp, 'rename').mockRejectedValue(new Error('read-only'));
  await expect(store.createTask(input)).rejects.toThrow('Repair or move this file');
  await expect(store.listTasks()).rejects.toThrow('Repair or move this file');
  expect(fs.readFileSync(file(), 'utf8')).toBe('{');
  // Two calls failed, but with the same message, and the store doesn't repeat a message.
  expect(tell).toHaveBeenCalledOnce();
  // A failed read isn't remembered, so the same store picks up the repaired file without a
  // restart.
  fs.writeFileSync(file(), '{"version":1,"tasks":[]}');
  expect([await names(), beside()]).toEqual([[], []]);
});

it.each(['EMFILE', 'EACCES', 'EIO'])('leaves the file alone when a read fails with %s', async (code) => {
  await store.createTask(input);
  store.dispose();
  // Only a missing file counts as an empty list. With these codes the content may be intact, so
  // the call fails, nothing is renamed, and the next read finds the task.
  vi.spyOn(fsp, 'readFile').mockRejectedValueOnce(Object.assign(new Error('refused'), { code }));
  await expect(store.listTasks()).rejects.toThrow('No task will run until this is fixed');
  expect([await names(), beside()]).toEqual([['One'], []]);
});
