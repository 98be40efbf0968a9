// Creates a worktree for each session in a remote workspace, from a branch of the project's origin. All sessions of a
// project share one clone there. The first session creates it, and the others fetch into it.
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';
import { ORIGIN_REF_PREFIX } from '@/shared/utils/gitRefs';
import {
  type CommandResult,
  type CommandRunner,
  execResultDetail,
  resolveWorkspaceHomeOrThrow,
} from '../shell/remoteCommand';
import { assertSameRemoteRepo, remoteRepoIdentity, transferUrl } from './repoIdentity';
import { WorkspaceGitService } from './workspaceGitService';
import { projectClonePath, projectDirectoryPath, sessionWorktreePath } from './workspaceLayout';

/** Applies to clones and fetches. */
const PROVISIONING_TRANSFER_TIMEOUT_MS = 30 * 60_000;
const TRANSFER = { timeoutMs: PROVISIONING_TRANSFER_TIMEOUT_MS };

export type ProvisioningStep = 'cloning' | 'fetching' | 'creating-worktree';

export interface RepoProvisioningRequest {
  workspaceId: string;
  projectId: string;
  appSessionId: string;
  /** As git reports it for the project on this machine. */
  originUrl: string;
  /** Without the prefix "origin/". */
  originBranch: string;
  onStep(step: ProvisioningStep): void;
}

export class WorkspaceRepoProvisioner {
  private readonly queue = new KeyedQueue();

  constructor(private readonly shell: CommandRunner) {}

  /** Returns the path of the worktree. An existing one from an earlier attempt is used again. */
  provision(request: RepoProvisioningRequest): Promise<string> {
    const { workspaceId, projectId } = request;
    return this.queue.enqueue(`${workspaceId}\0${projectId}`, () => this.prepare(request));
  }

  private async prepare(request: RepoProvisioningRequest): Promise<string> {
    const { workspaceId, projectId, appSessionId, originUrl, originBranch } = request;
    const cloneUrl = transferUrl(originUrl, workspaceId);
    const homePath = await resolveWorkspaceHomeOrThrow(this.shell, workspaceId);
    const clonePath = projectClonePath(homePath, projectId, repoName(originUrl));
    const git = new WorkspaceGitService(this.shell, workspaceId);

    const found = await this.shell.exec(workspaceId, ['test', '-d', `${clonePath}/.git`]);
    if (found.exitCode === 0) await this.fetch(git, clonePath, request);
    else if (found.exitCode !== 1) throw commandFailure(found, request, 'check for an existing clone');
    else {
      request.onStep('cloning');
      const made = await this.shell.exec(workspaceId, ['mkdir', '-p', projectDirectoryPath(homePath, projectId)]);
      assertSuccess(made, request, 'create the repository parent');
      assertGitSuccess(await git.cloneNoCheckout(cloneUrl, clonePath, TRANSFER), request, 'clone');
    }

    const ref = ORIGIN_REF_PREFIX + originBranch;
    const branch = await git.hasRemoteRef(clonePath, ref);
    if (branch.exitCode === 1) {
      throw new RemoteSessionError(
        `Workspace origin branch '${originBranch}' was not found on origin in remote workspace '${workspaceId}'. Push the branch to origin or choose an existing origin branch, then retry.`,
      );
    }
    assertSuccess(branch, request, 'verify the workspace origin branch');

    request.onStep('creating-worktree');
    const worktreePath = sessionWorktreePath(clonePath, appSessionId);
    if (await this.hasRegisteredWorktree(git, clonePath, worktreePath, request)) {
      if (await this.isComplete(worktreePath, request)) return worktreePath;
      assertSuccess(await git.removeWorktree(clonePath, worktreePath), request, 'remove the unfinished worktree');
    }
    assertGitSuccess(await git.addDetachedWorktree(clonePath, worktreePath, ref), request, 'worktree add');
    return worktreePath;
  }

  private async fetch(git: WorkspaceGitService, clonePath: string, request: RepoProvisioningRequest): Promise<void> {
    const { workspaceId, originUrl, onStep } = request;
    const stored = await git.getOriginUrl(clonePath);
    assertSuccess(stored, request, 'read the clone origin');
    const from = stored.stdout.trim();
    assertSameRemoteRepo(originUrl, from);
    const to = transferUrl(from, workspaceId);
    onStep('fetching');
    const fetched = await git.fetchOrigin(clonePath, { ...TRANSFER, ...(to !== from && { rewrite: { from, to } }) });
    assertGitSuccess(fetched, request, 'fetch');
  }

  private async hasRegisteredWorktree(
    git: WorkspaceGitService,
    clonePath: string,
    worktreePath: string,
    request: RepoProvisioningRequest,
  ): Promise<boolean> {
    const topLevel = await git.getTopLevel(worktreePath);
    if (topLevel.exitCode !== 0) return false;
    // Git returns paths with symbolic links resolved.
    const resolve = ['sh', '-c', 'cd "$1" && pwd -P', 'sh', worktreePath];
    const resolved = await this.shell.exec(request.workspaceId, resolve);
    assertSuccess(resolved, request, 'resolve the session worktree path');
    if (resolved.stdout.trim() !== topLevel.stdout.trim()) return false;
    const commonDirs = [await git.getCommonDir(worktreePath), await git.getCommonDir(clonePath)];
    for (const commonDir of commonDirs) assertSuccess(commonDir, request, 'verify worktree registration');
    return commonDirs[0]?.stdout.trim() === commonDirs[1]?.stdout.trim();
  }

  /** Git locks a new worktree until all its files exist. The lock remains if the workspace stopped in between. */
  private async isComplete(worktreePath: string, request: RepoProvisioningRequest): Promise<boolean> {
    const isLocked = ['sh', '-c', 'test -f "$(git -C "$1" rev-parse --git-dir)/locked"', 'sh', worktreePath];
    const result = await this.shell.exec(request.workspaceId, isLocked);
    if (result.exitCode !== 1) assertSuccess(result, request, 'verify the session worktree');
    return result.exitCode === 1;
  }
}

function repoName(originUrl: string): string {
  const name = remoteRepoIdentity(originUrl).split('/').at(-1);
  if (!name || name === '.' || name === '..') throw new Error('The origin URL has no repository name.');
  return name;
}

/** The command's error output, without passwords and tokens. These can be in any URL, not only in the requested one. */
const failureDetail = (result: CommandResult, { originUrl }: RepoProvisioningRequest): string =>
  execResultDetail(result)
    .replaceAll(originUrl, 'origin')
    .replace(/:\/\/[^\s/]*@/g, '://');

const commandFailure = (result: CommandResult, request: RepoProvisioningRequest, step: string): RemoteSessionError =>
  new RemoteSessionError(
    `Could not ${step} on remote workspace '${request.workspaceId}': ${failureDetail(result, request)}`,
  );

function assertSuccess(result: CommandResult, request: RepoProvisioningRequest, step: string): void {
  if (result.exitCode !== 0) throw commandFailure(result, request, step);
}

const MISSING_CREDENTIALS = new RegExp(
  [
    'authentication failed',
    String.raw`permission denied \([^)]*publickey[^)]*\)`,
    'could not read (?:username|password)',
    'terminal prompts disabled',
    'http basic: access denied',
    'invalid credentials',
    String.raw`the requested url returned error: (?:401|403)\b`,
  ].join('|'),
  'i',
);

function assertGitSuccess(
  result: CommandResult,
  request: RepoProvisioningRequest,
  operation: 'clone' | 'fetch' | 'worktree add',
): void {
  if (result.exitCode === 0) return;
  const detail = failureDetail(result, request);
  const place = `the repository on remote workspace '${request.workspaceId}'`;
  if (operation !== 'worktree add' && MISSING_CREDENTIALS.test(detail)) {
    const advice = `Configure repository credentials in remote workspace '${request.workspaceId}', then retry.`;
    throw new RemoteSessionError(`Git could not authenticate during ${operation} for ${place}: ${detail} ${advice}`);
  }
  throw new RemoteSessionError(`Git ${operation} failed for ${place}: ${detail}`);
}
