// Tests a conversation in the real window: prompts, streamed replies, the agent's work, and its permission requests.
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { markdown } from '@/test/doubles/harness/texts';
import { button, messages, promptField, send, turnEnded, useChats } from './conversation';

const { dir, startShared } = useChats();

const CODE = 'const greeting = "hello";\nif (greeting) {\n\tconsole.log(greeting); // 👋 :smile:\n}';
const REPLY = `| name | value |\n|---|---|\n| one | 1 |\n\n- first\n- second\n\n\`\`\`ts\n${CODE}\n\`\`\`\n\nThat is all.`;

it('shows a prompt immediately and its reply while it is streaming, and stores both', async () => {
  // Each piece has visible text, and is sent after the previous one was drawn.
  const pieces = REPLY.split(/(?=\b\w{4})/).map((say) => ({ say, gate: gateIn(dir()) }));
  const app = await startShared({
    prompts: [pieces.flatMap(({ say, gate }) => [{ gate: gate.file }, { say, delayMs: 0 }])],
  });
  const { page } = app;
  await send(page, 'Show me something');
  await messages(page).filter({ hasText: 'Show me something' }).waitFor();
  expect(await messages(page).count()).toBe(1);

  await page.exposeFunction('nextPiece', () => pieces.shift()?.gate.open());
  const seen = await page.evaluate(async () => {
    const { nextPiece } = globalThis as unknown as { nextPiece(): void };
    const texts = new Set<string>();
    const heights = [0];
    for (let text = ''; !text.includes('That is all.');) {
      await new Promise(requestAnimationFrame);
      const reply = document.querySelectorAll<HTMLElement>('[data-message-row]')[1];
      text = reply?.textContent ?? '';
      if (!texts.has(text)) nextPiece();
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
  const colours = await reply
    .locator('pre span')
    .evaluateAll((spans) => spans.map((span) => getComputedStyle(span).color));
  expect(new Set(colours).size).toBeGreaterThan(2);
  await reply.locator('pre').hover();
  await button(page, 'Copy code').click();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(CODE);

  // Fields for Markdown on the web would prefer formatted text.
  await button(page, 'Copy message').click();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(REPLY);
  const types = await page.evaluate(async () => (await navigator.clipboard.read()).map((item) => item.types));
  expect(types).toEqual([['text/plain']]);

  const [session] = app.sessions();
  expect(session?.messages.map(({ role, content }) => [role, content])).toEqual([
    ['user', 'Show me something'],
    ['assistant', REPLY],
  ]);
});

it('keeps a long path in a table inside its column, figures on one line, and long text in a readable column', async () => {
  const file = `src/${'components/'.repeat(8)}Button.tsx`;
  const row = `| 1. **${file}** | +120 −34 | € 1 234,50 | ${'What has changed in this file. '.repeat(9)}|`;
  const { page } = await startShared({
    prompts: [[{ say: `| ${file} | Lines | Price | Change |\n|---|---|---|---|\n${row}\n\nThat is all.` }]],
  });
  await send(page, 'Which files have changed?');
  await page.getByText('That is all.').waitFor();
  await turnEnded(page);
  await page.setViewportSize({ width: 700, height: 800 });
  const cells = page.getByRole('table').locator('th, td');
  const widths = await cells.evaluateAll((all) => all.map((cell) => cell.scrollWidth - cell.clientWidth));
  expect(widths).toEqual(Array(8).fill(0));
  const lines = await cells.evaluateAll((all) =>
    all.map((cell) => {
      const text = document.createRange();
      text.selectNodeContents(cell);
      return new Set([...text.getClientRects()].map(({ top }) => top)).size;
    }),
  );
  expect(lines.slice(5, 7)).toEqual([1, 1]);
  // There are 54 words.
  expect(lines[7]).toBeLessThan(30);
});

it("shows the agent's work in order and with its duration, and collapses it at the end", async () => {
  const written = gateIn(dir());
  const tool = (name: string, lasts: object) => ({
    tool: { name, kind: 'read' as const, input: { path: `${name}.txt` }, ...lasts },
  });
  const app = await startShared({
    prompts: [
      [
        { think: 'Which file was it?' },
        { say: 'I look.' },
        tool('read', { ms: 600 }),
        tool('write', { gate: written.file }),
        { say: 'Found it.' },
      ],
    ],
  });
  const { page } = app;
  await send(page, 'Look it up');
  await page.getByText('write.txt').waitFor();
  await page.getByText(/^[1-9]\d?s$/).waitFor();
  const text = await page.getByRole('region', { name: 'Conversation' }).innerText();
  const order = ['Look it up', 'Thought', 'I look.', 'Read', 'read.txt', 'Writing', 'write.txt'].map((part) =>
    text.indexOf(part),
  );
  expect(order).toEqual(order.filter((at) => at >= 0).sort((a, b) => a - b));

  written.open();
  await turnEnded(page);
  const run = button(page, /^Worked/);
  await page.getByText('read.txt').waitFor({ state: 'detached' });
  await run.click();
  await page.getByText('read.txt').waitFor();
});

it('asks before a command runs, shows its output immediately, and can ask twice at the same time', async () => {
  const gate = gateIn(dir());
  const app = await startShared({
    prompts: [[{ run: `echo started && ${gate.command} && echo done` }, { say: 'The command has run.' }]],
  });
  const { page } = app;
  await send(page, 'Run it');
  await page.getByText('requests permission').waitFor();
  expect(await page.getByText('started', { exact: true }).count()).toBe(0);
  await button(page, 'Allow once').click();
  await page.getByText('started', { exact: true }).waitFor();
  expect(await page.getByText('The command has run.').count()).toBe(0);
  gate.open();
  await page.getByText('The command has run.').waitFor();
  await turnEnded(page);

  // The answered card is gone, and the next keys go into the prompt, where the command appears as a chip.
  await page.keyboard.type('/script two permissions');
  expect(await promptField(page).textContent()).toBe('script two permissions');
  await page.keyboard.press('Enter');
  for (const command of ['echo first', 'echo second']) {
    await page.locator('section', { hasText: 'requests permission' }).filter({ hasText: command }).waitFor();
    await button(page, 'Allow once').click();
  }
  await page.getByText('Allowed: 2 of 2.').waitFor();
});

it('keeps the visible text in place while a long reply streams, and returns to its end', async () => {
  const [scrolled, returned] = [gateIn(dir()), gateIn(dir())];
  const text = markdown(12_000);
  const part = (from: number, to?: number) => ({ say: text.slice(from, to), delayMs: 8 });
  const app = await startShared({
    prompts: [[part(0, 4000), { gate: scrolled.file }, part(4000, 10_000), { gate: returned.file }, part(10_000)]],
  });
  const { page } = app;
  await send(page, 'Tell me much');
  await page.getByRole('heading', { name: /^5\./ }).waitFor();
  const conversation = page.getByRole('region', { name: 'Conversation' });
  const fromEnd = () =>
    conversation.evaluate((element) => element.scrollHeight - element.clientHeight - element.scrollTop);
  await conversation.hover();
  await page.mouse.wheel(0, -600);
  await expect.poll(fromEnd).toBeGreaterThan(500);
  await page.exposeFunction('streamOn', scrolled.open);
  const moved = await page.evaluate(async () => {
    const { streamOn } = globalThis as unknown as { streamOn(): void };
    const scroller = document.querySelector('[data-chat-scroller]')!;
    const { left, top, width } = scroller.getBoundingClientRect();
    const read = document.elementFromPoint(left + width / 2, top + 100)!;
    const before = { place: read.getBoundingClientRect().top, height: scroller.scrollHeight };
    let far = 0;
    streamOn();
    while (scroller.scrollHeight < before.height + 1500) {
      await new Promise(requestAnimationFrame);
      far = Math.max(far, Math.abs(read.getBoundingClientRect().top - before.place));
    }
    return far;
  });
  expect(moved).toBeLessThan(1);

  await button(page, 'Scroll to bottom').click();
  await expect.poll(fromEnd).toBeLessThan(100);
  returned.open();
  await turnEnded(page);
  await expect.poll(fromEnd).toBeLessThan(2);
});

it('keeps the text in place when the window changes its width', async () => {
  const { page } = await startShared({ prompts: [[{ say: markdown(12_000) }]] });
  await send(page, 'Tell me much');
  await turnEnded(page);
  const heading = page.getByRole('heading', { name: /^5\./ });
  const conversation = page.getByRole('region', { name: 'Conversation' });
  await conversation.evaluate(
    (scroller, target) =>
      new Promise((resolve) => {
        scroller.addEventListener('scrollend', resolve, { once: true });
        target!.scrollIntoView();
      }),
    await heading.elementHandle(),
  );
  const place = async () => (await heading.boundingBox())!.y - (await conversation.boundingBox())!.y;
  const before = await place();
  for (const width of [640, 1280]) {
    await page.setViewportSize({ width, height: 800 });
    await expect.poll(place).toBeCloseTo(before, 0);
  }
});

it('scrolls to buttons, headings and footnotes below the pinned prompt, and stays there while the composer grows', async () => {
  const list = Array.from({ length: 30 }, (_, index) => `- [page ${index}](https://example.com/${index})\n`).join('');
  const reply = `A note[^1] and [more](#more).\n\n${list}\n## More\n\n${markdown(3000)}\n\n[^1]: This one.`;
  const { page } = await startShared({ prompts: [[{ say: reply }]] });
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await send(page, 'Which pages?\n\nList them\n\none\n\nby\n\none');
  await turnEnded(page);
  const link = (name: string) => page.getByRole('link', { name, exact: true });
  const isVisible = (target: Locator) =>
    target.evaluate((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
    });

  await link('more').click();
  expect(await isVisible(page.getByRole('heading', { name: 'More' }))).toBe(true);
  await link('page 29').focus();
  for (let index = 28; index >= 0; index--) {
    await page.keyboard.press('Shift+Tab');
    expect(await isVisible(link(`page ${index}`).and(page.locator(':focus')))).toBe(true);
  }

  await button(page, 'Scroll to bottom').click();
  await link('Back to reference 1').hover();
  // The browser also scrolls to the end of a selection, but a pinned prompt is already visible.
  const words = (await page.getByRole('paragraph').filter({ hasText: 'Which pages?' }).boundingBox())!;
  await page.mouse.move(words.x + 1, words.y + 5);
  await page.mouse.down();
  await page.mouse.move(words.x + 50, words.y + 5, { steps: 5 });
  await page.mouse.up();
  expect(await page.evaluate(() => getSelection()!.isCollapsed)).toBe(false);
  expect(await isVisible(link('Back to reference 1'))).toBe(true);

  await link('Back to reference 1').click();
  expect(await isVisible(link('1'))).toBe(true);
  const { y } = (await link('1').boundingBox())!;
  const composer = (await promptField(page).boundingBox())!;
  await promptField(page).fill('one\ntwo\nthree\nfour');
  await expect.poll(async () => (await promptField(page).boundingBox())!.height).toBeGreaterThan(composer.height);
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))));
  expect((await link('1').boundingBox())!.y).toBe(y);

  // In a small window, or at 200% zoom, most of the reply remains visible.
  await promptField(page).fill('');
  await page.setViewportSize({ width: 700, height: 450 });
  const prompt = (await messages(page).first().boundingBox())!;
  const view = (await page.getByRole('region', { name: 'Conversation' }).boundingBox())!;
  expect(prompt.height).toBeLessThan(view.height / 2);
});

it('keeps exactly the selected text when the words of a streaming reply have faded in', async () => {
  const [seen, selected] = [gateIn(dir()), gateIn(dir())];
  const rest = [{ say: '\n\nOne two.\n\nThree' }, { gate: selected.file }, { say: ' four.' }];
  const { page } = await startShared({ prompts: [[{ say: 'Results:' }, { gate: seen.file }, ...rest]] });
  await send(page, 'Which results?');
  // Only words that are added to a visible reply fade in.
  await page.getByText('Results:').waitFor();
  seen.open();
  await page.getByText('Three').waitFor();
  const paragraph = page.getByRole('paragraph').filter({ hasText: 'One two.' });
  await paragraph.evaluate((element) => {
    const words = element.querySelectorAll('span');
    getSelection()!.setBaseAndExtent(words[0]!.firstChild!, 0, words[1]!.firstChild!, 4);
  });
  selected.open();
  await turnEnded(page);
  expect(await paragraph.locator('span').count()).toBe(0);
  expect(await page.evaluate(() => String(getSelection()))).toBe('One two.');
});

it("keeps the selected text in a command's output while the command prints more", async () => {
  const [selected, seen] = [gateIn(dir()), gateIn(dir())];
  const run = `echo started && ${selected.command} && echo more && ${seen.command}`;
  const { page } = await startShared({ prompts: [[{ run }]] });
  await send(page, 'Run it');
  await button(page, 'Allow once').click();
  const output = page.getByText('started', { exact: true });
  await output.evaluate(({ firstChild }) => getSelection()!.setBaseAndExtent(firstChild!, 0, firstChild!, 5));
  selected.open();
  await page.getByText('started more').waitFor();
  expect(await page.evaluate(() => String(getSelection()))).toBe('start');
  seen.open();
  await turnEnded(page);
});

it('selects no buttons together with the text, because a middle click would paste their names', async () => {
  const { page } = await startShared({ prompts: [[{ say: 'First reply.' }], [{ say: 'Second reply.' }]] });
  for (const prompt of ['One', 'Two']) {
    await send(page, prompt);
    await turnEnded(page);
  }
  /** Returns the selected text and the number of visible buttons in the selection. */
  const selected = () =>
    page.evaluate(() => {
      const selection = getSelection()!;
      const buttons = [...document.querySelectorAll('button')].filter(
        (element) => selection.containsNode(element, true) && element.checkVisibility({ visibilityProperty: true }),
      );
      return [selection.toString().trim(), buttons.length];
    });
  await page.getByText('Second reply.').click({ clickCount: 3 });
  expect(await selected()).toEqual(['Second reply.', 0]);

  const start = (await page.getByText('First reply.').boundingBox())!;
  const end = (await page.getByText('Second reply.').boundingBox())!;
  await page.mouse.move(start.x, start.y + start.height / 2);
  await page.mouse.down();
  await page.mouse.move(end.x + end.width, end.y + end.height / 2, { steps: 5 });
  const all = ['First reply.\n\nTwo\n\nSecond reply.', 0];
  await expect.poll(selected).toEqual(all);
  await page.mouse.up();

  await page.getByText('First reply.').evaluate((text) => getSelection()!.collapse(text, 0));
  await page.keyboard.down('Shift');
  await page.mouse.move(end.x + end.width, end.y + end.height / 2);
  await page.mouse.down();
  expect(await selected()).toEqual(all);
  await page.mouse.up();
  await page.keyboard.up('Shift');
});

it('shows the diff of a running edit even after a reload, and copies its lines unchanged', async () => {
  const newText = 'one\n\n\n  two';
  const diffs = [{ path: 'a.ts', newText }];
  const { page } = await startShared({
    prompts: [[{ tool: { name: 'edit', kind: 'edit', diffs, gate: gateIn(dir()).file } }]],
  });
  await send(page, 'Edit it');
  const header = button(page, /^Editing.*\+4/);
  await header.waitFor();
  await page.reload();
  await header.click();

  await page
    .getByRole('group', { name: 'Changes in a.ts' })
    .evaluate((rows) => getSelection()!.selectAllChildren(rows));
  await page.keyboard.press('ControlOrMeta+c');
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(newText);
});
