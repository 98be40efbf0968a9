// Locations of the application's folders in a remote workspace. Each project has one folder. If the project is a
// repository, this folder contains a clone for all sessions, and the clone contains a worktree for each session.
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

/** Throws if the folder isn't a worktree of this session, so that nothing else can be deleted. */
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
