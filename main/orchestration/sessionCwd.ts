// Decides in which folder a local session works. The folder is prepared when the session first needs it, because that
// may include a checkout. Until then, `predictCwd` returns the expected folder without changing anything; for a future
// worktree, it returns the project's own folder.
import fs from 'node:fs/promises';
import os from 'node:os';
import { requireResponsive } from '@/main/core/responsiveFolder';
import { errorMessage, GitCheckoutError, GitWorktreeError, isEnoent, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { makePrivateDir } from '@/main/core/privateFiles';
import type { ProjectStore } from '@/main/sessions/projectStore';
import { askLine } from '@/main/workspace/git/askGit';
import type { GitService } from '@/main/workspace/git/gitService';
import type { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import type { Session, SessionMeta } from '@/shared/types/session';
import { CHECKED_OUT, isGitRef, parseRemoteRef, worktreeStart } from '@/shared/utils/gitRefs';
import { localCwd } from '@/shared/utils/sessions';

const log = createLogger('SessionCwdResolver');

/** The part of a session that the choice depends on. A session that has not been created yet has an empty id. */
export type SessionContext = Pick<Session, 'id' | 'scope'> &
  Partial<Pick<Session, 'projectId' | 'cwd' | 'isWorktree' | 'baseRef'>>;

export type CwdKind =
  | { kind: 'pinned'; cwd: string }
  | { kind: 'home' }
  /** There is no project folder to work in, so the session gets a private one. */
  | { kind: 'fallback' }
  /**
   * The project's own folder, in which there is nothing to check out. `problem` says why git can't open its repository,
   * if it has one.
   */
  | { kind: 'folder'; project: Project; problem: string | undefined }
  /** The project's own folder, in which the session's branch is checked out. */
  | { kind: 'checkout'; project: Project }
  /** A separate checkout next to the user's own. */
  | { kind: 'worktree'; project: Project };

export interface SessionFolder {
  cwd: string;
  isWorktree: boolean;
  /** Replaces the session's base, which would move with the session's own commits. */
  baseRef?: string;
}

export interface SessionCwdResolverDeps {
  projectStore: Pick<ProjectStore, 'listProjects'>;
  worktreeService: Pick<WorktreeService, 'ensureTaskWorktree'>;
  gitService: Pick<
    GitService,
    'branches' | 'checkout' | 'fastForwardBranch' | 'headCommit' | 'isRemoteTrackingRef' | 'repoInfo'
  >;
  /** Returns the private folder of a session. */
  scratchDir(sessionId: string): string;
  /** Returns the sessions whose agents are working. */
  workingSessions(): SessionMeta[];
  homeDir?(): string;
}

export class SessionCwdResolver {
  constructor(private readonly deps: SessionCwdResolverDeps) {}

  async classify({ scope, projectId, cwd, isWorktree }: SessionContext): Promise<CwdKind> {
    if (cwd) return { kind: 'pinned', cwd };
    if (scope === 'chat') return { kind: 'home' };
    const projects = projectId ? await this.deps.projectStore.listProjects() : [];
    const project = projects.find(({ id }) => id === projectId);
    // The page uses the id of the default project before its record exists.
    if (project ? project.isDefault : projectId === HOME_PROJECT_ID) return { kind: 'home' };
    if (!project?.folderPath.trim()) return { kind: 'fallback' };
    const { isRepo, isEmpty, worktreeProblem, problem } = await this.deps.gitService.repoInfo(project.folderPath);
    if (!isRepo || isEmpty || worktreeProblem) return { kind: 'folder', project, problem };
    return { kind: isWorktree === false ? 'checkout' : 'worktree', project };
  }

  async predictCwd(session: SessionContext): Promise<string> {
    const choice = await this.classify(session);
    if (choice.kind === 'pinned') return choice.cwd;
    if (choice.kind === 'fallback' && session.id) return this.deps.scratchDir(session.id);
    return 'project' in choice ? choice.project.folderPath : this.homeDir();
  }

  async resolve(session: SessionContext): Promise<SessionFolder> {
    const choice = await this.classify(session);
    switch (choice.kind) {
      case 'pinned':
        return { cwd: choice.cwd, isWorktree: session.isWorktree === true };
      case 'home':
        return { cwd: this.homeDir(), isWorktree: false };
      case 'fallback': {
        const cwd = this.deps.scratchDir(session.id);
        await makePrivateDir(cwd);
        // The user's home folder, which contains this one, may be a repository.
        return { cwd, isWorktree: false, baseRef: await this.deps.gitService.headCommit(cwd) };
      }
      case 'folder': {
        await requireFolder(choice.project);
        const folder = { cwd: choice.project.folderPath, isWorktree: false };
        // The folder may be in a repository whose commits don't contain it.
        if (!choice.problem) return { ...folder, baseRef: await this.deps.gitService.headCommit(folder.cwd) };
        // If the user expects a worktree or another branch, the agent must not change what is checked out here.
        if (session.isWorktree !== false || session.baseRef) throw new GitWorktreeError(choice.problem);
        return folder;
      }
      case 'checkout':
        return this.resolveCheckoutCwd(session, choice.project);
      case 'worktree':
        return this.resolveWorktreeCwd(session, choice.project);
    }
  }

  private homeDir(): string {
    return (this.deps.homeDir ?? os.homedir)();
  }

  private async resolveWorktreeCwd(session: SessionContext, { folderPath }: Project): Promise<SessionFolder> {
    const { gitService, worktreeService } = this.deps;
    const chosen = session.baseRef ?? '';
    // The branch may have changed since the user chose it.
    const baseRef = worktreeStart(await gitService.branches(folderPath, chosen), chosen);
    const task = { taskId: session.id, repoPath: folderPath, baseRef };
    const { worktreePath } = await worktreeService.ensureTaskWorktree(task).catch((cause: unknown) => {
      throw GitWorktreeError.from(cause);
    });
    // "HEAD" moves with each of the session's commits, and so does a local branch if the agent works on it.
    const isRemote = await gitService.isRemoteTrackingRef(folderPath, baseRef);
    return {
      cwd: worktreePath,
      isWorktree: true,
      baseRef: isRemote ? baseRef : await gitService.headCommit(worktreePath),
    };
  }

  private async resolveCheckoutCwd({ baseRef }: SessionContext, { folderPath: cwd }: Project): Promise<SessionFolder> {
    const { gitService } = this.deps;
    if (!baseRef) return { cwd, isWorktree: false };
    if (baseRef !== CHECKED_OUT) await this.checkOut(cwd, baseRef);
    const { current, upstreamByBranch } = await gitService.branches(cwd);
    await this.fastForwardBaseRef(cwd, current);
    const upstream = new Map(Object.entries(upstreamByBranch)).get(current);
    // The local branch moves with each of the session's commits.
    return { cwd, isWorktree: false, baseRef: upstream ?? (await gitService.headCommit(cwd)) };
  }

  private async checkOut(cwd: string, baseRef: string): Promise<void> {
    const { branch, remote } = await this.localBranch(cwd, baseRef);
    if (!isGitRef(branch)) throw new GitCheckoutError(`invalid base ref "${branch}"`);
    await this.requireNoAgentOnOtherBranch(cwd, branch);
    await this.deps.gitService.checkout(cwd, branch, remote).catch((cause: unknown) => {
      throw new GitCheckoutError(errorMessage(cause), cause);
    });
  }

  /** If the branch changed under a working agent, the agent's next commit would land on the wrong one. */
  private async requireNoAgentOnOtherBranch(cwd: string, branch: string): Promise<void> {
    const sessions = this.deps.workingSessions();
    if (sessions.length === 0 || (await this.deps.gitService.branches(cwd)).current === branch) return;
    const checkout = await gitDirOf(cwd);
    for (const session of sessions) {
      if ((await gitDirOf(localCwd(session) ?? '')) !== checkout) continue;
      throw new GitCheckoutError(
        `“${session.title}” is working on another branch in this folder. Wait until it has finished, or tick “Worktree”.`,
      );
    }
  }

  /**
   * Returns the local branch to check out for a remote one: the one that tracks it, or the one that git will create. In
   * a fork, the local "main" usually tracks "origin/main", so it can't stand for "upstream/main". A branch that was never
   * pushed can't stand for a colleague's with the same name.
   */
  private async localBranch(cwd: string, ref: string): Promise<{ branch: string; remote?: string }> {
    const { gitService } = this.deps;
    const remoteRef = (await gitService.isRemoteTrackingRef(cwd, ref)) && parseRemoteRef(ref);
    if (!remoteRef) return { branch: ref };
    const { branches, upstreamByBranch } = await gitService.branches(cwd);
    const { branch } = remoteRef;
    if (!branches.includes(branch) || upstreamByBranch[branch] === ref) return remoteRef;
    throw new GitCheckoutError(
      `Your local branch “${branch}” doesn't follow ${ref}. To start from there, tick “Worktree”.`,
    );
  }

  /** Fast-forwards the branch, but only if it has no commits of its own. If this fails, the session starts anyway. */
  private async fastForwardBaseRef(cwd: string, branch: string): Promise<void> {
    const { gitService } = this.deps;
    try {
      const drift = (await gitService.branches(cwd)).driftByBranch[branch];
      if (!drift || drift.gone || drift.ahead > 0 || !(drift.behind > 0)) return;
      const result = await gitService.fastForwardBranch(cwd, branch);
      if (!result.ok) log.warn({ branch }, 'session-start fast-forward refused');
    } catch (error) {
      log.warn({ branch }, `session-start fast-forward failed: ${loggedMessage(error)}`);
    }
  }
}

/** Each checkout of a repository has a git directory of its own. */
const gitDirOf = (cwd: string): Promise<string | null> => askLine(cwd, 'rev-parse', '--absolute-git-dir');

/**
 * Fails if the folder can't be reached, e.g. on a drive that isn't connected. Otherwise the project would be treated as
 * one without a repository, and the session would keep that choice.
 */
async function requireFolder({ name, folderPath }: Project): Promise<void> {
  await requireResponsive(folderPath);
  await fs.access(folderPath).catch((cause: unknown) => {
    if (!isEnoent(cause)) return;
    // The folder of a project can't be changed, and a new project with the same name would only open the existing one.
    const advice = 'Restore it, then try again. If you have moved it, create a new project for it under another name.';
    throw new Error(`The folder of “${name}” is missing: ${folderPath}. ${advice}`, { cause });
  });
}
