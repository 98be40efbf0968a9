// Tests the markers for the prompts of a long conversation in the real window. Most of the prompts were
// never laid out before.
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import type { ChatMessage } from '@/shared/types/transcript';
import { markdown } from '@/test/doubles/harness/texts';
import { button, useChats } from './conversation';

const { dir, start } = useChats();

const PROMPTS = 300;

async function storeConversation(): Promise<string> {
  const dataDir = path.join(dir(), 'data/app-data');
  const store = new SessionStore(path.join(dataDir, 'sessions'), new ProjectStore(path.join(dataDir, 'projects.json')));
  await store.ensureDir();
  const text = markdown(10_000);
  const messages = Array.from({ length: PROMPTS }, (_, index): ChatMessage[] => [
    { role: 'user', messageId: `u${index + 1}`, content: `Question ${index + 1}`, timestamp: index },
    {
      role: 'assistant',
      messageId: `a${index + 1}`,
      content: `Answer ${index + 1}. ${text.slice(0, (index * 397) % 9000)}`,
      timestamp: index,
      stopReason: 'stop',
    },
  ]);
  const session = store.create({ scope: 'chat', title: 'Long', cwd: dir() });
  await store.save({ ...session, messages: messages.flat() });
  return session.id;
}

/** The height that the scrollbar shows. */
const heightOf = (page: Page) => page.evaluate<number>(`document.querySelector('[data-chat-scroller]').scrollHeight`);

/** Returns the distance in pixels between a prompt and the place to which a jump should scroll it. */
const missOf = (page: Page, prompt: number) =>
  page.evaluate<number>(`(() => {
    const top = (selector) => document.querySelector(selector).getBoundingClientRect().top;
    return Math.abs(top('[data-prompt-anchor="u${prompt}"]') - top('[aria-label="Conversation"]') - 12);
  })()`);

it('scrolls to any prompt by mouse and keyboard and on from there with the wheel, highlights the visible ones, and disappears if there is no room', async () => {
  const id = await storeConversation();
  const { page } = await start();
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.evaluate(`vexel.openSession(${JSON.stringify(id)})`);
  const rail = page.getByRole('navigation', { name: 'Prompts' });
  const marker = (prompt: number) => rail.getByRole('button', { name: `Prompt ${prompt} of ${PROMPTS}:` });
  await marker(PROMPTS).waitFor();
  const guessedHeight = await heightOf(page);

  for (const prompt of [1, 150, PROMPTS - 2]) {
    const { x, y, height } = (await marker(prompt).boundingBox())!;
    await page.mouse.move(x + 10, y + height / 2);
    await expect.poll(() => page.getByRole('tooltip').textContent()).toMatch(`Question ${prompt}Answer ${prompt}.`);
    await page.mouse.down();
    await page.mouse.up();
    await expect.poll(() => missOf(page, prompt)).toBeLessThan(1);
  }

  // The wheel also works over what lies above the conversation.
  await page.mouse.wheel(0, -300);
  await expect.poll(() => missOf(page, PROMPTS - 2)).toBeCloseTo(300, -1);
  await button(page, 'Scroll to bottom').hover();
  await page.mouse.wheel(0, 200);
  await expect.poll(() => missOf(page, PROMPTS - 2)).toBeCloseTo(100, -1);

  await rail.locator('[tabindex="0"]').focus();
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect.poll(() => missOf(page, 2)).toBeLessThan(1);
  await page.locator('[data-message-row="u2"]:focus').waitFor();
  await page.keyboard.press('Escape');
  expect(await page.getByRole('tooltip').count()).toBe(0);

  await page.setViewportSize({ width: 1000, height: 800 });
  await rail.waitFor({ state: 'detached' });

  // If the guess were far too low, the scrollbar would run away from the pointer that drags it.
  await page.addStyleTag({ content: '* { content-visibility: visible !important }' });
  expect(guessedHeight / (await heightOf(page))).toBeGreaterThan(0.3);
});
