// A conversation in the real window: prompts, replies that stream, the agent's work, and its requests for permission.
import { expect, it } from 'vitest';
import { button, messages, promptField, send, turnEnded, useChats } from './conversation';

const { start } = useChats();

const CODE = 'const greeting = "hello";\nif (greeting) {\n\tconsole.log(greeting); // 👋 :smile:\n}';
const REPLY = `| name | value |\n|---|---|\n| one | 1 |\n\n- first\n- second\n\n\`\`\`ts\n${CODE}\n\`\`\`\n\nThat is all.`;

it('shows a prompt at once and its reply as it grows, and keeps both on the disk', async () => {
  const app = await start({ prompts: [[{ wait: 300 }, { say: REPLY, delayMs: 30 }]] });
  const { page } = app;
  await page.context().grantPermissions(['clipboard-read']);
  await send(page, 'Show me something');
  await messages(page).filter({ hasText: 'Show me something' }).waitFor({ timeout: 1000 });
  expect(await messages(page).count()).toBe(1);

  const seen = await page.evaluate(async () => {
    const texts = new Set<string>();
    const heights = [0];
    for (let text = ''; !text.includes('That is all.'); ) {
      await new Promise(requestAnimationFrame);
      const reply = document.querySelectorAll<HTMLElement>('[data-message-row]')[1];
      text = reply?.textContent ?? '';
      texts.add(text);
      heights.push(reply?.offsetHeight ?? 0);
    }
    return { steps: texts.size, heights };
  });
  expect(seen.steps).toBeGreaterThan(10);
  expect(seen.heights).toEqual(seen.heights.toSorted((a, b) => a - b));

  await turnEnded(page);
  const reply = messages(page).nth(1);
  expect(await reply.getByRole('cell').allTextContents()).toEqual(['one', '1']);
  expect(await reply.getByRole('listitem').allTextContents()).toEqual(['first', 'second']);
  const colours = await reply.locator('pre span').evaluateAll((spans) => spans.map((span) => getComputedStyle(span).color));
  expect(new Set(colours).size).toBeGreaterThan(2);
  await reply.locator('pre').hover();
  await button(page, 'Copy code').click();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(CODE);

  const [session] = app.sessions();
  expect(session?.messages.map(({ role, content }) => [role, content])).toEqual([['user', 'Show me something'], ['assistant', REPLY]]);
});

it('shows the agent’s work in its order, with its time, and folds it when it is over', async () => {
  const tool = (name: string, ms: number) => ({ tool: { name, kind: 'read' as const, input: { path: `${name}.txt` }, ms } });
  const app = await start({
    prompts: [[{ think: 'Which file was it?' }, { say: 'I look.' }, tool('read', 600), tool('write', 1500), { say: 'Found it.' }]],
  });
  const { page } = app;
  await send(page, 'Look it up');
  await button(page, 'Writing').waitFor();
  await page.getByText(/^[12]s$/).waitFor();
  const text = await page.getByRole('region', { name: 'Conversation' }).innerText();
  const order = ['Look it up', 'Thought', 'I look.', 'Read', 'read.txt', 'Writing', 'write.txt'].map((part) => text.indexOf(part));
  expect(order).toEqual(order.filter((at) => at >= 0).sort((a, b) => a - b));

  await turnEnded(page);
  const run = button(page, /^Worked/);
  await page.getByText('read.txt').waitFor({ state: 'detached' });
  await run.click();
  await page.getByText('read.txt').waitFor();
});

it('asks before a command runs, shows its output as it comes, and can ask twice at the same moment', async () => {
  const app = await start();
  const { page } = app;
  await send(page, '/script run echo started && sleep 1 && echo done');
  await page.getByText('requests permission').waitFor();
  expect(await page.getByText('started', { exact: true }).count()).toBe(0);
  await button(page, 'Allow once').click();
  await page.getByText('started', { exact: true }).waitFor();
  expect(await page.getByText('The command has run.').count()).toBe(0);
  await page.getByText('The command has run.').waitFor();
  await turnEnded(page);

  // The answered card is gone, and what is typed next goes into the prompt.
  await page.keyboard.type('/script two permissions');
  expect(await promptField(page).textContent()).toBe('/script two permissions');
  await page.keyboard.press('Enter');
  for (const command of ['echo first', 'echo second']) {
    await page.locator('section', { hasText: 'requests permission' }).filter({ hasText: command }).waitFor();
    await button(page, 'Allow once').click();
  }
  await page.getByText('Allowed: 2 of 2.').waitFor();
});

it('leaves the text where the eye is while a long reply streams on, and brings its end back', async () => {
  const app = await start();
  const { page } = app;
  await send(page, '/script long 12000 8');
  await page.getByRole('heading', { name: /^5\./ }).waitFor();
  const conversation = page.getByRole('region', { name: 'Conversation' });
  await conversation.hover();
  await page.mouse.wheel(0, -600);
  await page.waitForTimeout(300);
  const moved = await page.evaluate(async () => {
    const scroller = document.querySelector('[data-chat-scroller]')!;
    const { left, top, width } = scroller.getBoundingClientRect();
    const read = document.elementFromPoint(left + width / 2, top + 100)!;
    const before = { place: read.getBoundingClientRect().top, height: scroller.scrollHeight };
    let far = 0;
    while (scroller.scrollHeight < before.height + 1500) {
      await new Promise(requestAnimationFrame);
      far = Math.max(far, Math.abs(read.getBoundingClientRect().top - before.place));
    }
    return far;
  });
  expect(moved).toBeLessThan(1);

  const fromEnd = () => conversation.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop);
  await button(page, 'Scroll to bottom').click();
  await expect.poll(fromEnd).toBeLessThan(100);
  await turnEnded(page);
  await expect.poll(fromEnd).toBeLessThan(2);
});
