// Keys go where the user expects them: into the composer after a click elsewhere, and never away from another field.
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { button, messages, promptField, send, tabs, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();

const hasFocus = (page: Page) => promptField(page).and(page.locator(':focus')).waitFor();

async function typeOn(page: Page, text: string): Promise<string | null> {
  await hasFocus(page);
  await page.keyboard.type(text);
  return promptField(page).textContent();
}

it('goes on in the composer after a model was picked or a chat opened with the pointer', async () => {
  const { page } = await start();
  await send(page, 'First');
  await messages(page).nth(1).waitFor();
  await turnEnded(page);
  await typeOn(page, 'one three');
  for (const _letter of ' three') await page.keyboard.press('ArrowLeft');
  await page.getByTitle(/^Model: /).click();
  await page.getByRole('menuitem').last().click();
  expect(await typeOn(page, ' two')).toBe('one two three');

  await button(page, 'New chat').dblclick();
  expect(await typeOn(page, 'Second')).toBe('Second');
  await page.getByRole('tab', { name: 'First' }).click();
  expect(await typeOn(page, ' four')).toBe('one two three four');

  await button(page, 'New chat').click();
  await button(page, 'Saved sessions').click();
  await button(page, 'Open First').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await typeOn(page, ' five')).toBe('one two three four five');
});

it('marks a chat whose prompt came back, and leaves the focus with a name that is being typed', async () => {
  const error = { code: -32603, message: 'No room' };
  const gate = gateIn(dir());
  const { page } = await start({ methods: { 'session/new': { gate: gate.file, error } } });
  await send(page, 'Refused');
  await tabs(page).hover();
  await button(page, /^Rename/).click();
  await page.keyboard.type('A new');
  gate.open();
  await promptField(page).getByText('Refused').waitFor();
  await page.keyboard.type(' name');
  await page.keyboard.press('Enter');
  await page
    .getByRole('tab', { name: 'A new name' })
    .getByRole('img', { name: /^Recovered draft/ })
    .waitFor();
  expect(await promptField(page).textContent()).toBe('Refused');
});
