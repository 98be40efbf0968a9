// Tests the Code tab in the real window: sessions that continue while chats are on the screen, and
// the state after a reload.
import { spawnSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { gateIn } from '@/test/doubles/harness/gate';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import { WITHOUT_WATCHES } from './application';
import { canMount } from './deadFolder';
import { button, messages, promptField, replyTo, send, turnEnded, useChats } from './conversation';
import { openTerminal, terminalLines } from './workPanel';

const { dir, start } = useChats();

const switchMode = (page: Page, mode: string) => page.getByRole('tab', { name: mode, exact: true }).click();
const row = (page: Page, title: string) =>
  page.getByRole('navigation', { name: 'Sessions' }).getByTitle(title, { exact: true });
const lastMessage = (page: Page) => messages(page).last().textContent();

const dataDir = () => path.join(dir(), 'data', 'app-data');

/** Returns the ids of the sessions. */
async function storeSessions(titles: string[], folderPath = dir()): Promise<string[]> {
  const projects = new ProjectStore(path.join(dataDir(), 'projects.json'));
  const store = new SessionStore(path.join(dataDir(), 'sessions'), projects);
  await store.ensureDir();
  const { id: projectId } = await projects.createProject({ name: 'Shop', folderPath });
  const ids: string[] = [];
  for (const title of titles) {
    const session = await store.createSession({ scope: 'code', title, projectId });
    await store.save({ ...session, cwd: folderPath, messages: [{ role: 'user', content: `About ${title}` }] });
    ids.push(session.id);
  }
  return ids;
}

it('finishes a turn while a chat is on the screen, and shows all of it afterwards and after a reload', async () => {
  await storeSessions(['One', 'Two']);
  const [left, reloaded] = [gateIn(dir()), gateIn(dir())];
  const steps = [
    { say: 'Begun, ' },
    { gate: left.file },
    { say: 'gone on, ' },
    { gate: reloaded.file },
    { say: 'ended.' },
  ];
  const app = await start({ prompts: [steps] });
  let { page } = app;
  await switchMode(page, 'Code');
  await row(page, 'One').click();
  await page.getByText('About One').waitFor();
  await send(page, 'Work');
  await page.getByText('Begun,').waitFor();

  await switchMode(page, 'Chat');
  await send(page, 'Hello');
  left.open();
  await replyTo(page, 'Hello').waitFor();
  await switchMode(page, 'Code');
  await page.getByText('Begun, gone on,').waitFor();

  await page.reload();
  await page.getByText('Begun, gone on,').waitFor();
  await row(page, 'Two').click();
  await page.getByText('About Two').waitFor();
  reloaded.open();
  await row(page, 'One').click();
  await turnEnded(page);
  await expect.poll(() => lastMessage(page)).toContain('Begun, gone on, ended.');
  await switchMode(page, 'Chat');
  await replyTo(page, 'Hello').waitFor();
  await app.quit();

  ({ page } = await start());
  await switchMode(page, 'Code');
  await expect.poll(() => lastMessage(page)).toContain('Begun, gone on, ended.');
});

/** Draws its title only once, prints more than the application keeps, and then shows each input that it receives. */
const FULL_SCREEN_PROGRAM = `
  process.stdin.setRawMode(true);
  process.stdout.write('\\x1b[?1049h\\x1b[?1h\\x1b[?2004h\\x1b[HInputs');
  for (let count = 0; count <= 100_000; count++) process.stdout.write('\\x1b[2;1H' + count);
  process.stdin.on('data', (input) => process.stdout.write('\\x1b[3;1H\\x1b[K' + JSON.stringify(String(input))));
`;

it('continues at the end of the draft when the user returns to another project', async () => {
  await storeSessions([]);
  const { page } = await start();
  await switchMode(page, 'Code');
  await promptField(page).and(page.locator(':focus')).waitFor();
  for (const [project, text, draft] of [
    ['Shop', 'For the shop', 'For the shop'],
    ['Home', 'For home', 'For home'],
    ['Shop', ' too', 'For the shop too'],
  ]) {
    await button(page, /^Project: /).click();
    await page.getByRole('menuitem', { name: project }).click();
    await promptField(page).and(page.locator(':focus')).waitFor();
    await page.keyboard.type(text!);
    expect(await promptField(page).textContent()).toBe(draft);
  }
});

it('shows a full-screen program again after another session and after a reload, with the same keys', async () => {
  await storeSessions(['One', 'Two']);
  writeFileSync(path.join(dir(), 'program.cjs'), FULL_SCREEN_PROGRAM);
  const { page } = await start();
  await switchMode(page, 'Code');
  await row(page, 'One').click();
  await page.getByText('About One').waitFor();
  await openTerminal(page);
  await page.keyboard.type(`'${process.execPath}' program.cjs\n`);
  const firstLines = async () => (await terminalLines(page)).slice(0, 3);
  await expect.poll(firstLines).toEqual(['Inputs', '100000', '']);

  const lookElsewhere = async () => {
    await row(page, 'Two').click();
    await page.getByText('About Two').waitFor();
    await row(page, 'One').click();
  };
  const reload = () => page.reload();
  const input = page.getByRole('textbox', { name: 'Terminal input' });
  const paste = (text: string) =>
    input.evaluate((field, pasted) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', pasted);
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    }, text);
  for (const leaveAndReturn of [lookElsewhere, reload]) {
    await leaveAndReturn();
    await input.waitFor();
    await expect.poll(firstLines).toMatchObject(['Inputs', '100000', expect.anything()]);
    await input.press('ArrowUp');
    await expect.poll(firstLines).toContain(String.raw`"\u001bOA"`);
    await paste('one\ntwo');
    await expect.poll(firstLines).toContain(String.raw`"\u001b[200~one\rtwo\u001b[201~"`);
  }
});

it('keeps names, pins, the archive and collapsed projects after a restart', async () => {
  await storeSessions(['One', 'Two', 'Three']);
  const app = await start();
  let { page } = app;
  const list = (name: string) => page.getByRole('list', { name, exact: true }).getByRole('listitem').allTextContents();
  const act = async (action: string, title: string) => {
    await row(page, title).hover();
    await button(page, `${action} ${title}`).click();
  };
  await switchMode(page, 'Code');
  // Each action moves the rows, so wait until they have stopped.
  await act('Pin', 'One');
  await expect.poll(async () => (await list('Shop'))[0]).toBe('One');
  await act('Archive', 'Two');
  await expect.poll(() => list('Archive')).toEqual(['Two']);
  await act('Rename', 'Three');
  await page.keyboard.type('Better name');
  await page.keyboard.press('Enter');
  await expect.poll(() => list('Shop')).toEqual(['One', 'Better name']);
  await button(page, 'Collapse Shop').click();
  await app.quit();

  ({ page } = await start());
  await switchMode(page, 'Code');
  await button(page, 'Expand Shop').waitFor();
  // A new session expands its project.
  await button(page, 'New session').click();
  await send(page, 'Look around');
  await expect.poll(() => list('Shop')).toEqual(['One', 'Look around', 'Better name']);
  expect(await list('Archive')).toEqual(['Two']);
});

it.runIf(canMount())("starts, works and exits while the project's folder does not respond", async () => {
  const home = path.join(dir(), 'home');
  const folder = path.join(home, 'network');
  mkdirSync(folder, { recursive: true });
  const names = ['a', 'b', 'c', 'd', 'e'];
  // The worktree is in another folder, but is full of links into its repository.
  const worktree = path.join(dir(), 'worktree');
  mkdirSync(worktree);
  writeFileSync(path.join(worktree, '.git'), `gitdir: ${folder}/.git/worktrees/one\n`);
  const linked = path.join(dir(), 'linked');
  mkdirSync(linked);
  for (const place of [worktree, linked])
    for (const name of names) symlinkSync(path.join(folder, name), path.join(place, name));
  const [one] = await storeSessions(['One', 'Two'], folder);
  writeFileSync(
    path.join(dataDir(), 'config.json'),
    JSON.stringify({ configVersion: 6, preferences: { general: { defaultMode: 'code' } } }),
  );
  // The folder is also on the PATH, where the application searches for browsers.
  const { page, quit } = await start({}, { deadFolder: folder, env: { PATH: `${process.env.PATH}:${folder}` } });
  await page.getByText('About Two').waitFor();
  await row(page, 'One').click();
  await page.getByText('About One').waitFor();
  // Each of these requests accesses the folder, and there are more of them than threads for file operations.
  await page.evaluate(`{
    const cwd = ${JSON.stringify(folder)};
    void vexel.terminalOpen(${JSON.stringify([one, terminalPtyKey(one!, 'first')]).slice(1, -1)}, 80, 24);
    void vexel.watchFiles(${JSON.stringify(home)});
    for (const ask of ['gitStatus', 'watchRepoState', 'watchFiles']) void vexel[ask](cwd);
    for (const name of ${JSON.stringify(names)}) {
      void vexel.searchFiles(name);
      for (const ask of ['fsListDir', 'fsReadFile', 'probePath']) void vexel[ask](cwd + '/' + name, cwd);
      void vexel.fsReadFile(name + '/file', ${JSON.stringify(linked)});
    }
    for (const place of ${JSON.stringify([worktree, linked])}) void vexel.fsListDir('', place);
  }`);
  // In a new session, the agent would have to check whether the folder is trusted.
  await button(page, 'New session').click();
  await promptField(page).waitFor();
  await switchMode(page, 'Chat');
  await send(page, 'Hello');
  await replyTo(page, 'Hello').waitFor();
  expect(await quit()).toEqual({ code: 0, signal: null });
});

const canWithholdWatches = spawnSync(WITHOUT_WATCHES[0]!, [...WITHOUT_WATCHES.slice(1), 'true']).status === 0;

it.runIf(canWithholdWatches)('works even if Linux allows the user to watch no more files', async () => {
  await storeSessions(['One']);
  const { page } = await start({}, { withoutWatches: true });
  await switchMode(page, 'Code');
  await row(page, 'One').click();
  await send(page, 'Hello');
  await replyTo(page, 'Hello').waitFor();
});
