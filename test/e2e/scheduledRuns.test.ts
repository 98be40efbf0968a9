// Runs of scheduled tasks in the real window.
import { expect, it } from 'vitest';
import type { ScheduledTaskInput } from '@/shared/types/scheduledTask';
import { gateIn } from '@/test/doubles/harness/gate';
import { button, messages, useChats } from './conversation';

const { dir, start } = useChats();

const task: ScheduledTaskInput = {
  name: 'Tests',
  instructions: '/script permission',
  target: { kind: 'chat' },
  schedule: { frequency: 'manual' },
  permissionMode: 'default',
  model: 'default',
  retentionDays: null,
};

it('shows a run’s prompt once, opened while the agent starts, and says when it waits for the user', async () => {
  const gate = gateIn(dir());
  const app = await start({ methods: { 'session/new': { gate: gate.file } } });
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
  await page.getByText('All tests pass.').waitFor();
  await expect.poll(app.sessions).toMatchObject([{ scheduledRun: { outcome: 'succeeded', replied: false } }]);
});
