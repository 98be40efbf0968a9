// Tests scheduled tasks in the real window: their dialog, their file, and their runs.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { ScheduledTask, ScheduledTaskInput } from '@/shared/types/scheduledTask';
import { gateIn } from '@/test/doubles/harness/gate';
import { button, messages, promptField, replyTo, useChats, watchPlace } from './conversation';
import { activate, hasFocus } from './keyboard';

const { dir, startShared } = useChats();

it('creates, changes, pauses and runs a task with the keyboard alone, from code mode', async () => {
  const { page, dataDir } = await startShared();
  const { keyboard } = page;
  const stored = () =>
    (JSON.parse(readFileSync(path.join(dataDir, 'scheduled-tasks.json'), 'utf8')) as { tasks: ScheduledTask[] }).tasks;
  const nameHasFocus = () => hasFocus(page.getByLabel('Name'));
  async function switchToCode(): Promise<void> {
    await activate(page.getByLabel('App mode').getByRole('tab', { selected: true }));
    await keyboard.press('End');
    await keyboard.press('Enter');
  }

  await switchToCode();
  await activate(button(page, 'Scheduled tasks'));
  await expect.poll(nameHasFocus).toBe(true);
  await keyboard.type('Briefing');
  await keyboard.press('Tab');
  await keyboard.type('Read my mail');
  // The incomplete task survives a reload.
  await page.reload();
  await switchToCode();
  await activate(button(page, 'Scheduled tasks'));
  await expect.poll(nameHasFocus).toBe(true);
  await keyboard.press('Tab');
  await activate(button(page, 'Weekly'));
  await keyboard.press('Tab');
  await keyboard.press('Tab');
  await keyboard.type('0730AM');
  await activate(button(page, 'Fr'));
  await activate(button(page, 'Save'));
  await expect.poll(() => hasFocus(button(page, 'Edit'))).toBe(true);
  expect(stored()).toMatchObject([{ schedule: { frequency: 'weekly', time: '07:30', weekdays: [1, 5] } }]);

  await page.evaluate(`vexel.updateScheduledTask({ ...${JSON.stringify(stored()[0])}, retentionDays: 30 })`);
  await keyboard.press('Enter');
  await expect.poll(nameHasFocus).toBe(true);
  await keyboard.press('End');
  await keyboard.type(' at dawn');
  await keyboard.press('Enter');
  await activate(button(page, 'Pause'));
  await button(page, 'Resume').waitFor();
  expect(stored()).toMatchObject([{ name: 'Briefing at dawn', retentionDays: 30, enabled: false }]);

  await activate(button(page, 'Run now'));
  await replyTo(page, 'Read my mail').waitFor();
  await expect.poll(() => hasFocus(promptField(page))).toBe(true);
});

const task: ScheduledTaskInput = {
  name: 'Tests',
  instructions: '/script permission',
  target: { kind: 'chat' },
  schedule: { frequency: 'manual' },
  permissionMode: 'default',
  model: 'default',
  retentionDays: null,
};

it('does not delete a task if the user clicks "Cancel" again, because the dialog is still open', async () => {
  const { page } = await startShared();
  await page.evaluate(`vexel.createScheduledTask(${JSON.stringify(task)})`);
  await button(page, 'Scheduled tasks').click();
  await button(page, 'Edit').click();
  const pause = await watchPlace(button(page, 'Cancel'), `!document.querySelector('[aria-label="Edit task"]')`);
  await button(page, 'Cancel').click();
  expect(await pause()).toBeGreaterThan(900);
});

it('does not pause the first task if the user double-clicks "Save"', async () => {
  const { page } = await startShared();
  await button(page, 'Scheduled tasks').click();
  await page.getByLabel('Name').fill('Briefing');
  await page.getByLabel('Instructions').fill('Read my mail');
  const pause = await watchPlace(button(page, 'Save'), `!document.querySelector('[aria-label="New task"]')`);
  await button(page, 'Save').click();
  expect(await pause()).toBeGreaterThan(400);
});

it('shows the prompt of a run once, even while the agent starts, and says when the run needs the user', async () => {
  const gate = gateIn(dir());
  const app = await startShared({ methods: { 'session/new': { gate: gate.file } } });
  const { page } = app;
  await page.evaluate(
    `vexel.createScheduledTask(${JSON.stringify(task)}).then(({ data }) => vexel.runScheduledTaskNow(data.id))`,
  );
  const run = button(page, 'Open run Tests');
  await run.click();
  await messages(page).waitFor();
  gate.open();
  await button(page, 'Allow once').waitFor();
  expect(await page.getByText(task.instructions).count()).toBe(1);
  await button(page, 'New chat').click();
  await run.getByTitle('Needs you').waitFor();
  await run.click();
  await button(page, 'Allow once').click();
  await page.getByText('This folder contains').waitFor();
  await expect.poll(app.sessions).toMatchObject([{ scheduledRun: { outcome: 'succeeded', replied: false } }]);
});
