// Tests images and files in a prompt: their names, what the agent receives, and what the conversation shows.
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { beginChats, button, messages, promptField, send, tabs, turnEnded, useChats } from './conversation';

const { dir, start, startShared } = useChats();

/** Pastes a picture with a single colour and returns its bytes. */
async function pasteImage(page: Page, colour: string): Promise<Buffer> {
  const bytes = await promptField(page).evaluate(async (field, fill) => {
    const canvas = new OffscreenCanvas(64, 48);
    Object.assign(canvas.getContext('2d')!, { fillStyle: fill }).fillRect(0, 0, 64, 48);
    const blob = await canvas.convertToBlob();
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([blob], `${fill}.png`, { type: blob.type }));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    return [...new Uint8Array(await blob.arrayBuffer())];
  }, colour);
  return Buffer.from(bytes);
}

/** Returns the plain and the HTML text that copying the first prompt puts on the clipboard. */
const copyPrompt = (page: Page) =>
  messages(page)
    .first()
    .evaluate((row) => {
      getSelection()!.selectAllChildren(row);
      const clipboardData = new DataTransfer();
      row.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }));
      const html = new DOMParser().parseFromString(clipboardData.getData('text/html'), 'text/html');
      return [clipboardData.getData('text/plain').trim(), html.body.textContent.trim()];
    });

it('numbers pasted images the same way in the composer, for the agent and in the conversation', async () => {
  const first = await start();
  await promptField(first.page).click();
  const pictures: Buffer[] = [];
  for (const [words, colour] of Object.entries({ Compare: 'red', the: 'green', with: 'blue' })) {
    await first.page.keyboard.type(words);
    pictures.push(await pasteImage(first.page, colour));
    await button(first.page, `Image ${pictures.length}: ${colour}.png`).waitFor();
  }
  await first.page.keyboard.type('please');
  await button(first.page, 'Remove red.png').click();
  await button(first.page, 'Image #2: blue.png').waitFor();
  await button(first.page, 'Image 2: blue.png').waitFor();
  await first.page.keyboard.press('Enter');
  const sentence = 'Compare the Image #1 with Image #2 please';
  await expect.poll(first.prompts).toEqual([sentence]);
  const blocks = first.received().find(({ method }) => method === 'session/prompt')!.params!.prompt!;
  expect(blocks.slice(1).map(({ data }) => data)).toEqual(pictures.slice(1).map((bytes) => bytes.toString('base64')));
  await first.page.getByText('You wrote').waitFor();
  await turnEnded(first.page);
  expect(await copyPrompt(first.page)).toEqual([sentence, sentence]);
  await first.quit();

  const blobs = path.join(first.dataDir, 'attachments');
  const green = createHash('sha256').update(pictures[1]!).digest('hex');
  for (const name of readdirSync(blobs)) if (name.startsWith(green)) rmSync(path.join(blobs, name));
  const { page } = await start();
  await page.getByRole('img', { name: 'green.png missing' }).waitFor();
  await button(page, 'Image 2: blue.png').click();
  const picture = page.getByRole('dialog', { name: 'blue.png' }).getByAltText('blue.png');
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(64);
});

it('lets the user place the caret before a picture at the start of a line', async () => {
  const { page } = await startShared();
  const lines = () => promptField(page).innerText();
  await promptField(page).click();
  await page.keyboard.type('Above');
  await page.keyboard.press('Shift+Enter');
  await pasteImage(page, 'red');
  await button(page, 'Image 1: red.png').waitFor();
  await page.keyboard.type('it');
  for (const way of ['Home', 'Control+Home ArrowDown', 'End Control+ArrowLeft Control+ArrowLeft']) {
    for (const key of way.split(' ')) await page.keyboard.press(key);
    await page.keyboard.type('+');
    expect(await lines(), way).toMatch(/^Above\n\+/);
    await page.keyboard.press('Backspace');
  }
  // One key press leads to the line above, and another one back.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type('!');
  expect(await lines()).toMatch(/^Above!\n/);
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Shift+End');
  await page.keyboard.type('Below');
  expect(await lines()).toBe('Above!\nBelow');
});

it('keeps Home and End in their line if the prompt begins with a picture', async () => {
  const { page } = await startShared();
  const press = async (keys: string) => {
    for (const key of keys.split(' ')) await page.keyboard.press(key);
  };
  await promptField(page).click();
  await pasteImage(page, 'red');
  await button(page, 'Image 1: red.png').waitFor();
  await page.keyboard.type('one');
  await press('Shift+Enter');
  await page.keyboard.type('two');
  await press('Home');
  await page.keyboard.type('+');
  await press('Control+Home End');
  await page.keyboard.type('!');
  expect(await promptField(page).textContent()).toBe('Image #1 one!+two');
  await press('Control+Home Shift+End Delete');
  expect(await promptField(page).textContent()).toBe('+two');
});

it('shows an attached file until its own button removes it', async () => {
  const { page } = await startShared();
  await beginChats(page, 'Other', 'Work');
  const field = promptField(page);
  await page.keyboard.type('Read');
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Hi') });
  await expect.poll(() => field.textContent()).toBe('Readnotes.txt');
  await page.keyboard.press('Backspace');
  await page.keyboard.press('Backspace');
  await expect.poll(() => field.textContent()).toBe('Reanotes.txt');
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.press('Delete');
  await page.keyboard.type('See');
  await expect.poll(() => field.textContent()).toBe('Seenotes.txt');
  // A click on the file returns to the text, and doesn't move the caret into the file.
  await field.blur();
  await field.getByText('notes.txt').click();
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('this');
  await expect.poll(() => field.innerText()).toMatch(/^See\nthis/);
  await tabs(page).filter({ hasText: 'Other' }).click();
  await expect.poll(() => field.textContent()).toBe('');
  await tabs(page).filter({ hasText: 'Work' }).click();
  // Pressing the button doesn't scroll to the caret, because the click would then miss the button.
  for (let line = 0; line < 20; line++) await page.keyboard.press('Shift+Enter');
  await field.evaluate((element) => element.scrollTo(0, 0));
  await button(page, 'Remove notes.txt').click();
  await page.keyboard.type('!');
  await expect.poll(() => field.textContent()).toBe('Seethis!');
});

it('queues a steer with an attached file, and sends both with the next turn', async () => {
  const gate = gateIn(dir());
  const { page, prompts } = await startShared({ prompts: [[{ say: 'Working' }, { gate: gate.file }]] });
  await send(page, 'Begin');
  await messages(page).getByText('Working').waitFor();
  const [picker] = await Promise.all([page.waitForEvent('filechooser'), button(page, 'Attach files').click()]);
  await picker.setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Hi') });
  await button(page, 'Remove notes.txt').waitFor();
  await page.keyboard.type('Read it');
  await page.keyboard.press('ControlOrMeta+Enter');
  await page.getByText("Attachments can't be added to a running turn, so this message was queued.").waitFor();
  gate.open();
  await expect.poll(prompts).toEqual(['Begin', 'Read it\n<attachment path="notes.txt">Hi</attachment>']);
});

it('keeps the pictures of an unsent prompt after a reload, in a new chat and in an existing one', async () => {
  const app = await startShared();
  const { page } = app;
  for (const [sent, colour] of ['red', 'blue'].entries()) {
    await promptField(page).click();
    await page.keyboard.type('Look at ');
    await pasteImage(page, colour);
    await button(page, `Image 1: ${colour}.png`).waitFor();
    await page.reload();
    await button(page, `Image 1: ${colour}.png`).waitFor();
    await promptField(page).press('Enter');
    await expect.poll(() => app.prompts().length).toBe(sent + 1);
    await turnEnded(page);
    const blocks = app.received().findLast(({ method }) => method === 'session/prompt')!.params!.prompt!;
    expect(blocks.map(({ type }) => type)).toEqual(['text', 'image']);
  }
  await page.reload();
  await page.getByText('You wrote').first().waitFor();
  expect(await button(page, 'Remove blue.png').count()).toBe(0);
});

it('attaches a file that the user was still choosing when the session appeared', async () => {
  const { page } = await startShared();
  await promptField(page).fill('First');
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), button(page, 'Attach files').click()]);
  await promptField(page).press('Enter');
  await turnEnded(page);
  await chooser.setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Hi') });
  await button(page, 'Remove notes.txt').waitFor();
});

it('sends files that were picked, pasted and dropped, and refuses one that is too large', async () => {
  const app = await startShared();
  const { page } = app;
  const file = (name: string, data: Buffer | string) => {
    const target = path.join(dir(), name);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, data);
    return target;
  };
  await send(page, 'First');
  await turnEnded(page);
  await promptField(page).fill('Look at these');
  const attached = (name: string) => button(page, `Remove ${name}`).waitFor();

  await page.locator('input[type=file]').setInputFiles(file('notes.txt', 'Some notes'));
  await attached('notes.txt');
  const picture = await pasteImage(page, 'red');
  await attached('red.png');

  const { x, y } = (await promptField(page).boundingBox())!;
  const cdp = await page.context().newCDPSession(page);
  const drop = async (...files: string[]) => {
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await cdp.send('Input.dispatchDragEvent', { type, x: x + 9, y: y + 9, data });
  };
  await drop(file('folder/plan.md', '# Plan'));
  await attached('plan.md');
  await page.keyboard.type('please');
  await drop(file('poster.png', Buffer.concat([picture, Buffer.alloc(25 * 1024 * 1024)])));
  await page.getByText('Image is too large').waitFor();
  expect(await promptField(page).textContent()).toBe('Look at thesenotes.txt Image #1 plan.mdplease');

  await promptField(page).press('Enter');
  await messages(page).getByRole('button', { name: 'Image #1: red.png' }).waitFor();
  await expect.poll(app.prompts).toHaveLength(2);
  const blocks = app.received().at(-1)!.params!.prompt!;
  expect(blocks.find(({ type }) => type === 'image')?.data).toBe(picture.toString('base64'));
  const text = blocks.map((block) => String(block.text)).join('\n');
  expect(text).toContain('Some notes');
  expect(text).toContain(path.join(dir(), 'folder/plan.md'));
});
