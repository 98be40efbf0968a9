// Tests conversations in the sidebar of the real window, and their state after a restart.
import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { gateIn } from '@/test/doubles/harness/gate';
import { beginChats, button, replyTo, secondClick, send, stopButton, tabs, turnEnded, useChats } from './conversation';

const { dir, start, startShared } = useChats();

const history = (page: Page) => page.getByRole('list', { name: 'Saved sessions' }).getByRole('listitem');

async function act(page: Page, chat: string, action: string): Promise<void> {
  await tabs(page).filter({ hasText: chat }).hover();
  await button(page, `${action} ${chat}`).click();
}

it('keeps names, pins, tabs and the open chat after a restart, and nothing of the deleted ones', async () => {
  const app = await start();
  let { page } = app;
  await beginChats(page, 'Lost', 'First', 'Second', 'Doomed', 'Third');
  await act(page, 'First', 'Pin');
  // The chat moves to the top, and the others move under the pointer.
  await expect.poll(() => tabs(page).first().textContent()).toBe('First');
  await act(page, 'Second', 'Rename');
  await page.keyboard.type('Better name');
  await page.keyboard.press('Enter');
  await act(page, 'Third', 'Close');
  await expect.poll(() => tabs(page).allTextContents()).toEqual(['First', 'Doomed', 'Better name', 'Lost']);

  await button(page, 'Saved sessions').click();
  await history(page).filter({ hasText: 'Doomed' }).hover();
  await button(page, 'Delete Doomed').click();
  await button(page, 'Delete Doomed').waitFor({ state: 'detached' });
  await history(page).filter({ hasText: 'Third' }).hover();
  await secondClick(button(page, 'Delete Third'));
  await expect.poll(() => tabs(page).allTextContents()).toEqual(['First', 'Better name', 'Lost']);
  await button(page, 'Open Third').click();
  await replyTo(page, 'Third').waitFor();
  await tabs(page).filter({ hasText: 'Better name' }).click();
  await replyTo(page, 'Second').waitFor();
  await app.quit();

  expect(app.sessions()).toHaveLength(4);
  const lost = app.sessions().find(({ title }) => title === 'Lost');
  rmSync(path.join(app.dataDir, 'sessions', `${lost?.id}.json`));
  ({ page } = await start());
  await replyTo(page, 'Second').waitFor();
  expect(await tabs(page).allTextContents()).toEqual(['First', 'Third', 'Better name']);
  expect(
    await tabs(page)
      .and(page.getByRole('tab', { selected: true }))
      .textContent(),
  ).toBe('Better name');
  await button(page, 'Saved sessions').click();
  await button(page, 'Open First').waitFor();
  expect(await history(page).allTextContents()).toEqual(['Third', 'Better name', 'First']);
});

it('marks a chat as running only during a turn, and names the background command after which the agent resumed', async () => {
  const { page, setScript } = await startShared();
  const command = gateIn(dir());
  await send(page, `/script background ${command.file}`);
  await page.getByText('1 background task running').waitFor();
  await turnEnded(page);
  await expect.poll(() => tabs(page).getByTitle('Running').count()).toBe(0);

  // The agent now speaks so slowly that its next turn lasts until the user stops it.
  setScript({ delayMs: 3_600_000 });
  command.open();
  await page.getByText(`Resumed after background task \`wait-for ${command.file}\` finished`).waitFor();
  await tabs(page).getByTitle('Running').waitFor();
  await stopButton(page).click();
  await turnEnded(page);
});

it('keeps the open chat visible and the keyboard focus in place', async () => {
  const { page } = await start();
  await beginChats(page, 'One', 'Two', 'Three', 'Four', 'Five', 'Six');
  await page.setViewportSize({ width: 900, height: 260 });
  await tabs(page).first().click();
  await page.keyboard.press('Control+Shift+Tab');
  await replyTo(page, 'One').waitFor();
  const focused = page.locator(':focus');
  const history = (await button(page, 'Saved sessions').boundingBox())!;
  expect((await tabs(page).last().boundingBox())!.y + 30).toBeLessThanOrEqual(history.y);

  await button(page, 'Collapse sidebar').press('Tab');
  expect(await focused.textContent()).toBe('One');
  await button(page, 'Collapse sidebar').press('Enter');
  expect(await focused.getAttribute('aria-label')).toBe('Expand sidebar');
  await page.keyboard.press('Enter');
  expect(await focused.getAttribute('aria-label')).toBe('Collapse sidebar');
});

it('moves the work panel only if the user opens or closes it, and never covers the text with its button', async () => {
  const { page } = await startShared();
  await beginChats(page, 'One', 'Two');
  const slides = await page.evaluateHandle(`(() => {
    const slides = [];
    addEventListener('transitionrun', ({ propertyName }) => propertyName === 'width' && slides.push(propertyName));
    return slides;
  })()`);
  const count = () => slides.evaluate((all) => (all as string[]).length);
  await button(page, 'Expand work panel').click();
  await expect.poll(count).toBe(1);
  await tabs(page).last().click();
  await button(page, 'Expand work panel').hover();
  await tabs(page).first().click();
  await button(page, 'Collapse work panel').click();
  await expect.poll(count).toBe(2);

  await page.setViewportSize({ width: 960, height: 700 });
  const { y, height } = (await button(page, 'Expand work panel').boundingBox())!;
  const text = (await page.getByRole('region', { name: 'Conversation' }).boundingBox())!;
  expect(text.y).toBeGreaterThanOrEqual(y + height);
});

it('lists ten thousand chats although only 1,024 files may be open', async () => {
  const COUNT = 10_000;
  const dataDir = path.join(dir(), 'data', 'app-data');
  const store = new SessionStore(path.join(dataDir, 'sessions'), new ProjectStore(path.join(dataDir, 'projects.json')));
  await store.ensureDir();
  for (let age = 0; age < COUNT; age++) {
    const session = store.create({ scope: 'chat', title: `Chat ${age}`, cwd: dir() });
    const time = new Date(Date.now() - age * 3_600_000).toISOString();
    const messages = [{ role: 'user', content: `The prompt of chat ${age}` }];
    writeFileSync(
      store.filePath(session.id),
      JSON.stringify({ ...session, createdAt: time, updatedAt: time, messages }),
    );
  }

  const { page } = await start({}, { maxOpenFiles: 1024 });
  await button(page, 'Saved sessions').click();
  await button(page, 'Open Chat 0').hover();
  expect(await history(page).first().getAttribute('aria-setsize')).toBe(String(COUNT));
  await page.mouse.wheel(0, 1_000_000);
  await button(page, `Open Chat ${COUNT - 1}`).click();
  await page.getByText(`The prompt of chat ${COUNT - 1}`).waitFor();
});
