// Tests subagents in the real window: followed while they work, and read from their logs after a restart.
import { readFileSync, renameSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { UiState } from '@/shared/types/uiState';
import { gateIn } from '@/test/doubles/harness/gate';
import { button, promptField, send, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const row = (page: Page, title: string) => page.getByRole('button', { name: `Subagent (explorer): ${title}` });
/** Returns the scroll position of the main agent's conversation, and the distance from its end. */
const place = (page: Page) =>
  page.evaluate<[top: number, rest: number]>(`(() => {
    const { scrollTop, scrollHeight, clientHeight } = document.querySelector('[aria-label="Conversation"]');
    return [scrollTop, scrollHeight - scrollTop - clientHeight];
  })()`);

it('follows subagents in their tabs, while the main conversation keeps its scroll position', async () => {
  const [found, tested] = [gateIn(dir()), gateIn(dir())];
  const together = [
    { subagent: 'Find it', steps: [{ say: 'I look.' }, { gate: found.file }, 'long 4000 0', { say: 'Found it.' }] },
    { subagent: 'Test it', steps: [{ say: 'I test.' }, { gate: tested.file }] },
  ];
  const first = await start({ prompts: [['long 4000 0', { together }, 'long 4000 0', { say: 'Both are back.' }]] });
  const { page } = first;
  await send(page, 'Work');
  await row(page, 'Test it').getByText('Running').waitFor();
  // `click` scrolls if it has to try again on a busy machine. The conversation would then no longer follow its end.
  await row(page, 'Find it').dispatchEvent('click');
  await page.getByText('I look.').waitFor();
  found.open();
  await page.getByText('Found it.').waitFor();
  expect(await promptField(page).count()).toBe(0);

  // The main conversation was scrolled to its end, and must stay there while it is hidden.
  tested.open();
  await page.getByText('Both are back.').waitFor({ state: 'attached' });
  await tab(page, 'Main agent').click();
  await turnEnded(page);
  await expect.poll(async () => (await place(page))[1]).toBeLessThan(2);
  await page.getByRole('region', { name: 'Conversation' }).hover();
  await page.mouse.wheel(0, -700);
  await expect.poll(async () => (await place(page))[1]).toBe(700);
  const before = await place(page);
  await tab(page, 'Find it').click();
  await page.getByText('Found it.').waitFor();
  await tab(page, 'Main agent').click();
  expect(await place(page)).toEqual(before);
  await first.quit();

  const second = await start();
  await row(second.page, 'Find it').click();
  await second.page.getByText('Found it.').waitFor();
  await second.quit();

  const third = await start();
  await third.page.getByText('Found it.').waitFor();
  const { agentTabs } = JSON.parse(readFileSync(path.join(third.dataDir, 'ui-state.json'), 'utf8')) as UiState;
  const log = Object.values(agentTabs!)[0]!.instances[0]!.sessionFile!;
  renameSync(log, `${log}.away`);
  await third.page.getByText("Could not read this subagent's transcript.").waitFor();
  renameSync(`${log}.away`, log);
  await third.page.getByText('Found it.').waitFor();
  await button(third.page, 'Close Find it').click();
  await third.page.getByText('Both are back.').waitFor();
  await third.page.keyboard.type('Thanks');
  await expect.poll(() => promptField(third.page).textContent()).toBe('Thanks');
});
