// Groups and orders the sessions of the code mode.
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { orderProjectsDefaultFirst, projectLabel } from '@/shared/utils/projects';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import type { ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';
import { pickFirstSidebarSession } from '../sessions/useModeSelectionGuard';

type Projects = readonly Project[];
type Sessions = readonly SessionMeta[];

export interface CodeProjectGroup {
  /** Empty for sessions without a project. */
  projectId: string;
  label: string;
  /** Whether the project is in the list of projects. */
  isKnown: boolean;
  isDefault: boolean;
  /** Doesn't include archived sessions. */
  sessions: Sessions;
}

/** Returns the listed projects, the default one first, and then projects that only exist in the records of sessions. */
export function buildCodeProjectGroups(projects: Projects, sessions: Sessions): CodeProjectGroup[] {
  const byProject = new Map<string, SessionMeta[]>();
  for (const session of sessions) {
    if (session.archived) continue;
    const group = byProject.get(session.projectId);
    if (group) group.push(session);
    else byProject.set(session.projectId, [session]);
  }
  const sessionsOf = (projectId: string) => sortSessionsPinnedFirst(byProject.get(projectId) ?? []);
  const known = new Set(projects.map(({ id }) => id));
  return [
    ...orderProjectsDefaultFirst(projects).map(({ id, isDefault }) => ({
      projectId: id,
      label: projectLabel(id, projects),
      isKnown: true,
      isDefault: !!isDefault,
      sessions: sessionsOf(id),
    })),
    ...[...byProject.keys()]
      .filter((id) => !known.has(id))
      .map((id) => ({
        projectId: id,
        label: id === '' ? 'No project' : projectLabel(id, projects),
        isKnown: false,
        isDefault: false,
        sessions: sessionsOf(id),
      })),
  ];
}

/** Picks the first session in the sidebar's order, or an archived one if there are no others. */
export const pickFirstCodeProjectSession = (projects: Projects, sessions: Sessions): SessionMeta | undefined =>
  buildCodeProjectGroups(projects, sessions).find((group) => group.sessions.length > 0)?.sessions[0] ??
  pickFirstSidebarSession(sessions);

/** Falls back to all projects if the chosen one no longer exists. */
export const resolveCodeActiveProject = (active: ActiveProjectView, projects: Projects): ActiveProjectView =>
  active.view === 'project' && projects.some(({ id }) => id === active.projectId) ? active : { view: 'all' };
