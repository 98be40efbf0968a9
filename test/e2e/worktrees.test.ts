// Code sessions that work beside each other and beside the user, each in a worktree of its own.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { ProjectStore } from '@/main/sessions/projectStore';
import { runGitStrict } from '@/main/workspace/git/runGit';
import { useGitRepository } from '@/test/support/gitRepository';
import { button, send, turnEnded, useChats } from './conversation';

const { dir, start } = useChats();
const repository = useGitRepository();

it('gives each session its own branch and files, and takes them away with it', async () => {
  const { root, git, write, commit } = repository;
  write('.gitignore', 'node_modules/\n');
  write('a.txt', 'old\n');
  await commit('old');
  await git('branch', 'old');
  write('a.txt', 'new\n');
  await commit('new');
  write('node_modules/dependency', 'kept');
  const projects = new ProjectStore(path.join(dir(), 'data/app-data/projects.json'));
  await projects.createProject({ name: 'Shop', folderPath: root() });

  const { page, sessions } = await start({
    prompts: [[{ say: 'One done.' }], [{ say: 'Two done.' }]],
  });
  const folderOf = (title: string) => sessions().find((session) => session.title === title)!.cwd!;
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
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
  // The link to what git ignores is in no commit.
  expect(await inFirst('show', '--format=', '--name-only')).toBe('a.txt\n');
  expect(existsSync(path.join(first, 'node_modules/dependency'))).toBe(true);

  const row = page.getByRole('navigation', { name: 'Sessions' }).getByTitle('First', { exact: true });
  await row.hover();
  await button(page, 'Archive First').click();
  await row.hover();
  await button(page, 'Delete First').click();
  await page.getByText('Deleting this worktree will destroy a branch with no upstream').waitFor();
  await button(page, 'Delete').click();
  await expect.poll(() => existsSync(first)).toBe(false);
  await expect.poll(async () => (await git('worktree', 'list')).trim().split('\n').length).toBe(2);
  expect(readFileSync(path.join(root(), 'node_modules/dependency'), 'utf8')).toBe('kept');
});
