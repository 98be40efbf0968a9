// Tests code sessions that work at the same time, each in its own worktree and with its own shells.
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { runGitStrict } from '@/main/workspace/git/runGit';
import { gateIn } from '@/test/doubles/harness/gate';
import { useGitRepository } from '@/test/support/gitRepository';
import { button, replyTo, send, turnEnded, useChats } from './conversation';
import { openTerminal, pane, terminalLines as lines } from './workPanel';

const { dir, startShared } = useChats();
const repository = useGitRepository();

/** Creates a project for this folder and opens the Code tab. */
async function beginProject(page: Page, folderPath: string): Promise<void> {
  await page.evaluate(`vexel.createProject(${JSON.stringify({ name: 'Shop', folderPath })})`);
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
}

it('gives each session its own branch and files, and removes them with the session', async () => {
  const { root, git, write, commit } = repository;
  write('.gitignore', 'node_modules/\n');
  write('a.txt', 'old\n');
  await commit('old');
  await git('branch', 'old');
  write('a.txt', 'new\n');
  await commit('new');
  write('node_modules/dependency', 'kept');

  const { page, sessions } = await startShared({
    prompts: [[{ say: 'One done.' }], [{ say: 'Two done.' }]],
  });
  const folderOf = (title: string) => sessions().find((session) => session.title === title)!.cwd!;
  await beginProject(page, root());
  await button(page, 'Branch: main').click();
  await page.keyboard.type('old');
  await page.getByRole('menuitem', { name: 'old' }).click();
  await send(page, 'First');
  await page.getByText('One done.').waitFor();
  await turnEnded(page);
  await button(page, 'New session').click();
  await send(page, 'Second');
  await page.getByText('Two done.').waitFor();
  await turnEnded(page);

  const [first, second] = [folderOf('First'), folderOf('Second')];
  const inFirst = (...args: string[]) => runGitStrict(first, args);
  appendFileSync(path.join(first, 'a.txt'), 'mine\n');
  await inFirst('add', '--all');
  await inFirst('commit', '--quiet', '--message', 'Mine');
  expect([first, second, root()].map((cwd) => readFileSync(path.join(cwd, 'a.txt'), 'utf8'))).toEqual([
    'old\nmine\n',
    'new\n',
    'new\n',
  ]);
  // The link to the ignored folder must not be committed.
  expect(await inFirst('show', '--format=', '--name-only')).toBe('a.txt\n');
  expect(existsSync(path.join(first, 'node_modules/dependency'))).toBe(true);

  const row = page.getByRole('navigation', { name: 'Sessions' }).getByTitle('First', { exact: true });
  await row.hover();
  await button(page, 'Archive First').click();
  // The row moves to the archive.
  await page.getByRole('list', { name: 'Archive', exact: true }).getByTitle('First', { exact: true }).hover();
  await button(page, 'Delete First').click();
  await page.getByText('Deleting this worktree will destroy 1 unpushed commit.').waitFor();
  await button(page, 'Delete').click();
  await expect.poll(() => existsSync(first)).toBe(false);
  await expect.poll(async () => (await git('worktree', 'list')).trim().split('\n').length).toBe(2);
  expect(readFileSync(path.join(root(), 'node_modules/dependency'), 'utf8')).toBe('kept');
});

async function beginSession(page: Page, prompt: string): Promise<void> {
  await send(page, prompt);
  await replyTo(page, prompt).waitFor();
}

it('lets the user restrict the agent of a session whose worktree is still being created', async () => {
  const { root, write, commit } = repository;
  write('a.txt', '');
  await commit('first');
  const gate = gateIn(repository.dir());
  write('.git/hooks/post-checkout', `#!/bin/sh\n${gate.command}\n`, 0o755);
  const { page, prompts, received } = await startShared();
  const chooseMode = async (before: string, after: string) => {
    await button(page, before).click();
    await page.getByRole('menuitem', { name: after }).click();
  };
  await beginProject(page, root());
  await chooseMode('Ask first', 'Full access');
  await send(page, 'First');
  await expect.poll(() => button(page, 'Full access').isDisabled()).toBe(true);
  await page.getByRole('navigation', { name: 'Sessions' }).getByTitle('First', { exact: true }).click();
  await chooseMode('Full access', 'Ask first');
  await button(page, 'New session').click();
  gate.open();
  await expect.poll(prompts).toEqual(['First']);
  expect(received().filter(({ method }) => method === 'session/set_config_option')).toEqual([]);
});

it("says why a session gets no worktree if git can't open the repository, and notices when it can", async () => {
  const { root, write, commit } = repository;
  write('a.txt', 'old\n');
  await commit('old');
  write('a.txt', 'new\n');
  write('.git/HEAD', '');
  const { page, sessions } = await startShared();
  await beginProject(page, root());
  await page.getByText(/^No worktree: Git can't open this repository/).waitFor();
  await beginSession(page, 'First');
  expect(sessions()).toMatchObject([{ cwd: root(), isWorktree: false }]);
  await page.getByText(/^Git can't open this repository/).waitFor();

  write('.git/HEAD', 'ref: refs/heads/main\n');
  await button(page, 'Collapse all files').waitFor();
  await button(page, 'New session').click();
  await button(page, 'Branch: main').waitFor();
});

it("follows the user's own git commands in a project that is a folder of its repository", async () => {
  const { root, git, write, commit } = repository;
  write('a.txt', '');
  await commit('first');
  write('packages/web/a.txt', 'old\n');
  const { page, sessions } = await startShared();
  await beginProject(page, path.join(root(), 'packages/web'));
  await page.getByText("No worktree: This folder isn't committed on the current branch.").waitFor();
  await commit('old');
  await git('branch', 'feature');
  await button(page, 'Branch: main').waitFor();
  await page.getByLabel('Use worktree').click();
  await git('switch', '--quiet', 'feature');
  await button(page, 'Branch: feature').waitFor();
  await beginSession(page, 'First');
  expect(sessions()).toMatchObject([{ isWorktree: false, baseRef: (await git('rev-parse', 'feature')).trim() }]);
  expect((await git('branch', '--show-current')).trim()).toBe('feature');

  write('packages/web/a.txt', 'new\n');
  await button(page, 'Collapse all files').waitFor();
  await page.getByLabel('Change scope').click();
  await page.getByRole('option', { name: 'Staged' }).click();
  await page.getByText('No changes in this view.').waitFor();
  await git('add', '--all');
  await button(page, 'Collapse all files').waitFor();
});

it('notices a new repository, works in it without commits, and offers worktrees after the first one', async () => {
  const { page, sessions } = await startShared();
  const folder = path.join(dir(), 'shop');
  const git = (...args: string[]) => runGitStrict(folder, args);
  mkdirSync(folder);
  appendFileSync(path.join(folder, 'a.txt'), 'new\n');
  await beginProject(page, folder);
  await beginSession(page, 'First');
  await button(page, 'Open new tab').click();
  await page.getByRole('menuitem', { name: 'Changes' }).click();
  await pane(page).getByText('Not a git repository.').waitFor();
  await git('init', '--quiet', '--initial-branch=main');
  await button(page, 'Collapse all files').waitFor();

  await button(page, 'New session').click();
  await beginSession(page, 'Second');
  expect(sessions().map(({ cwd, isWorktree }) => [cwd, isWorktree])).toEqual(Array(2).fill([folder, false]));
  await button(page, 'Collapse all files').waitFor();
  await button(page, 'New session').click();
  await git('add', '--all');
  await git('commit', '--quiet', '--message=first');
  await button(page, 'Branch: main').waitFor();
});

it("runs a shell in the session's folder that continues while hidden, and restarts it on a key press", async () => {
  const { page } = await startShared();
  const folder = path.join(dir(), 'shop');
  mkdirSync(folder);
  await beginProject(page, folder);
  await beginSession(page, 'First');
  await openTerminal(page);
  // The program asks for the terminal's type. The terminal must answer once, and not again when it is shown again.
  await page.keyboard.type('pwd wrong');
  await page.keyboard.press('Control+w');
  await page.keyboard.type("\nprintf '\\033[c'; read -r answer; seq 1 20000; echo shell $$\n");
  await expect.poll(() => lines(page)).toContainEqual(expect.stringMatching(/^\^\[\[\?[\d;]+c$/));
  await page.keyboard.press('Enter');
  await expect.poll(() => lines(page)).toContainEqual(expect.stringMatching(/^shell \d+$/));
  const before = await lines(page);
  const shell = before.find((line) => /^shell \d+$/.test(line))!;

  await button(page, 'New session').click();
  await beginSession(page, 'Second');
  await page.getByRole('navigation').getByText('First').click();
  await expect.poll(() => lines(page)).toContain(shell);
  expect((await lines(page)).filter((line) => line === '20000')).toHaveLength(1);
  await page.getByRole('tab', { name: 'Terminal', exact: true }).click();
  await page.keyboard.type('clear; pwd; echo shell $$\n');
  await expect.poll(() => lines(page)).toEqual(expect.arrayContaining([folder, shell]));

  await page.keyboard.type('exec seq 1 20000\n');
  await page.getByText('process exited — type to restart').waitFor();
  expect((await lines(page)).filter(Boolean).at(-1)).toBe('20000');
  await page.keyboard.type('echo $((6 * 7))\n');
  await expect.poll(() => lines(page)).toContain('42');
  expect(await lines(page)).not.toContain('20000');

  // While the terminal waits, nothing may make the page draw every frame, not even the cursor.
  const moving = () =>
    page.evaluate(() => document.getAnimations().filter(({ playState }) => playState === 'running').length);
  await expect.poll(moving).toBe(0);
});
