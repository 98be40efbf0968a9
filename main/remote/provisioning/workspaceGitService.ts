// Runs git in a remote workspace. Methods return the result of the command, and the caller must check it.
import { type CommandOptions, type CommandResult, type CommandRunner, exitCodeDetail } from '../shell/remoteCommand';

export class WorkspaceGitService {
  constructor(
    private readonly shell: CommandRunner,
    private readonly workspaceId: string,
  ) {}

  cloneNoCheckout(originUrl: string, repoPath: string, options: CommandOptions): Promise<CommandResult> {
    const command = ['git', 'clone', '--no-checkout', '--', originUrl, repoPath];
    return this.shell.exec(this.workspaceId, command, options);
  }

  getOriginUrl(repoPath: string): Promise<CommandResult> {
    return this.git(repoPath, ['remote', 'get-url', 'origin']);
  }

  /** With `rewrite`, this fetch uses another URL than the one stored in the clone. */
  fetchOrigin(
    repoPath: string,
    { rewrite, ...options }: CommandOptions & { rewrite?: { from: string; to: string } },
  ): Promise<CommandResult> {
    const config = rewrite ? ['-c', `url.${rewrite.to}.insteadOf=${rewrite.from}`] : [];
    return this.git(repoPath, [...config, 'fetch', '--prune', 'origin'], options);
  }

  hasRemoteRef(repoPath: string, ref: string): Promise<CommandResult> {
    return this.git(repoPath, ['show-ref', '--verify', '--quiet', ref]);
  }

  addDetachedWorktree(repoPath: string, worktreePath: string, ref: string): Promise<CommandResult> {
    return this.git(repoPath, ['worktree', 'add', '--detach', worktreePath, ref]);
  }

  async listWorktrees(repoPath: string): Promise<string[]> {
    const result = await this.git(repoPath, ['worktree', 'list', '--porcelain']);
    if (result.exitCode !== 0) throw new Error(worktreeFailure(result));
    const prefix = 'worktree ';
    const lines = result.stdout.split('\n').filter((line) => line.startsWith(prefix));
    return lines.map((line) => line.slice(prefix.length));
  }

  /** Also removes a locked worktree. Git locks each new worktree until it is complete. */
  async removeWorktree(repoPath: string, worktreePath: string): Promise<CommandResult> {
    // Some tools make their cache folders read-only, and git can't delete anything from such a folder. Files keep their
    // permissions, because a file may have other names elsewhere (hard links).
    const makeWritable = ['!', '-perm', '-700', '-exec', 'chmod', '700', '{}', ';'];
    await this.shell.exec(this.workspaceId, ['find', worktreePath, '-type', 'd', ...makeWritable]);
    return this.git(repoPath, ['worktree', 'remove', '--force', '--force', worktreePath]);
  }

  getTopLevel(repoPath: string): Promise<CommandResult> {
    return this.git(repoPath, ['rev-parse', '--show-toplevel']);
  }

  getCommonDir(repoPath: string): Promise<CommandResult> {
    return this.git(repoPath, ['rev-parse', '--path-format=absolute', '--git-common-dir']);
  }

  private git(repoPath: string, args: readonly string[], options?: CommandOptions): Promise<CommandResult> {
    return this.shell.exec(this.workspaceId, ['git', '-C', repoPath, ...args], options);
  }
}

export const worktreeFailure = (result: CommandResult): string =>
  result.stderr.trim() || exitCodeDetail(result, 'git worktree');
