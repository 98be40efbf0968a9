// Measures how quickly the run of a scheduled task starts.
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { ScheduledTaskStore } from '@/main/scheduled/scheduledTaskStore';
import {
  type ScheduledTaskInput,
  TASK_MODEL_DEFAULT,
  TASK_PERMISSION_MODE_DEFAULT,
  TASK_RETENTION_DAYS_DEFAULT,
  type TaskSchedule,
} from '@/shared/types/scheduledTask';
import { observe } from './frames';
import { bestOf, type Measurement } from './measurement';
import { withNewApplication } from './windows';

const ROUNDS = 6;
/** The agent's reply contains the time at which the prompt arrived. */
const INSTRUCTIONS = 'ticks 1 0';

/**
 * Tasks differ only in name and schedule. They share the instructions with the chat used as the
 * baseline, so the agent does the same in both.
 */
const taskInput = (name: string, schedule: TaskSchedule): ScheduledTaskInput => ({
  name,
  instructions: INSTRUCTIONS,
  target: { kind: 'chat' },
  schedule,
  permissionMode: TASK_PERMISSION_MODE_DEFAULT,
  model: TASK_MODEL_DEFAULT,
  retentionDays: TASK_RETENTION_DAYS_DEFAULT,
});

/** A task that doesn't become due during a measurement. */
export const waitingTask = (name: string): ScheduledTaskInput =>
  taskInput(name, { frequency: 'daily', time: `${String((new Date().getHours() + 12) % 24).padStart(2, '0')}:00` });

/** Stores tasks for the application that uses this folder. */
export async function storeTasks(dir: string, count: number): Promise<void> {
  // Must be the file that the application reads for this folder, and must be filled before the
  // application starts.
  const store = new ScheduledTaskStore(path.join(dir, 'data/app-data/scheduled-tasks.json'));
  for (let index = 0; index < count; index++) await store.createTask(waitingTask(`Task ${index}`));
}

/** Measures the time from the click or key press to the prompt's arrival at the agent. */
async function untilReceived(page: Page, event: 'click' | 'keydown', act: () => Promise<void>): Promise<number> {
  // The listener has to be in place before `act` runs. It captures the event ahead of the handlers
  // on the page's elements, and only once. Adding `timeOrigin` turns the event's time into
  // wall-clock time, comparable with the agent's. If the event came at 5000 and the first token is
  // `[0:5042.5]`, the result is 42.5 ms. That token must hold the whole mark, since later ones are
  // ignored.
  const received = await observe<number>(
    page,
    `
    let beganAt;
    addEventListener('${event}', (event) => (beganAt = performance.timeOrigin + event.timeStamp), { capture: true, once: true });
    const reply = await new Promise((resolve) => {
      const stop = vexel.onMessage(({ type, token }) => {
        if (type !== 'streamToken') return;
        stop();
        resolve(token);
      });
    });
    return Number(/:([\\d.]+)\\]/.exec(reply)[1]) - beganAt;
  `,
  );
  await act();
  const time = await received();
  // Gives the rest of the turn time to finish, so that it doesn't disturb the next round.
  await delay(500);
  return time;
}

export function benchRunningTask(): Promise<Measurement> {
  return withNewApplication(async ({ page }) => {
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    // A manual schedule has no time of day, so the task doesn't start by itself between rounds.
    await page.evaluate(`vexel.createScheduledTask(${JSON.stringify(taskInput('Clock', { frequency: 'manual' }))})`);
    const runNow = async () => {
      await button('Scheduled tasks').click();
      // The pointer is already on the button when the click is timed, so the work for hovering
      // isn't counted.
      await button('Run now').hover();
      return untilReceived(page, 'click', () => button('Run now').click());
    };
    const beginChat = async () => {
      // `isVisible` answers immediately instead of waiting. Without the button, the prompt input
      // is expected to be on screen already.
      if (await button('New chat').isVisible()) await button('New chat').click();
      // Filling happens before the observer is installed and sends no key presses, so the first
      // `keydown` it sees is Enter.
      await page.getByRole('textbox', { name: 'New chat prompt input' }).fill(INSTRUCTIONS);
      return untilReceived(page, 'keydown', () => page.keyboard.press('Enter'));
    };
    return {
      name: 'from "Run now" to the agent receiving the prompt',
      unit: 'ms',
      ...(await bestOf(ROUNDS, runNow, beginChat)),
      aim: { ratio: 1.3 },
      note: 'baseline: the first message of a new chat',
    };
  });
}
