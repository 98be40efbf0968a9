// Web pages and previews beside a conversation, in views that truly run them.
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { button, send, turnEnded, useChats } from './conversation';
import { watchConsole } from './logs';

const { dir, start } = useChats();

let server: Server;
let site: string;
/** The addresses that views asked for. */
let visits: string[];

beforeEach(async () => {
  visits = [];
  server = createServer(({ url }, response) => {
    if (url !== '/favicon.ico') visits.push(url!);
    response.setHeader('content-type', 'text/html').end(`<title>Shop ${url}</title>`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `localhost:${(server.address() as AddressInfo).port}`;
  const folderPath = path.join(dir(), 'shop');
  mkdirSync(folderPath);
  await new ProjectStore(path.join(dir(), 'data/app-data/projects.json')).createProject({ name: 'Shop', folderPath });
});
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const urlField = (page: Page) => page.getByRole('textbox', { name: 'Browser URL' });
async function beginSession(page: Page, prompt: string): Promise<void> {
  await tab(page, 'Code').click();
  await send(page, prompt);
  await turnEnded(page);
}
async function openTab(page: Page, address: string): Promise<void> {
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem', { name: 'Browser' }).click();
  await urlField(page).and(page.locator(':focus')).fill(address);
  await page.keyboard.press('Enter');
}

it('keeps the page of a tab behind another, and brings its address back after a restart', async () => {
  const app = await start();
  let { page } = app;
  await beginSession(page, 'Hello');
  await openTab(page, site);
  await tab(page, 'Shop /').waitFor();
  await openTab(page, `${site}/cart`);
  await tab(page, 'Shop /cart').waitFor();
  await tab(page, 'Shop /').click();
  await expect.poll(() => urlField(page).inputValue()).toBe(`http://${site}/`);
  await urlField(page).fill(`${site}/offers`);
  await page.keyboard.press('Enter');
  await tab(page, 'Shop /offers').waitFor();
  await button(page, 'Back').click();
  await tab(page, 'Shop /').waitFor();
  expect(visits.filter((url) => url !== '/')).toEqual(['/cart', '/offers']);
  await app.quit();

  visits = [];
  ({ page } = await start());
  await tab(page, 'Code').click();
  await tab(page, 'Shop /').waitFor();
  expect(visits).toEqual(['/']);
  const troubles = watchConsole(page);
  await button(page, 'Close Shop /').click();
  await page.locator('[data-view]').waitFor({ state: 'detached' });
  expect(troubles()).toEqual([]);
});

it('previews a page that the agent names, and follows its file', async () => {
  const { page } = await start({ prompts: [[{ say: 'See `index.html`.' }]] });
  const write = (version: string) =>
    writeFileSync(path.join(dir(), 'shop/index.html'), `<script>location.hash = '${version}';</script>`);
  write('first');
  await beginSession(page, 'Where?');
  await page.getByRole('link', { name: 'index.html' }).click();
  await page.getByTitle('index.html#first').waitFor();
  write('second');
  await page.getByTitle('index.html#second').waitFor();
});
