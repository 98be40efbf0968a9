// Tests what the browser draws outside the page, which needs a display. All other tests run without one.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { button, promptField, send, turnEnded, useChats } from './conversation';
import { openDisplay, whyNoDisplay } from './display';

const { start } = useChats();

/** The field tells the server when it has the focus. */
const SITE = `<title>Travel</title><body style="margin: 0"><input type="date" autofocus onfocus="fetch('/focused')">`;

it('moves the focus to a slow page at a typed address, and opens its calendar next to the field', async ({ skip }) => {
  const obstacle = whyNoDisplay();
  if (obstacle) skip(obstacle);
  const requested: (string | undefined)[] = [];
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => (answer = resolve));
  const server = createServer(async ({ url }, response) => {
    requested.push(url);
    await isAnswered;
    response.setHeader('content-type', 'text/html').end(SITE);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });

  const display = await openDisplay();
  const { page, prompts } = await start({}, { display: display.name });
  await display.click(page.getByRole('tab', { name: 'Code', exact: true }));
  await send(page, 'Hello');
  await turnEnded(page);
  // The browser shows nothing of its own above the page, such as a warning about its arguments.
  expect(await page.evaluate(() => outerHeight - innerHeight)).toBe(0);
  await display.click(button(page, 'Open new tab'));
  await display.click(page.getByRole('menuitem', { name: 'Browser' }));
  const address = page.getByRole('textbox', { name: 'Browser URL' });
  await address.and(page.locator(':focus')).waitFor();
  await display.type(`localhost:${(server.address() as AddressInfo).port}`);
  await display.press('Return');
  // The user types a name and password too early.
  for (const key of ['a', 'Tab', 'b', 'Return']) await display.press(key);
  answer();
  await page.getByRole('tab', { name: 'Travel' }).waitFor();
  await page.locator('[data-view]:focus').waitFor({ state: 'attached' });
  await expect.poll(() => requested).toContain('/focused');
  expect([await promptField(page).textContent(), prompts()]).toEqual(['', ['Hello']]);

  // The field is at the top left of the page, which is below the address.
  const { x, y } = (await address.boundingBox())!;
  await display.point(x + 20, y + 120);
  const window = await display.windowAtPointer();
  await display.press('alt+Down');
  await expect.poll(display.windowAtPointer).not.toBe(window);
});

it('continues to receive what the user types after the page has crashed', async ({ skip }) => {
  const obstacle = whyNoDisplay();
  if (obstacle) skip(obstacle);
  const display = await openDisplay();
  const app = await start({}, { display: display.name });
  await display.click(promptField(app.page));
  await display.type('Hel');
  await expect.poll(() => promptField(app.page).textContent()).toBe('Hel');
  const crash = await app.page.context().newCDPSession(app.page);
  void crash.send('Page.crash').catch(() => {});
  await expect.poll(app.output).toContain('reloading renderer');
  const page = await app.attach();
  await promptField(page).and(page.locator(':focus')).waitFor();
  await display.type('lo');
  await expect.poll(() => promptField(page).textContent()).toBe('Hello');
});
