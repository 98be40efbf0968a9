// Tests a code session in a remote workspace: it starts there, loses its connection, and continues.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { ProjectStore } from '@/main/sessions/projectStore';
import { runGitStrict } from '@/main/workspace/git/runGit';
import { gateIn } from '@/test/doubles/harness/gate';
import { useGitRepository } from '@/test/support/gitRepository';
import { button, messages, replyTo, send, stopButton, turnEnded } from './conversation';
import { useRemoteWork } from './remoteWork';
import { chooseWorkspace } from './workingDay';

const { dir, start, workspaces } = useRemoteWork();
const repository = useGitRepository();

it('works in its own remote worktree, and survives a lost connection and a restart', async () => {
  const { root, git, write, commit } = repository;
  write('a.txt', 'old\n');
  await commit('old');
  const origin = path.join(dir(), 'shop.git');
  await git('clone', '--quiet', '--bare', '.', origin);
  await git('remote', 'add', 'origin', origin);
  await git('fetch', '--quiet', 'origin');
  await git('remote', 'set-head', 'origin', 'main');
  write('a.txt', 'not pushed\n');
  await commit('new');
  const projects = new ProjectStore(path.join(dir(), 'data/app-data/projects.json'));
  await projects.createProject({ name: 'Shop', folderPath: root() });
  const gate = gateIn(dir());
  workspaces().setAgentScript({ prompts: [[{ say: 'Begun. ' }, { gate: gate.file }, 'steer 1', { say: 'Ended.' }]] });

  const first = await start();
  const { page } = first;
  await page.evaluate('vexel.authenticate()');
  await chooseWorkspace(page);
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  await button(page, 'Remote').click();
  await button(page, 'Branch: main').waitFor();
  await send(page, 'Write a story');
  await page.getByText('Begun.').waitFor();
  const { cwd = '' } = first.sessions()[0]!;
  expect(cwd.startsWith(workspaces().homeOf('harbour'))).toBe(true);
  expect(readFileSync(path.join(cwd, 'a.txt'), 'utf8')).toBe('old\n');
  expect(await runGitStrict(cwd, ['branch', '--show-current'])).toBe('');
  expect((await git('worktree', 'list')).trim().split('\n')).toHaveLength(1);

  const received = (name: string) =>
    workspaces()
      .received()
      .filter(({ method }) => method === name);
  workspaces().setScript({ now: 'cut' });
  // The agent rejects the first request, because the turn is still running. The second one accepts that.
  await expect.poll(() => received('session/load').filter(({ params = {} }) => '_meta' in params)).toHaveLength(1);
  await stopButton(page).waitFor();
  await send(page, 'Mind the tide', 'Control+Enter');
  await messages(page).filter({ hasText: 'Mind the tide' }).waitFor();
  gate.open();
  await page.getByText('Ended.').waitFor();
  // The message must also be in the application's own file, because the agent's log is in the workspace.
  const stored = () => first.sessions()[0]!.messages.map(({ content }) => content);
  await expect.poll(stored).toContain('Mind the tide');
  expect(await page.getByText('Begun.').count()).toBe(1);
  await turnEnded(page);

  // Work that finishes while the connection is lost must not block anything afterwards.
  const [command, compaction] = [gateIn(dir()), gateIn(dir())];
  await send(page, `/script background ${command.file}`);
  await page.getByText('1 background task running').waitFor();
  workspaces().setAgentScript({ compaction: { gate: compaction.file } });
  await send(page, '/compact');
  await page.getByText('Compacting…').first().waitFor();
  await send(page, 'Is there room?');
  const failedDials = () => first.output().split('event=dial-failed').length - 1;
  const failedBefore = failedDials();
  workspaces().setScript({ session: 'down', now: 'cut' });
  await expect.poll(failedDials).toBeGreaterThan(failedBefore);
  command.open();
  compaction.open();
  const logs = path.join(workspaces().homeOf('harbour'), '.config/vexel/harness/sessions', encodeCwdDir(cwd));
  const log = path.join(logs, readdirSync(logs)[0]!);
  const logged = () => readFileSync(log, 'utf8');
  await expect.poll(logged).toContain('"type":"compaction"');
  await expect.poll(logged).toContain('The command in the background is done.');
  workspaces().setScript({});
  await replyTo(page, 'Is there room?').waitFor();
  await page.getByText('The command in the background is done.').waitFor();
  expect(await page.getByText(/Compacting…|background task running|Compaction failed/).count()).toBe(0);
  await turnEnded(page);

  // While the connection is lost, the turn goes on: a prompt is queued, and follows the turn once that has ended.
  const meanwhile = gateIn(dir());
  await send(page, `/script [{"say":"One"},{"gate":"${meanwhile.file}"},{"say":" and two."}]`);
  await page.getByText('One', { exact: true }).waitFor();
  const failedEarlier = failedDials();
  workspaces().setScript({ session: 'down', now: 'cut' });
  await page.getByText('Reconnecting…').waitFor();
  await send(page, 'And three?');
  await page.getByText('1 queued').waitFor();
  await expect.poll(failedDials).toBeGreaterThan(failedEarlier);
  meanwhile.open();
  await expect.poll(logged).toContain('One and two.');
  workspaces().setScript({});
  await replyTo(page, 'And three?').waitFor();
  await page.getByText('One and two.', { exact: true }).waitFor();
  await turnEnded(page);

  // The agent continues while the application is closed.
  const later = gateIn(dir());
  await send(page, `/script [{"say":"Half"},{"gate":"${later.file}"},{"say":" and whole."}]`);
  await page.getByText('Half', { exact: true }).waitFor();
  await first.quit();
  later.open();
  await expect.poll(logged).toContain('Half and whole.');

  const second = await start();
  await second.page.getByRole('tab', { name: 'Code', exact: true }).click();
  await messages(second.page).filter({ hasText: 'Write a story' }).waitFor();
  await second.page.getByText('Half and whole.', { exact: true }).waitFor();
  expect(await second.page.getByText('Mind the tide', { exact: true }).count()).toBe(1);
  await send(second.page, 'And now?');
  await replyTo(second.page, 'And now?').waitFor();
  await turnEnded(second.page);
  expect(received('session/new')).toHaveLength(1);
  expect(received('initialize')).toHaveLength(5);

  // The agent is still working when the application starts again, and then needs a permission.
  const permission = gateIn(dir());
  await send(second.page, `/script [{"say":"Begin."},{"gate":"${permission.file}"},{"run":"true"},{"say":"Finish."}]`);
  await second.page.getByText('Begin.', { exact: true }).waitFor();
  await second.quit();
  const { page: lastPage } = await start();
  await lastPage.getByRole('tab', { name: 'Code', exact: true }).click();
  await stopButton(lastPage).waitFor();
  permission.open();
  await button(lastPage, 'Allow once').click();
  await turnEnded(lastPage);
  for (const text of ['Begin.', 'Finish.']) {
    await lastPage.getByText(text, { exact: true }).waitFor();
    expect(await lastPage.getByText(text, { exact: true }).count()).toBe(1);
  }

  const sessionIn = (list: string) =>
    lastPage.getByRole('list', { name: list, exact: true }).getByTitle('Write a story', { exact: true });
  await sessionIn('Shop').hover();
  await button(lastPage, 'Archive Write a story').click();
  await sessionIn('Archive').hover();
  await button(lastPage, 'Delete Write a story').click();
  await lastPage.getByText('Deleting this worktree will destroy any work that could not be counted').waitFor();
  await button(lastPage, 'Delete').click();
  await expect.poll(() => existsSync(cwd)).toBe(false);
  expect(existsSync(path.resolve(cwd, '../../.git'))).toBe(true);
});
