// Tests scheduled runs in the whole main process: which occurrences run, which are missed, and how runs end.
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { markAppQuitting } from '@/main/core/quitting';
import type { ScheduledTaskInput } from '@/shared/types/scheduledTask';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Script } from '@/test/doubles/harness/script';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;

/**
 * A date-time string without an offset is read as local time, as a schedule's time is, so the
 * tests hold in different time zones.
 */
const at = (time: string) => new Date(`2026-03-05T${time}`).getTime();

beforeEach(() => {
  // Only `Date` is faked. Real timers and `setImmediate` must go on working, or polling and
  // waiting for events would hang. A task created at 08:00 gets its cursor there, so its first
  // daily occurrence is 09:00 on the same day.
  vi.useFakeTimers({ toFake: ['Date'], now: at('08:00') });
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(async () => {
  await main.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Each test must call this, because the cleanup stops whatever `main` holds. A second call in one
 * test reads the same folder, which is how a restart is simulated.
 */
const start = async (script?: Script) => void (main = await startMainProcess(dir(), script));
const create = (fields: Partial<ScheduledTaskInput> = {}) =>
  main.ask('createScheduledTask', {
    name: 'Briefing',
    instructions: 'Brief me',
    target: { kind: 'chat' },
    schedule: { frequency: 'daily', time: '09:00' },
    permissionMode: 'yolo',
    model: 'default',
    retentionDays: 7,
    ...fields,
  });
/**
 * Sets the clock and makes one check. A string is a time on March 5, a number is a full timestamp
 * for other days. The promise doesn't wait for the turns of started runs, so tests have to poll
 * for outcomes.
 */
const checkAt = (time: string | number) => {
  vi.setSystemTime(typeof time === 'string' ? at(time) : time);
  return main.root.scheduledRunService.fireDueTasks();
};
const runs = () => main.root.sessionStore.listMeta().filter(({ scheduledRun }) => scheduledRun);
const outcomes = () => runs().map(({ scheduledRun }) => scheduledRun!.outcome);
const missed = () => main.ask('listMissedRuns');
const notices = () => main.events.filter(({ type }) => type === 'notify');
const project = { kind: 'project', projectId: 'p', isWorktree: false, baseRef: '' } as const;

describe('an occurrence', () => {
  it('runs once if it is 90 s old, as a chat with the task’s prompt', async () => {
    await start();
    await create();
    await checkAt('08:59:59');
    expect(runs()).toEqual([]);
    await checkAt('09:01:30');
    // The cursor is now at 09:01:30, so the next occurrence is tomorrow's and this check starts
    // nothing.
    await checkAt('09:01:31');
    await expect.poll(outcomes).toEqual(['succeeded']);
    // Title and expiry count from the occurrence, not from the late start: 7 days × 86,400,000 ms
    // = 604,800,000 ms after 09:00.
    expect(runs()).toMatchObject([
      {
        title: 'Briefing · Mar 5, 09:00',
        scheduledRun: { scheduledFor: at('09:00'), expiresAt: at('09:00') + 604_800_000, replied: false },
      },
    ]);
    const { messages } = (await main.root.sessionStore.get(runs()[0]!.id))!;
    expect(messages[0]).toMatchObject({ role: 'user', content: 'Brief me' });
    expect(await missed()).toEqual([]);
  });

  it('is missed if it is older, unless a newer one can still run', async () => {
    await start();
    const { id: taskId } = await create();
    await create({ name: 'Hourly', schedule: { frequency: 'hourly', minute: 0 }, retentionDays: null });
    await create({ name: 'Project', target: project });
    // All cursors are at 08:00. For the hourly task, 09:00 is too old, but 11:00 is only 90 s old
    // and runs in its place. The daily task has nothing newer than 09:00, so that is recorded as
    // missed. The project task is equally late, but only chat tasks are recorded.
    await checkAt(at('11:00') + 90_000);
    expect(runs()).toMatchObject([
      { scheduledRun: { taskName: 'Hourly', scheduledFor: at('11:00'), expiresAt: null } },
    ]);
    expect(await missed()).toEqual([{ taskId, taskName: 'Briefing', missedAt: at('09:00') }]);
    // The previous check moved every cursor to 11:01:30, including those of tasks that didn't run,
    // so nothing is due and no further event is sent.
    await checkAt('11:05');
    expect(runs()).toHaveLength(1);
    expect(main.events.filter(({ type }) => type === 'missedRunsChanged')).toHaveLength(1);
  });

  it('does not run later if it was before the task’s creation or during a pause', async () => {
    await start();
    const { id } = await create();
    await main.ask('setScheduledTaskEnabled', id, false);
    await checkAt('09:00:30');
    await main.ask('setScheduledTaskEnabled', id, true);
    await create({ name: 'Too late' });
    // The occurrence is only 40 s old and would run if a cursor were still at 08:00. Resuming and
    // creating both set the cursor to 09:00:30, which puts 09:00 behind it.
    await checkAt('09:00:40');
    expect([runs(), await missed()]).toEqual([[], []]);
  });

  it('runs at the next check if the cursor could not be written', async () => {
    await start();
    await create();
    // `fireTask` moves the cursor before it sets up the run and gives up if that fails. The cursor
    // stays at 08:00, so 09:00 is still due at the next check.
    const write = vi.spyOn(main.root.scheduledTaskStore, 'markHandled').mockRejectedValueOnce(new Error('full'));
    await checkAt('09:00:10');
    expect(runs()).toEqual([]);
    write.mockRestore();
    await checkAt('09:00:40');
    expect(runs()).toHaveLength(1);
  });

  it('is recorded as missed if its run cannot be stored', async () => {
    await start();
    const { id: taskId } = await create();
    // A null result makes `startRun` evict the session and throw. The cursor has already moved by
    // then, so the second check doesn't try again and the missed entry is the only trace.
    vi.spyOn(main.root.sessionStore, 'save').mockResolvedValueOnce(null);
    await checkAt('09:00:10');
    await checkAt('09:00:40');
    expect([runs(), await missed()]).toMatchObject([[], [{ taskId, missedAt: at('09:00') }]]);
  });

  it('does not run if its task is deleted or paused at that moment', async () => {
    await start();
    const [gone, paused] = [await create(), await create()];
    // The check and both changes start together, so a change can land between two reads of the
    // same task. The check reads each task again before deciding, and once more after writing the
    // cursor.
    await Promise.all([
      checkAt('09:00:10'),
      main.ask('deleteScheduledTask', gone.id),
      main.ask('setScheduledTaskEnabled', paused.id, false),
    ]);
    expect(runs()).toEqual([]);
  });

  it.each(['2031-01-01T12:00', '2026-03-05T12:00'])('runs after the clock was wrong and showed %s', async (wrong) => {
    await start();
    await create();
    // At the wrong time 09:00 is long past, so no run starts, but the cursor moves to the wrong
    // time. At 08:30 a cursor in 2031 is over the 12-hour limit and is reset at once. One at 12:00
    // is 3.5 hours ahead, within the limit, and is reset because no run is scheduled after 08:30.
    await checkAt(new Date(wrong).getTime());
    await checkAt('08:30');
    await checkAt('09:00');
    expect(runs()).toMatchObject([{ scheduledRun: { scheduledFor: at('09:00') } }]);
    // A small correction of the clock doesn't repeat the run.
    await checkAt('08:59:30');
    // At 08:59:30 the cursor was 30 s ahead, too little to be repaired, so it stayed at 09:00 and
    // the next occurrence is tomorrow's.
    await checkAt('09:00');
    expect(runs()).toHaveLength(1);
  });

  it('is not repeated if the clock is set back, but no task pauses for long', async () => {
    await start();
    await create({ name: 'Daily' });
    await create({ name: 'Hourly', schedule: { frequency: 'hourly', minute: 0 } });
    // Makes the checks in order and returns the names of the tasks that started a run during them,
    // sorted because the order of starts doesn't matter here.
    const startedAt = async (...times: (string | number)[]) => {
      const before = runs().map(({ id }) => id);
      for (const time of times) await checkAt(time);
      const started = runs().filter(({ id }) => !before.includes(id));
      return started.map(({ scheduledRun }) => scheduledRun!.taskName).sort();
    };
    expect(await startedAt('09:00:10')).toEqual(['Daily', 'Hourly']);
    // Both cursors are at 09:00:10, 30 minutes ahead of the first check. That is within both
    // limits, and the runs for 09:00 prove the cursors right, so both tasks wait.
    expect(await startedAt('08:30:10', '08:59', '09:00', '09:30')).toEqual([]);
    expect(await startedAt('10:00')).toEqual(['Hourly']);
    // The hourly cursor, 10:00, is 2.5 hours ahead and over its limit of one hour, so it is reset
    // to 07:30 and 08:00 runs. The daily cursor is 1.5 hours ahead, below its limit of 12 hours,
    // and stays.
    expect(await startedAt('07:30', '08:00')).toEqual(['Hourly']);
    expect(await startedAt('09:00')).toEqual(['Hourly']);
    const tomorrow = at('09:00') + 86_400_000;
    expect(await startedAt(tomorrow)).toEqual(['Daily', 'Hourly']);
    // Both cursors are 23 hours 50 minutes ahead at 09:10, over both limits. They are reset, and
    // the same occurrence runs again: a repeat is accepted rather than a pause of nearly a day.
    expect(await startedAt('09:10', tomorrow)).toEqual(['Daily', 'Hourly']);
  });
});

it('checks once more if further checks were requested while one was running', async () => {
  await start();
  const list = vi.spyOn(main.root.scheduledTaskStore, 'listTasks');
  await Promise.all(Array.from({ length: 6 }, () => checkAt('09:00')));
  // The second check isn't awaited by any caller. This wait gives a surplus third check the chance
  // to show up.
  await new Promise(setImmediate);
  expect(list).toHaveBeenCalledTimes(2);
});

describe('a missed run', () => {
  let taskId: string;
  beforeEach(async () => {
    await start();
    taskId = (await create()).id;
    // There was no check since 08:00, so the occurrence of 09:00 is three hours old and is
    // recorded as missed.
    await checkAt('12:00');
  });

  it('is started only once by a double click, and kept if it fails', async () => {
    const { sessionStore } = main.root;
    vi.spyOn(sessionStore, 'save').mockResolvedValueOnce(null);
    await expect(main.ask('resolveMissedRun', taskId, 'run')).rejects.toThrow('Could not persist');
    expect([runs(), await missed()]).toMatchObject([[], [{ taskId }]]);
    await Promise.all([main.ask('resolveMissedRun', taskId, 'run'), main.ask('resolveMissedRun', taskId, 'run')]);
    await main.ask('resolveMissedRun', taskId, 'run');
    // Three requests lead to one run. It is scheduled for the moment of the request, 12:00, not
    // for the missed 09:00.
    expect([runs(), await missed()]).toMatchObject([[{ scheduledRun: { scheduledFor: at('12:00') } }], []]);
  });

  it('is not started again if only the cursor could not be written, but can be skipped', async () => {
    vi.spyOn(main.root.scheduledTaskStore, 'markHandled').mockRejectedValueOnce(new Error('full'));
    await expect(main.ask('resolveMissedRun', taskId, 'run')).rejects.toThrow('full');
    await main.ask('resolveMissedRun', taskId, 'run');
    expect([runs().length, await missed()]).toMatchObject([1, [{ taskId }]]);
    await main.ask('resolveMissedRun', taskId, 'skip');
    expect([runs().length, await missed()]).toEqual([1, []]);
  });

  it('gets the new name of its task, and disappears if the task is rescheduled, deleted or paused', async () => {
    const [task] = await main.ask('listScheduledTasks');
    await main.ask('updateScheduledTask', { ...task!, name: 'News' });
    expect(await missed()).toMatchObject([{ taskName: 'News' }]);
    // Renaming kept the entry, so it is the new time that removes it here.
    await main.ask('updateScheduledTask', { ...task!, schedule: { frequency: 'daily', time: '10:00' } });
    expect(await missed()).toEqual([]);
  });
});

describe('a run', () => {
  it('can be started manually without affecting the schedule', async () => {
    await start();
    const task = await create();
    // A paused task can still be started by hand, because `runTaskNow` doesn't look at `enabled`.
    await main.ask('setScheduledTaskEnabled', task.id, false);
    const { sessionId } = await main.ask('runScheduledTaskNow', task.id);
    expect(runs()).toMatchObject([{ id: sessionId, title: 'Briefing · Mar 5, 08:00' }]);
    expect((await main.ask('listScheduledTasks'))[0]!.lastHandledOccurrence).toBe(task.lastHandledOccurrence);
    await expect(main.ask('runScheduledTaskNow', 'x')).rejects.toThrow('Scheduled task "x" not found');
    const { id } = await create({ target: project });
    await expect(main.ask('runScheduledTaskNow', id)).rejects.toThrow('only Chat targets can run yet');
    await expect.poll(outcomes).toEqual(['succeeded']);
  });

  it('records why the agent refused it, and notifies the user once', async () => {
    await start({ methods: { 'session/new': { error: { code: -32603, message: 'No room' } } } });
    const { id } = await create();
    // The request succeeds although the agent refuses: it resolves once the session is stored,
    // before the instructions are sent.
    await main.ask('runScheduledTaskNow', id);
    await expect.poll(outcomes).toEqual(['failed']);
    expect(runs()[0]!.scheduledRun!.setupError).toContain('No room');
    expect((await main.root.sessionStore.get(runs()[0]!.id))!.messages).toMatchObject([{ content: 'Brief me' }]);
    // The notification is sent after the outcome is stored, so it may not be there yet when the
    // outcome already reads as failed.
    await expect.poll(notices).toMatchObject([{ message: expect.stringMatching(/^Scheduled run "Briefing" failed/) }]);
  });

  it('fails if a restart of the agent interrupts it', async () => {
    await start({ prompts: [[{ say: 'Half' }, 'hang']] });
    const { id } = await create();
    await main.ask('runScheduledTaskNow', id);
    // Waits for the first output, so that the restart hits a turn in progress.
    await main.next('streamToken');
    await main.root.acpHandler.restartGate.restart({ force: true });
    await expect.poll(outcomes).toEqual(['failed']);
  });

  it('is settled at the next startup if the exit interrupted it, and no run starts during the exit', async () => {
    const gate = gateIn(dir());
    await start({ prompts: [[{ say: 'Half' }, { gate: gate.file }]] });
    const { id } = await create();
    await main.ask('runScheduledTaskNow', id);
    await main.next('streamToken');
    // Must come before the gate opens. The turn then ends during the exit, and `turnSettled`
    // leaves the run open.
    markAppQuitting();
    gate.open();
    await main.next('agentDone');
    await checkAt('09:00');
    await expect(main.ask('runScheduledTaskNow', id)).rejects.toThrow('closing');
    await main.stop();
    expect(outcomes()).toEqual(['running']);
    await start();
    const setupError = 'The app quit before the turn finished.';
    expect(runs()).toMatchObject([{ scheduledRun: { outcome: 'failed', setupError } }]);
    // The startup sweep settles runs directly in the session store, without the notification that
    // a failed start sends.
    expect(notices()).toEqual([]);
  });
});
