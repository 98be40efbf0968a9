// In which folder a local session works. Chosen once, when the session first needs one; `predictCwd` tells the same
// folder beforehand and creates nothing.
import os from 'node:os';
import { makePrivateDir } from '@/main/core/privateFiles';
import type { ProjectStore } from '@/main/sessions/projectStore';
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import type { Session } from '@/shared/types/session';

/** As much of a session as the choice needs; a session that is still to be created has an empty id. */
export type SessionContext = Pick<Session, 'id' | 'scope'> & Partial<Pick<Session, 'projectId' | 'cwd' | 'isWorktree'>>;

export type CwdKind =
  | { kind: 'pinned'; cwd: string }
  | { kind: 'home' }
  /** No project folder to work in: a private one. */
  | { kind: 'fallback' }
  | { kind: 'folder'; project: Project };

export interface SessionCwdResolverDeps {
  projectStore: Pick<ProjectStore, 'listProjects'>;
  /** The private folder of a session. */
  scratchDir(sessionId: string): string;
  homeDir?(): string;
}

export class SessionCwdResolver {
  constructor(private readonly deps: SessionCwdResolverDeps) {}

  async classify({ scope, projectId, cwd }: SessionContext): Promise<CwdKind> {
    if (cwd) return { kind: 'pinned', cwd };
    if (scope === 'chat') return { kind: 'home' };
    const projects = projectId ? await this.deps.projectStore.listProjects() : [];
    const project = projects.find(({ id }) => id === projectId);
    // The page uses the default project's id before its record exists.
    if (project ? project.isDefault : projectId === HOME_PROJECT_ID) return { kind: 'home' };
    return project?.folderPath.trim() ? { kind: 'folder', project } : { kind: 'fallback' };
  }

  async predictCwd(session: SessionContext): Promise<string> {
    return this.cwdOf(session, await this.classify(session));
  }

  async resolve(session: SessionContext): Promise<{ cwd: string; isWorktree: boolean }> {
    const choice = await this.classify(session);
    const cwd = this.cwdOf(session, choice);
    if (choice.kind === 'fallback') await makePrivateDir(cwd);
    return { cwd, isWorktree: choice.kind === 'pinned' && session.isWorktree === true };
  }

  private cwdOf({ id }: SessionContext, choice: CwdKind): string {
    if (choice.kind === 'pinned') return choice.cwd;
    if (choice.kind === 'folder') return choice.project.folderPath;
    if (choice.kind === 'fallback' && id) return this.deps.scratchDir(id);
    return (this.deps.homeDir ?? os.homedir)();
  }
}
