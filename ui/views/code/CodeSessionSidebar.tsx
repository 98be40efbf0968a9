// The code mode's sidebar: the sessions by project, and one archive for all projects below them.
import { House, Plus } from 'lucide-react';
import { memo, useMemo, useState } from 'react';
import { projectGroupSectionKey } from '@/shared/utils/projects';
import { startComposing } from '@/ui/composer/launch/projectState';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { CreateProjectModal } from '../projects/CreateProjectModal';
import { ARCHIVE_SECTION, SessionHeader, SessionSidebar, type SidebarSection } from '../sessions/SessionSidebar';
import { useSessionSidebar } from '../sessions/useSessionSidebar';
import { CodeProjectGroupActions } from './CodeProjectGroupActions';
import { buildCodeProjectGroups, type CodeProjectGroup } from './projectGroups';
import { useProjectActivation } from './useProjectActivation';
import type { CodeSessions } from './useShownCodeSession';

const buildCodeSections = (
  groups: readonly CodeProjectGroup[],
  onNewSession: (projectId: string) => void,
): SidebarSection[] => [
  ...groups.map((group) => ({
    key: projectGroupSectionKey(group.projectId),
    label: group.label,
    icon: group.isDefault ? <House className="size-3.5" /> : undefined,
    menu: group.isKnown && <CodeProjectGroupActions group={group} onNewSession={onNewSession} />,
  })),
  ARCHIVE_SECTION,
];

export const CodeSessionSidebar = memo(function CodeSessionSidebar({ projects, sessions }: CodeSessions) {
  const activeSessionId = useCodeSessionStore((state) => state.activeSessionId);
  const [isCreatingProject, setCreatingProject] = useState(false);
  const { activateProject, activateProjectOf } = useProjectActivation();
  const sidebarViewModel = useSessionSidebar(sessions, 'global');
  const { archivedSessions } = sidebarViewModel;
  const { sections, grouped, composeIn } = useMemo(() => {
    const groups = buildCodeProjectGroups(projects, sessions);
    const composeIn = (projectId: string) => {
      activateProject(projectId);
      startComposing('code', projectId);
    };
    return {
      composeIn,
      sections: buildCodeSections(groups, composeIn),
      grouped: {
        ...Object.fromEntries(groups.map((group) => [projectGroupSectionKey(group.projectId), group.sessions])),
        [ARCHIVE_SECTION.key]: archivedSessions,
      },
    };
  }, [projects, sessions, archivedSessions, activateProject]);

  return (
    <>
      <SessionSidebar
        sections={sections}
        grouped={grouped}
        header={<SessionHeader label="New session" />}
        navigationHeader={
          <div className="flex h-7.5 items-center pl-2 text-xs text-muted-foreground">
            <h2 className="flex-1">Projects</h2>
            <IconButton
              icon={<Plus />}
              label="New project"
              onClick={() => setCreatingProject(true)}
              size="sm"
              className="mr-0.5"
            />
          </div>
        }
        sidebarViewModel={sidebarViewModel}
        activeSessionId={activeSessionId}
        pinning
        onSessionActivated={activateProjectOf}
      />
      <CreateProjectModal open={isCreatingProject} onOpenChange={setCreatingProject} onCreated={composeIn} />
    </>
  );
});
