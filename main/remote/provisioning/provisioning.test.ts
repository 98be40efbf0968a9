// Uses real git on both sides. The origin is a local folder that the workspace can access, too.
import fs from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';
import { runGitStrict } from '@/main/workspace/git/runGit';
import { useGitRepository } from '@/test/support/gitRepository';
import { useWorkspace, WORKSPACE_ID } from '../shell/testing/useWorkspace';
import { WorkspaceDirectoryProvisioner } from './directoryProvisioner';
import { ProjectRepoRefusal } from './repoIdentity';
import { type RepoProvisioningRequest, WorkspaceRepoProvisioner } from './repoProvisioner';
import { RemoteWorktreeCleanup } from './worktreeCleanup';

const workspace = useWorkspace();
const shell = workspace.shellWith();
const { root, git, write, commit } = useGitRepository();
const provisioner = new WorkspaceRepoProvisioner(shell);

let projectId: string;
let steps: string[];
let projects = 0;
beforeEach(async () => {
  projects += 1;
  projectId = `project-${projects}`;
  steps = [];
  write('shop.txt', 'first');
  await commit('First');
  await git('branch', 'feature');
});

const prepare = (appSessionId: string, changes: Partial<RepoProvisioningRequest> = {}) =>
  provisioner.provision({
    workspaceId: WORKSPACE_ID,
    projectId,
    appSessionId,
    originUrl: root(),
    originBranch: 'feature',
    onStep: (step) => steps.push(`${appSessionId} ${step}`),
    ...changes,
  });
const projectDir = () => path.join(workspace.home(), 'vexel-tavrin', projectId);
const headOf = (cwd: string) => runGitStrict(cwd, ['rev-parse', 'HEAD']);

describe('a session in a repository', () => {
  it('gets its own worktree, from a clone that all sessions share', async () => {
    const [one, two] = await Promise.all([prepare('one'), prepare('two')]);
    expect(steps).toEqual(['one cloning', 'one creating-worktree', 'two fetching', 'two creating-worktree']);
    expect([one, two]).toEqual(['one', 'two'].map((id) => path.join(projectDir(), 'repo/worktrees', id)));
    expect(fs.readFileSync(path.join(one, 'shop.txt'), 'utf8')).toBe('first');

    await git('checkout', '--quiet', 'feature');
    write('shop.txt', 'second');
    await commit('Second');
    const three = await prepare('three');
    expect(await headOf(three)).toBe(await headOf(root()));
    expect(await headOf(two)).not.toBe(await headOf(root()));
    expect(await runGitStrict(three, ['branch', '--show-current'])).toBe('');
    // A second attempt uses the existing worktree, including the changes that were made there.
    fs.writeFileSync(path.join(three, 'shop.txt'), 'mine');
    expect(await prepare('three')).toBe(three);
    expect(fs.readFileSync(path.join(three, 'shop.txt'), 'utf8')).toBe('mine');

    // If the workspace stopped while the worktree was being created, it is created again.
    fs.writeFileSync(path.join(projectDir(), 'repo/.git/worktrees/three/locked'), 'initializing');
    fs.rmSync(path.join(three, 'shop.txt'));
    await prepare('three');
    expect(fs.readFileSync(path.join(three, 'shop.txt'), 'utf8')).toBe('second');
  });

  it('reports what to do about a missing branch or another repository', async () => {
    await expect(prepare('one', { originBranch: 'local-only' })).rejects.toThrow(
      "Workspace origin branch 'local-only' was not found on origin in remote workspace 'harbour'. Push the branch",
    );
    await expect(prepare('one', { originUrl: '/elsewhere/repo' })).rejects.toThrow(ProjectRepoRefusal);
  });

  it('fetches over HTTPS if the clone has an SSH origin, without changing the origin', async () => {
    await prepare('one');
    const clone = path.join(projectDir(), 'repo');
    const originUrl = 'git@127.0.0.1:team/repo.git';
    await runGitStrict(clone, ['remote', 'set-url', 'origin', originUrl]);
    await expect(prepare('two', { originUrl })).rejects.toThrow(
      /Git fetch failed .*https:\/\/127\.0\.0\.1\/team\/repo/,
    );
    expect(await runGitStrict(clone, ['remote', 'get-url', 'origin'])).toContain(originUrl);
  });

  it('reports missing credentials without revealing those in the origin URL', async () => {
    const server = createServer((_request, response) => {
      response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="git"' }).end();
    });
    onTestFinished(() => void server.close());
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const originUrl = `http://ada:secret@127.0.0.1:${(server.address() as AddressInfo).port}/repo.git`;
    const failure = (await prepare('one', { originUrl }).catch((error: unknown) => error)) as Error;
    expect(failure).toBeInstanceOf(RemoteSessionError);
    expect(failure.message).toContain('Git could not authenticate during clone for the repository on remote workspace');
    expect(failure.message).toContain("Configure repository credentials in remote workspace 'harbour', then retry.");
    expect(failure.message).not.toMatch(/ada|secret/);
  });
});

it('creates one folder for all sessions of a project without a repository', async () => {
  const directories = new WorkspaceDirectoryProvisioner(shell);
  const request = { workspaceId: WORKSPACE_ID, projectId };
  expect(await directories.provision(request)).toBe(projectDir());
  expect(await directories.provision(request)).toBe(projectDir());
  expect(fs.statSync(projectDir()).isDirectory()).toBe(true);
  fs.writeFileSync(`${projectDir()}-file`, '');
  await expect(directories.provision({ ...request, projectId: `${projectId}-file` })).rejects.toThrow(
    "Could not provision the project directory on remote workspace 'harbour': mkdir:",
  );
});

describe("a deleted session's worktree", () => {
  const remove = (appSessionId: string, sessionCwd: string, project = projectId) => {
    const failures: string[] = [];
    const cleanup = new RemoteWorktreeCleanup(shell, (reason) => failures.push(reason));
    cleanup.delete({ appSessionId, workspaceId: WORKSPACE_ID, projectId: project, sessionCwd });
    return failures;
  };

  it('is removed with its unsaved work, but nothing else is', async () => {
    // The home folder is often a link to another disk.
    const disk = `${workspace.home()}-disk`;
    fs.renameSync(workspace.home(), disk);
    fs.symlinkSync(disk, workspace.home());
    const [one, two] = await Promise.all([prepare('one'), prepare('two')]);
    fs.writeFileSync(path.join(one, 'new.txt'), 'unsaved');
    // Some tools do this to their caches. Their files may also be in use elsewhere.
    const [cache, shared] = [path.join(one, 'cache'), path.join(two, 'module/shared')];
    for (const folder of [cache, path.dirname(shared)]) fs.mkdirSync(folder);
    fs.writeFileSync(shared, '', { mode: 0o400 });
    fs.linkSync(shared, path.join(cache, 'shared'));
    fs.symlinkSync(path.dirname(shared), path.join(cache, 'link'));
    for (const folder of [cache, path.dirname(shared)]) fs.chmodSync(folder, 0o500);
    remove('one', one);
    await expect.poll(() => fs.existsSync(one)).toBe(false);
    expect([shared, path.dirname(shared)].map((file) => fs.statSync(file).mode & 0o777)).toEqual([0o400, 0o500]);
    fs.chmodSync(path.dirname(shared), 0o700);
  });

  it.each([
    ['of another session', () => ['one', path.join(projectDir(), 'repo/worktrees/two'), projectId]],
    ['outside the project', () => ['one', path.join(projectDir(), '../other/repo/worktrees/one'), projectId]],
    ['without a project', () => ['one', path.join(workspace.home(), 'vexel-tavrin'), '']],
    ['of a project id that leads outside', () => ['one', path.join(workspace.home(), 'repo/worktrees/one'), '..']],
  ] as const)('is never one %s', async (_name, target) => {
    const [id, cwd, project] = target() as [string, string, string];
    const failures = remove(id, cwd, project);
    await expect
      .poll(() => failures)
      .toEqual([expect.stringContaining('The remote worktree path does not match its provisioned workspace layout.')]);
  });

  it('is named in an error message if the workspace does not respond, unless other sessions use it', async () => {
    workspace.double().setScript({ ssh: 503 });
    onTestFinished(() => workspace.double().setScript({}));
    const failures = ['/far/worktrees/one', '/far/project'].map((folder) => remove('one', folder));
    await expect
      .poll(() => failures.flat())
      .toEqual([
        expect.stringMatching(/^\/far\/worktrees\/one: Could not run a command/),
        expect.stringMatching(/^Could not run a command/),
      ]);
  });
});
