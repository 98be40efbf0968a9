// Where the application's folders lie in a remote workspace: one for each project. A project that is a repository has
// its clone in there, which all its sessions share, and in the clone a worktree for each session.
import path from 'node:path';

const TAVRIN_DIRECTORY = 'vexel-tavrin';

export const projectDirectoryPath = (homePath: string, projectId: string): string =>
  `${homePath}/${TAVRIN_DIRECTORY}/${projectId}`;

export const projectClonePath = (homePath: string, projectId: string, repo: string): string =>
  `${projectDirectoryPath(homePath, projectId)}/${repo}`;

export const sessionWorktreePath = (clonePath: string, appSessionId: string): string =>
  `${clonePath}/worktrees/${appSessionId}`;

const { basename, dirname, isAbsolute } = path.posix;

export const isSafeProjectPath = (homePath: string, projectId: string): boolean =>
  isAbsolute(homePath) && projectId !== '' && !projectId.includes('/') && projectId !== '.' && projectId !== '..';

/** Fails for a folder that is no worktree of this session, so that nothing else can be taken away. */
export function clonePathFromSessionWorktree(
  sessionCwd: string,
  appSessionId: string,
  projectId: string,
  homePath: string,
): string {
  const clonePath = dirname(dirname(sessionCwd));
  const fits =
    isSafeProjectPath(homePath, projectId) &&
    clonePath === projectClonePath(homePath, projectId, basename(clonePath)) &&
    sessionCwd === sessionWorktreePath(clonePath, appSessionId);
  if (!fits) throw new Error('The remote worktree path does not match its provisioned workspace layout.');
  return clonePath;
}
