import { expect, it } from 'vitest';
import type { ScheduledTask, TaskSchedule } from '@/shared/types/scheduledTask';
import { draftSchedule, draftToInput, EMPTY_DRAFT, taskToDraft } from './taskDraft';
import { nextRunLabel } from './taskLabels';

const task = (schedule: TaskSchedule, more: Partial<ScheduledTask> = {}): ScheduledTask => ({
  id: 't',
  name: 'Briefing',
  instructions: 'Read my mail',
  target: { kind: 'project', projectId: 'shop', isWorktree: true, baseRef: 'main' },
  schedule,
  permissionMode: 'plan',
  model: 'default',
  retentionDays: 30,
  enabled: true,
  lastHandledOccurrence: null,
  createdAt: 0,
  updatedAt: 0,
  ...more,
});

it.each<TaskSchedule>([
  { frequency: 'manual' },
  { frequency: 'hourly', minute: 45 },
  { frequency: 'weekdays', time: '07:30' },
  { frequency: 'weekly', time: '07:30', weekdays: [5, 0] },
  { frequency: 'monthly', time: '07:30', dayOfMonth: 31 },
])('changes nothing but the name when a task with %o is renamed', (schedule) => {
  const stored = task(schedule);
  const { name, instructions, target, permissionMode, model, retentionDays } = stored;
  expect(draftToInput({ ...taskToDraft(stored), name: ' New name ' }, 'gull', stored)).toEqual({
    ...{ name, instructions, target, schedule, permissionMode, model, retentionDays },
    name: 'New name',
  });
});

it('gives a new task the model of new chats, a retention of one week, and a valid schedule', () => {
  const draft = { ...EMPTY_DRAFT, weekdays: [], dayOfMonth: 40 };
  expect(draftToInput(draft, 'gull')).toMatchObject({ model: 'gull', retentionDays: 7, target: { kind: 'chat' } });
  expect(draftSchedule({ ...draft, frequency: 'weekly' })).toMatchObject({ weekdays: [1] });
  expect(draftSchedule({ ...draft, frequency: 'monthly' })).toMatchObject({ dayOfMonth: 31 });
});

it.each<[TaskSchedule, string]>([
  [{ frequency: 'daily', time: '09:00' }, 'Next: Today 09:00'],
  [{ frequency: 'daily', time: '08:00' }, 'Next: Tomorrow 08:00'],
  [{ frequency: 'weekly', time: '09:05', weekdays: [5] }, 'Next: Fri 1 Jan, 09:05'],
  [{ frequency: 'manual' }, 'Manual'],
])('describes the next run of %o on a Wednesday at eight as "%s"', (schedule, label) => {
  const now = new Date(2026, 11, 30, 8).getTime();
  expect(nextRunLabel(task(schedule), now)).toBe(label);
  expect(nextRunLabel(task(schedule, { enabled: false }), now)).toBe('Paused');
});
