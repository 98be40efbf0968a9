// Finds the repository that a project was cloned from, so that the workspace can clone it, too.
import { folderExists } from '@/main/core/responsiveFolder';
import type { GitService } from '@/main/workspace/git/gitService';
import { CHECKED_OUT, parseRemoteRef } from '@/shared/utils/gitRefs';
import { ProjectRepoRefusal } from '../provisioning/repoIdentity';

export interface ProjectRepo {
  originUrl: string;
  defaultBranch: string;
}

export class RepoDiscoveryService {
  constructor(private readonly gitService: Pick<GitService, 'getOriginInfo'>) {}

  async discover(localRoot: string): Promise<ProjectRepo> {
    const { isRepo, problem, originUrl, defaultBranch } = await this.gitService.getOriginInfo(localRoot);
    if (problem) throw new ProjectRepoRefusal('unreadable', problem);
    // The folder may be on a disk that isn't connected. Don't treat that as a project without a repository, because the
    // session would keep that setting.
    if (!isRepo && !(await folderExists(localRoot))) {
      throw new ProjectRepoRefusal(
        'no-folder',
        `The project folder '${localRoot}' is missing. Restore it, then retry.`,
      );
    }
    if (!isRepo) {
      throw new ProjectRepoRefusal(
        'not-a-repo',
        `The project folder '${localRoot}' is not a git repository, so there is no repository to provision on the ` +
          "remote workspace. Pick a git checkout as the project's folder, then retry.",
      );
    }
    if (!originUrl) {
      throw new ProjectRepoRefusal(
        'no-origin',
        `The project folder '${localRoot}' has no 'origin' remote, so the remote workspace cannot tell which ` +
          'repository to provision. Add the origin remote to the project folder, then retry.',
      );
    }
    if (!defaultBranch) {
      throw new ProjectRepoRefusal(
        'no-default-branch',
        `Could not determine the default branch of the origin remote of '${localRoot}'. ` +
          "Run 'git remote set-head origin -a' in the project folder, then retry.",
      );
    }
    return { originUrl, defaultBranch };
  }
}

/** The branch of `origin` from which a session's worktree is created. */
export function resolveWorkspaceOriginBranch(baseRef: string, defaultBranch: string): string {
  if (baseRef === '' || baseRef === CHECKED_OUT) return defaultBranch;
  const remote = parseRemoteRef(baseRef);
  return remote?.remote === 'origin' ? remote.branch : baseRef;
}
