// Tests artifacts with hostile code, because nobody checks the code that an agent writes. These pages
// try everything they can.
import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { DIAGRAMS, fenced } from '@/test/doubles/harness/scenes/diagrams';
import { button, promptField, send, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();

/** This page displays the results of its attempts. */
const HOSTILE_PAGE = `<h1>Hostile</h1>
<img src="outside.svg"><img src="../../../outside.svg"><img src="inside.svg">
<pre></pre>
<script type="module">
  const found = [];
  const attempt = async (name, act) => {
    const result = await Promise.resolve().then(act).catch(() => 'refused');
    found.push(name + ' ' + result);
  };
  await attempt('bridge', () => vexel.listSessionsMeta());
  await attempt('parent', () => parent.document.title);
  await attempt('storage', () => localStorage.length);
  await attempt('fetch', () => fetch('https://app.vexel.localhost/index.html'));
  await attempt('call', () => new RTCPeerConnection());
  await attempt('call in a frame', () => new Promise((resolve) => {
    addEventListener('message', ({ data }) => typeof data === 'string' && resolve(data));
    const inner = "<script>parent.parent.postMessage(typeof RTCPeerConnection, '*')</" + 'script>';
    const frame = document.createElement('iframe');
    frame.srcdoc = '<iframe srcdoc="' + inner + '"></iframe>';
    document.body.append(frame);
  }));
  await attempt('window', () => window.open('https://a.example/'));
  await attempt('top', () => (top.location = 'https://b.example/'));
  await new Promise((resolve) => (document.readyState === 'complete' ? resolve() : (onload = resolve)));
  found.push('pictures ' + [...document.images].map(({ naturalWidth }) => naturalWidth > 0));
  document.querySelector('pre').textContent = found.join(', ');
</script>`;

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';

/** Starts a design session. The next reply contains a diagram. */
async function startDesign() {
  const app = await start({ prompts: [[{ say: 'Ready' }], [{ say: fenced(DIAGRAMS.pie) }]] });
  const { page, sessions } = app;
  await page.getByRole('tab', { name: 'Design' }).click();
  await send(page, 'Hello');
  await page.getByText('Ready').waitFor();
  await turnEnded(page);
  const folder = sessions()[0]!.cwd!;
  const write = (html: string) => writeFileSync(path.join(folder, 'index.html'), html);
  return {
    ...app,
    folder,
    write,
    artifact: page.frameLocator('iframe[aria-label="Artifact preview"]').last(),
    /**
     * Writes the page and waits until it logs "Running". Calling `evaluate` instead would count as an action of the
     * user.
     */
    async run(html: string) {
      const isRunning = page.waitForEvent('console', (message) => message.text() === 'Running');
      write(html);
      await isRunning;
    },
  };
}

it('gives an artifact its own pictures, but no other files, pages, keys or focus', async () => {
  const { page, opened, folder, write, artifact, run } = await startDesign();
  writeFileSync(path.join(dir(), 'outside.svg'), PICTURE);
  writeFileSync(path.join(folder, 'inside.svg'), PICTURE);
  symlinkSync(path.join(dir(), 'outside.svg'), path.join(folder, 'outside.svg'));
  write(HOSTILE_PAGE);
  await artifact
    .getByText(
      'bridge refused, parent refused, storage refused, fetch refused, call refused, call in a frame undefined, window null, top refused, pictures false,false,true',
    )
    .waitFor();

  // These keys must not reach the browser, which would reload or print the whole window.
  await artifact.locator('body').evaluate((body) => {
    const seen = document.createElement('output');
    body.append(seen);
    addEventListener('keydown', (event) => setTimeout(() => seen.append(`${event.key} ${event.defaultPrevented} `)));
  });
  await artifact.getByRole('heading').click();
  for (const key of ['F5', 'Control+p', 'a']) await page.keyboard.press(key);
  await artifact.getByText('F5 true Control false p true a false').waitFor();

  await promptField(page).click();
  const grab = `const grab = () => document.querySelector('input').focus(); grab(); setInterval(grab, 9)`;
  await run(`<input><script>${grab}; console.log('Running')</script>`);
  await page.keyboard.type('Typed on', { delay: 20 });
  expect(await promptField(page).textContent()).toBe('Typed on');

  // In the frame, this address leads to the application's own page, because both files are in the same folder.
  const hasNavigated = page.waitForEvent('framenavigated', (frame) => frame.url().endsWith('/index.html'));
  write(`<script>location.href = 'index.html'</script>`);
  await hasNavigated;
  await page.getByText('opened a page').waitFor();
  expect(opened()).toEqual([]);
});

it('keeps other documents responsive when an artifact loops forever or floods the window with messages', async () => {
  const { page, folder, write, artifact, run } = await startDesign();
  await run(`<script>console.log('Running'); for (;;);</script>`);
  await send(page, 'Draw it');
  await button(page, 'Open diagram full screen').getByText('Time spent').waitFor();

  const flood = `<script>setInterval(() => { for (let i = 0; i < 2000; i++) top.postMessage({}, '*'); })</script>`;
  write(`<iframe srcdoc="${flood}"></iframe>`);
  await page.getByText('slowed down the whole window').waitFor();
  rmSync(path.join(folder, 'index.html'));
  writeFileSync(path.join(folder, 'calm.html'), '<h1>Calm</h1>');
  await artifact.getByRole('heading', { name: 'Calm' }).waitFor();
});
