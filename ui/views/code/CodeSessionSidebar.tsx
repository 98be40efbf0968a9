// Every code session beside the one on screen: by project, and the archive of all projects below.
import { Archive, House, Plus } from 'lucide-react';
import { memo, useCallback, useMemo, useState } from 'react';
import type { SessionMetaView } from '@/bridge/events';
import { projectGroupSectionKey } from '@/shared/utils/projects';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useCodeSessionStore } from '@/ui/foundation/session/sessionStore';
import { CreateProjectModal } from '../projects/CreateProjectModal';
import { openSession } from '../sessions/openSession';
import { SessionHeader, SessionSidebar, type SidebarSection } from '../sessions/SessionSidebar';
import { CodeProjectGroupActions } from './CodeProjectGroupActions';
import { buildCodeProjectGroups, type CodeProjectGroup } from './projectGroups';
import { useProjectActivation } from './useProjectActivation';
import type { CodeSessions } from './useShownSession';

const ARCHIVE: SidebarSection = { key: 'archive', label: 'Archive', icon: <Archive className="size-3.5" /> };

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
  ARCHIVE,
];

const startComposing = (): void => useCodeSessionStore.getState().startComposingNew();

export const CodeSessionSidebar = memo(function CodeSessionSidebar({ projects, sessions }: CodeSessions) {
  const activeSessionId = useCodeSessionStore((state) => state.activeSessionId);
  const [isCreatingProject, setCreatingProject] = useState(false);
  const { activateProject, activateProjectOf } = useProjectActivation();
  const { sections, grouped } = useMemo(() => {
    const groups = buildCodeProjectGroups(projects, sessions);
    const composeIn = (projectId: string) => {
      activateProject(projectId);
      startComposing();
    };
    return {
      sections: buildCodeSections(groups, composeIn),
      grouped: {
        ...Object.fromEntries(groups.map((group) => [projectGroupSectionKey(group.projectId), group.sessions])),
        [ARCHIVE.key]: sortSessionsPinnedFirst(sessions.filter(({ archived }) => archived)),
      },
    };
  }, [projects, sessions, activateProject]);
  const select = useCallback(
    (session: SessionMetaView, sectionKey: string) => {
      void openSession('code', session.id);
      activateProjectOf(session, sectionKey);
    },
    [activateProjectOf],
  );

  return (
    <>
      <SessionSidebar
        sections={sections}
        grouped={grouped}
        header={<SessionHeader label="New session" isComposing={!activeSessionId} onStartComposing={startComposing} />}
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
        activeSessionId={activeSessionId}
        onSelect={select}
      />
      <CreateProjectModal open={isCreatingProject} onOpenChange={setCreatingProject} onCreated={activateProject} />
    </>
  );
});
