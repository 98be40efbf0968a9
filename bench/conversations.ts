// Measures long conversations in the window: typing below them, and switching between them.
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { ChatMessage } from '@/shared/types/transcript';
import { markdown } from '@/test/doubles/harness/texts';
import { installFrames, observe } from './frames';
import { inTemporaryFolder, median, type Measurement } from './measurement';
import { openStores } from './storedSessions';
import { bareNodeMemory, type Opened, pageMemory, residentMemory, withApplication, withBlankPage } from './windows';

/** Alternating prompts and replies as in real work. Each reply fills half a screen, with lists, tables and code. */
function conversation(title: string, count: number): ChatMessage[] {
  const text = markdown(1_000 * 40);
  return Array.from({ length: count }, (_, index): ChatMessage => {
    const messageId = `${title}-${index}`;
    const timestamp = Date.UTC(2025, 0, 1) + index * 60_000;
    if (index % 2 === 0)
      return {
        role: 'user',
        content: `${title}, question ${index}: what does the loader do here?`,
        messageId,
        timestamp,
      };
    const start = (index % 40) * 900;
    const content = index === count - 1 ? `The end of ${title}.` : text.slice(start, start + 900);
    return { role: 'assistant', content, messageId, timestamp, stopReason: 'stop' };
  });
}

/** Runs the application with these conversations as its open chats. */
function withConversations<T>(counts: Record<string, number>, work: (opened: Opened) => Promise<T>): Promise<T> {
  return inTemporaryFolder(async (dir) => {
    const { sessionStore: store } = await openStores(dir);
    const ids: string[] = [];
    for (const [title, count] of Object.entries(counts)) {
      const session = store.create({ scope: 'chat', title, cwd: dir });
      await store.save({ ...session, messages: conversation(title, count) });
      ids.push(session.id);
    }
    return withApplication(dir, async (opened) => {
      await installFrames(opened.page);
      for (const id of ids) await opened.page.evaluate(`vexel.openSession(${JSON.stringify(id)})`);
      return work(opened);
    });
  });
}

/** Uses a selector, because a search by role or text would keep hundreds of megabytes in the page that is measured. */
const tabOf = (page: Page, title: string) => page.locator(`[role="tab"][title="${title}"]`);

async function show(page: Page, title: string): Promise<void> {
  await tabOf(page, title).click();
  await page.evaluate(`frames(() => conversationText().includes('The end of ${title}.'), Boolean)`);
  // Wait for work that is deferred until after the first frame.
  await delay(1500);
}

const KEYS = 40;
const ROUNDS = 3;

/** Returns the milliseconds from each key press to the end of the frame that shows its character. */
async function type(page: Page): Promise<number[]> {
  const field = page.locator('[role="textbox"]');
  await field.click();
  const typed = await observe<number[]>(
    page,
    `
    const field = document.activeElement;
    const times = [], pressed = [];
    const onKey = (event) => pressed.push(epochOf(event));
    addEventListener('keydown', onKey, true);
    let length = field.textContent.length;
    await frames(() => field.textContent.length, (shown, now) => {
      for (; length < shown; length += 1) times.push(now - pressed.shift());
      return times.length >= ${KEYS};
    });
    removeEventListener('keydown', onKey, true);
    return times;
  `,
  );
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press('abcdefgh'.charAt(key % 8));
    // Vary the time relative to the frames.
    await delay(30 + Math.random() * 20);
  }
  return typed();
}

export async function benchTyping(): Promise<Measurement[]> {
  const blank = await inTemporaryFolder((dir) => withBlankPage(dir, ({ page }) => pageMemory(page)));
  return withConversations({ Long: 2000, Short: 2 }, async ({ page, pid }) => {
    const times: Record<string, number[]> = { Long: [], Short: [] };
    for (let round = 0; round < ROUNDS; round++) {
      for (const [title, all] of Object.entries(times)) {
        await show(page, title);
        all.push(...(await type(page)));
      }
    }
    return [
      {
        name: 'typing a character below 2,000 messages',
        unit: 'ms',
        value: median(times.Long ?? []),
        base: median(times.Short ?? []),
        aim: { ratio: 1.2 },
        note: 'baseline: below two messages',
      },
      {
        name: 'memory of the page afterwards',
        unit: 'MB',
        value: await pageMemory(page),
        base: blank,
        note: 'baseline: a blank page',
      },
      {
        name: 'memory of the main process afterwards',
        unit: 'MB',
        value: residentMemory(pid),
        base: await bareNodeMemory(),
      },
    ];
  });
}

const SWITCHES = 12;

/** Measures the time from the click on a tab to the end of the frame that shows the end of its conversation. */
export function benchSwitching(): Promise<Measurement> {
  return withConversations({ One: 500, Other: 500 }, async ({ page }) => {
    await show(page, 'One');
    await show(page, 'Other');
    const times: number[] = [];
    for (let count = 0; count < SWITCHES; count++) {
      const title = count % 2 === 0 ? 'One' : 'Other';
      const tab = tabOf(page, title);
      await tab.hover();
      const switched = await observe<number>(
        page,
        `
        let clicked, shownAt;
        addEventListener('pointerdown', (event) => (clicked = epochOf(event)), { capture: true, once: true });
        await frames(() => conversationText().includes('The end of ${title}.'), (isShown, now) => isShown && (shownAt = now));
        return shownAt - clicked;
      `,
      );
      await tab.click();
      times.push(await switched());
      await delay(300);
    }
    return {
      name: 'switching between conversations of 500 messages',
      unit: 'ms',
      value: median(times),
      aim: { value: 100 },
    };
  });
}
