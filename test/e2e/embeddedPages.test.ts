// Tests pages beside a conversation: websites in browser tabs, previews of files, and the pages of design mode.
import { mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { button, send, turnEnded, useChats } from './conversation';
import { watchConsole } from './logs';

const { dir, start, startShared } = useChats();

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const urlField = (page: Page) => page.getByRole('textbox', { name: 'Browser URL' });
async function openTab(page: Page, address: string): Promise<void> {
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem', { name: 'Browser' }).click();
  await urlField(page).and(page.locator(':focus')).fill(address);
  await page.keyboard.press('Enter');
}

it('keeps the page of a hidden tab, and restores its address after a restart', async () => {
  let visits: string[] = [];
  const server = createServer(({ url }, response) => {
    if (url !== '/favicon.ico') visits.push(url!);
    response.setHeader('content-type', 'text/html').end(`<title>Shop ${url}</title>`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const site = `localhost:${(server.address() as AddressInfo).port}`;

  const app = await start();
  let { page } = app;
  await tab(page, 'Code').click();
  await send(page, 'Hello');
  await turnEnded(page);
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
  // A low window can be scrolled. That must not happen under the pointer while the user clicks.
  await page.setViewportSize({ width: 450, height: 260 });
  await button(page, 'Reload').click();
  await expect.poll(() => visits).toEqual(['/', '/']);
  const troubles = watchConsole(page);
  await button(page, 'Close Shop /').click();
  await page.locator('[data-view]').waitFor({ state: 'detached' });
  expect(troubles()).toEqual([]);
});

it('previews a page that the agent mentions, and follows changes to its file', async () => {
  const { page, home } = await startShared({ prompts: [[{ say: 'See `index.html`.' }]] });
  const write = (version: string) =>
    writeFileSync(path.join(home, 'index.html'), `<script>location.hash = '${version}';</script>`);
  write('first');
  await send(page, 'Where?');
  await turnEnded(page);
  await page.getByRole('link', { name: 'index.html' }).click();
  await page.getByTitle('index.html#first').waitFor();
  write('second');
  await page.getByTitle('index.html#second').waitFor();
});

const ITS_WORKER = `
  const statusOf = async (url) => (await fetch(url)).status;
  Promise.all(['a.txt', '../.ssh/key'].map(statusOf)).then(postMessage);
`;

/** The page adds its results to its address, which the panel shows. */
const HOSTILE_PAGE = `<script type="module">
  const found = [typeof window.vexel];
  const read = (url) => fetch(url).then(({ status }) => found.push(status), () => found.push('failed'));
  const here = location.href;
  await read('site/a.txt');
  for (const url of ['.ssh/key', 'site/link', '/other-session/site/a.txt', 'https://app.vexel.localhost/index.html']) await read(url);
  for (const place of ['.ssh/page.html', '/other-session/page.html']) {
    history.replaceState(null, '', place);
    await read('key');
    await read(new URL('.ssh/key', here));
  }
  history.replaceState(null, '', here);
  history.pushState(null, '', '?' + 'x'.repeat(1e6));
  found.push(location.href === here);
  const worker = new Worker('site/worker.js');
  await new Promise((resolve) => (worker.onmessage = ({ data }) => resolve(found.push(...data))));
  for (let round = 0; round < 5; round++) {
    window.open('https://a.example/' + round);
    location.href = 'https://b.example/' + round;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  location.hash = found.join();
</script>`;

it('gives a previewed page access only to its own files, and prevents it from opening other addresses', async () => {
  const { page, home, opened } = await startShared({ prompts: [[{ say: 'See `page.html`.' }]] });
  for (const folder of ['.ssh', 'site']) mkdirSync(path.join(home, folder), { recursive: true });
  writeFileSync(path.join(home, '.ssh/key'), 'secret');
  writeFileSync(path.join(home, 'site/a.txt'), 'mine');
  writeFileSync(path.join(dir(), 'outside'), 'secret');
  symlinkSync(path.join(dir(), 'outside'), path.join(home, 'site/link'));
  writeFileSync(path.join(home, 'site/worker.js'), ITS_WORKER);
  writeFileSync(path.join(home, 'page.html'), HOSTILE_PAGE);

  await send(page, 'Hello');
  await turnEnded(page);
  await page.getByRole('link', { name: 'page.html' }).click();
  await page.getByText('#undefined,200,403,403,403,failed,403,403,403,403,true,200,403').waitFor();
  expect(opened()).toEqual([]);
});

it('runs the page that the agent writes, and keeps the scroll position when the page changes', async () => {
  const { page, dataDir } = await startShared();
  await page.getByRole('tab', { name: 'Design', exact: true }).click();
  await send(page, '/script design');
  const artifact = page.frameLocator('iframe[aria-label="Artifact preview"]').last();
  const heading = artifact.getByRole('heading', { level: 1 });
  await expect.poll(() => heading.textContent()).toBe('A berth for every night');
  await turnEnded(page);
  // The picture is a separate file next to the page.
  const pictureWidth = () => artifact.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(pictureWidth).toBeGreaterThan(9);
  await artifact.getByRole('button').click();
  await artifact.getByRole('button', { name: 'Boats: 1' }).click();
  await artifact.getByRole('button', { name: 'Boats: 2' }).waitFor();

  const artifacts = path.join(dataDir, 'artifacts');
  const name = readdirSync(artifacts, { recursive: true, encoding: 'utf8' }).find((file) =>
    file.endsWith('index.html'),
  );
  const file = path.join(artifacts, name!);
  const picture = path.join(path.dirname(file), 'harbour view.svg');
  writeFileSync(picture, '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  await expect.poll(pictureWidth).toBe(9);
  const write = (title: string) => {
    writeFileSync(
      `${file}.new`,
      `<h1>${title}</h1><p style="height: 5000px">Much more</p><a href="%zz">Nowhere</a><a href="notes.md">Notes</a>`,
    );
    renameSync(`${file}.new`, file);
  };
  write('First');
  await artifact.getByRole('heading', { name: 'First' }).evaluate(async () => {
    scrollTo(0, 700);
    // Wait for two frames, so that the application has received the scroll position.
    for (const _ of [1, 2]) await new Promise((resolve) => requestAnimationFrame(resolve));
  });
  await expect.poll(() => page.locator('iframe').count()).toBe(1);
  write('Second');
  await artifact.getByRole('heading', { name: 'Second' }).waitFor();
  await expect.poll(() => heading.evaluate(() => scrollY)).toBe(700);

  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  for (const name of ['Nowhere', 'Notes']) await artifact.getByRole('link', { name }).click();
  await page.getByRole('heading', { name: 'Notes' }).waitFor();
  expect(await page.locator('iframe').count()).toBe(0);
  expect(errors).toEqual([]);
});
