// The dialog of scheduled tasks in the real window, down to the file.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { ScheduledTask } from '@/shared/types/scheduledTask';
import { button, promptField, replyTo, useChats } from './conversation';
import { activate, hasFocus } from './keyboard';

const { start } = useChats();

it('makes, changes, pauses and runs a task by keyboard alone, from code mode', async () => {
  const { page, dataDir } = await start();
  const { keyboard } = page;
  const stored = () =>
    (JSON.parse(readFileSync(path.join(dataDir, 'scheduled-tasks.json'), 'utf8')) as { tasks: ScheduledTask[] }).tasks;
  const nameHasFocus = () => hasFocus(page.getByLabel('Name'));

  await activate(page.getByRole('tab', { name: 'Code' }));
  await activate(button(page, 'Scheduled tasks'));
  await expect.poll(nameHasFocus).toBe(true);
  await keyboard.type('Briefing');
  await keyboard.press('Tab');
  await keyboard.type('Read my mail');
  // The half-written task outlasts the page.
  await page.reload();
  await activate(page.getByRole('tab', { name: 'Code' }));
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
