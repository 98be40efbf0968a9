// Tests conversations that are opened again: after a restart, without the agent's log, in quick
// succession, and after a crash.
import { appendFileSync, readFileSync, rmSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { Step } from '@/test/doubles/harness/steps';
import { beginChats, button, promptField, replyTo, send, stopButton, tabs, turnEnded, useChats } from './conversation';

const { start } = useChats();

const conversation = (page: Page) => page.getByRole('region', { name: 'Conversation' });
const tab = (page: Page, title: string) => tabs(page).filter({ hasText: title });

async function play(page: Page, scene: string, lastWords: string): Promise<void> {
  await send(page, `/script ${scene}`);
  if (scene === 'subagent') await button(page, /^Allow once/).click();
  await page.getByText(lastWords).waitFor();
  await turnEnded(page);
}

/** Returns the text of the conversation with everything expanded, except ages and durations. */
async function unfolded(page: Page): Promise<string> {
  const folded = conversation(page).getByRole('button', { expanded: false });
  while ((await folded.count()) > 0) await folded.first().click();
  return (await conversation(page).ariaSnapshot()).replace(/ · .*| briefly| for \d+s/g, '');
}

it('restores a conversation, even from its own record if the log is gone, and continues it completely', async () => {
  const work: Step[] = [
    { think: 'The loader first.' },
    { tool: { name: 'read', kind: 'read', input: { path: 'loader.ts' }, result: { text: 'load();' } } },
    { tool: { name: 'grep', kind: 'search', input: { pattern: 'timeout' }, result: { text: 'timeout: 5' } } },
    { say: 'The loader has a timeout.' },
  ];
  const first = await start({ prompts: [null, null, work] });
  await beginChats(first.page, 'Other', 'Work');
  await play(first.page, 'work', 'has a timeout.');
  await play(first.page, 'failed tool', 'There is no such file.');
  await play(first.page, 'subagent', 'Both are back');
  await play(first.page, 'todos', 'All three are done.');
  // Finished work is collapsed after a moment.
  await expect.poll(() => conversation(first.page).getByRole('button', { expanded: true }).count()).toBe(0);
  const live = await unfolded(first.page);
  await first.quit();

  const second = await start();
  await second.page.getByText('All three are done.').waitFor();
  expect(await unfolded(second.page)).toBe(live);
  await second.quit();

  rmSync(second.logOf('Work'));
  const { page } = await start();
  await page.getByText('All three are done.').waitFor();
  await send(page, 'Go on');
  await replyTo(page, 'Go on').waitFor();
  await turnEnded(page);
  await tab(page, 'Other').click();
  await replyTo(page, 'Other').waitFor();
  await tab(page, 'Work').click();
  const whole = /You wrote: “Work”.*has a timeout.*no such file.*Both are back.*three are done.*You wrote: “Go on”/s;
  await expect.poll(() => conversation(page).textContent()).toMatch(whole);
});

/** Takes a second or two to read. */
const LONG_LOG =
  `${JSON.stringify({ type: 'custom', customType: 'filler', timestamp: new Date().toISOString() })}\n`.repeat(700_000);

it('shows the chat that was clicked last, with its own draft, while the first one is still loading', async () => {
  const app = await start();
  const { page } = app;
  await beginChats(page, 'Slow', 'Between', 'Last', 'Start');
  for (const title of ['Slow', 'Between', 'Last', 'Start']) {
    await tab(page, title).click();
    await replyTo(page, title).waitFor();
    await promptField(page).fill(`Draft of ${title}`);
  }
  appendFileSync(app.logOf('Slow'), LONG_LOG);

  for (const title of ['Slow', 'Between', 'Last']) await tab(page, title).dispatchEvent('click');
  await promptField(page).press('End');
  await page.keyboard.type(', and more');
  // Wait for a reply from the main process, which it sends only after it has handled the clicks.
  await page.evaluate(`vexel.requestTabState('chat')`);
  expect(
    await tabs(page)
      .and(page.getByRole('tab', { selected: true }))
      .textContent(),
  ).toBe('Last');
  await replyTo(page, 'Last').waitFor();
  expect(await promptField(page).textContent()).toBe('Draft of Last, and more');
  await tab(page, 'Slow').click();
  await expect.poll(() => promptField(page).textContent()).toBe('Draft of Slow');
});

it('sends prompts with the permission mode and after the queue of their chat, even if it is still loading', async () => {
  const first = await start();
  await beginChats(first.page, 'Slow');
  await button(first.page, /^Ask first/).click();
  await first.page.getByRole('menuitem', { name: /^Plan/ }).click();
  await send(first.page, '/script hang');
  await send(first.page, 'Kept');
  await button(first.page, '1 queued').waitFor();
  await stopButton(first.page).click();
  await turnEnded(first.page);
  await beginChats(first.page, 'Other');
  await first.quit();

  const { page, process, prompts } = await start();
  await replyTo(page, 'Other').waitFor();
  // The chat can't be loaded before the prompts have been sent.
  process.kill('SIGSTOP');
  await tab(page, 'Slow').click();
  for (const prompt of ['/script state', 'Next']) await send(page, prompt);
  const isLoaded = await replyTo(page, 'Slow').isVisible();
  process.kill('SIGCONT');
  expect(isLoaded).toBe(false);
  await replyTo(page, 'Next').waitFor();
  expect(prompts().slice(-3)).toEqual(['/script state', 'Kept', 'Next']);
  expect(await conversation(page).locator('pre').innerText()).toContain('"mode": "plan"');
});

/** Set `VEXEL_TEST_KILLS=100` for a thorough test. */
const KILLS = Number(process.env.VEXEL_TEST_KILLS ?? 5);
/** The time from the prompt until shortly after the end of its turn. */
const TURN_MS = 1_800;

it(
  'loses no prompt and nothing that the agent has logged, at whatever moment of a turn it is killed',
  async () => {
    let app = await start();
    await beginChats(app.page, 'Begin');
    for (let kill = 0; kill < KILLS; kill++) {
      const steps: Step[] = [
        { say: `Early ${kill}.` },
        { tool: { name: 'read', kind: 'read', ms: 400 } },
        { say: `Late ${kill}.` },
      ];
      // This is the second prompt for the first agent, and the first prompt for all others.
      app.setScript({ prompts: [steps, steps] });
      await send(app.page, `Prompt ${kill}.`);
      await delay(((kill + Math.random()) / KILLS) * TURN_MS);
      app.process.kill('SIGKILL');
      await app.ended;

      app = await start();
      await replyTo(app.page, 'Begin').waitFor({ state: 'attached' });
      expect(app.sessions()).toHaveLength(1);
      const logged = readFileSync(app.logOf('Begin'), 'utf8').match(/(Early|Late) \d+\./g) ?? [];
      const shown = (await conversation(app.page).textContent()) ?? '';
      const times = (text: string) => shown.split(text).length - 1;
      expect([...app.prompts().slice(1), ...logged].filter((text) => times(text) !== 1)).toEqual([]);
    }
  },
  KILLS * 120_000,
);
