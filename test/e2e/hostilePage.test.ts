// A previewed page is code that nobody has checked. This one tries whatever it can, in a chat, whose folder is the home.
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { send, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();

const ITS_WORKER = `
  const statusOf = async (url) => (await fetch(url)).status;
  Promise.all(['a.txt', '../.ssh/key'].map(statusOf)).then(postMessage);
`;

/** What it found out stands in its address, which the panel shows. */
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

it('gives a previewed page nothing but its own files, and lets it go nowhere by itself', async () => {
  const home = path.join(dir(), 'home');
  for (const folder of ['.ssh', 'site']) mkdirSync(path.join(home, folder), { recursive: true });
  writeFileSync(path.join(home, '.ssh/key'), 'secret');
  writeFileSync(path.join(home, 'site/a.txt'), 'mine');
  writeFileSync(path.join(dir(), 'outside'), 'secret');
  symlinkSync(path.join(dir(), 'outside'), path.join(home, 'site/link'));
  writeFileSync(path.join(home, 'site/worker.js'), ITS_WORKER);
  writeFileSync(path.join(home, 'page.html'), HOSTILE_PAGE);

  const { page, opened } = await start({ prompts: [[{ say: 'See `page.html`.' }]] });
  await send(page, 'Hello');
  await turnEnded(page);
  await page.getByRole('link', { name: 'page.html' }).click();
  await page.getByText('#undefined,200,403,403,403,failed,403,403,403,403,true,200,403').waitFor();
  expect(opened()).toEqual([]);
});
