// Tests the search in past conversations: a few words lead to the line that contains them.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { openFirstHit, promptField, useChats } from './conversation';

const { dir, start } = useChats();

/** Finding elements by role or text is slow with this many messages, so this test uses attributes. */
const MESSAGES = 2000;
const FOUND_AT = 201;

/** Creates a conversation that the agent had without the application. */
function writeForeignLog(): void {
  const home = path.join(dir(), 'home');
  const folder = path.join(home, '.config/vexel/harness/sessions', encodeCwdDir(home));
  const line = (fields: object) => JSON.stringify({ timestamp: '2026-01-01T00:00:00.000Z', ...fields });
  const message = (_: unknown, index: number) => {
    const filler = index % 2 ? `Reply ${index}.\n\n${'The cranes stood still. '.repeat(index % 90)}` : `Ask ${index}`;
    // The words are far below the height that is estimated for their message.
    const long = 'The gulls were loud.\n\n'.repeat(500);
    const text = index === FOUND_AT ? `${long}Here the **amber\nlighthouse** stands.\n\n${filler}` : filler;
    const content = [{ type: 'text', text }];
    return line({ type: 'message', id: `m${index}`, message: { role: index % 2 ? 'assistant' : 'user', content } });
  };
  const lines = [
    line({ type: 'session', id: 'foreign-1', cwd: home }),
    line({ type: 'session_info', name: 'The harbour' }),
    '{"broken',
    ...Array.from({ length: MESSAGES }, message),
  ];
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, '2026-01-01_foreign-1.jsonl'), `${lines.join('\n')}\n`);
}

/** Returns the highlighted words and their distance from the middle of the conversation, once the browser shows them. */
const marked = (page: Page) =>
  page.evaluate<[words: string, distance: number] | undefined>(`(() => {
    const [range] = CSS.highlights.get('session-search-hit') ?? [];
    const middle = ({ top, height }) => top + height / 2;
    const scroller = document.querySelector('[data-chat-scroller]');
    return range?.startContainer.parentElement.checkVisibility({ contentVisibilityAuto: true }) && [
      range.toString(),
      Math.round(Math.abs(middle(range.getBoundingClientRect()) - middle(scroller.getBoundingClientRect()))),
    ];
  })()`);

const distanceFromEnd = (page: Page) =>
  page.evaluate<number>(`(() => {
    const { scrollTop, scrollHeight, clientHeight } = document.querySelector('[data-chat-scroller]');
    return scrollHeight - scrollTop - clientHeight;
  })()`);

it('opens a phrase far up in a conversation that only the agent knew, by keyboard alone', async () => {
  writeForeignLog();
  const app = await start();
  const { page } = app;
  await promptField(page).fill('A draft');
  for (let time = 0; time < 2; time++) {
    await openFirstHit(page, '"amber lighthouse"');
    await expect.poll(() => marked(page)).toEqual(['amber\nlighthouse', 0]);
    await expect.poll(() => marked(page)).toBeUndefined();
  }
  // If the user writes immediately, the conversation must scroll to the reply, not to the phrase again.
  await openFirstHit(page, '"amber lighthouse"');
  await expect.poll(() => marked(page)).toEqual(['amber\nlighthouse', 0]);
  await page.keyboard.type('Go on');
  await page.keyboard.press('Enter');
  await expect.poll(() => app.prompts()).toEqual(['Go on']);
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2);
  await expect.poll(app.sessions).toMatchObject([{ acpSessionId: 'foreign-1' }]);
});
