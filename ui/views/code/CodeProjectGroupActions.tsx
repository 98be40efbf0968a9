// The actions of a project, at the end of its section header in the sidebar.
import { Plus } from 'lucide-react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { focusConversation } from '@/ui/foundation/kit/returnFocus';
import { ProjectOptions } from '../projects/ProjectOptions';
import { WITH_SECTION } from '../sessions/SessionSidebar';
import type { CodeProjectGroup } from './projectGroups';

interface CodeProjectGroupActionsProps {
  group: CodeProjectGroup;
  onNewSession(projectId: string): void;
}

export const CodeProjectGroupActions = ({ group, onNewSession }: CodeProjectGroupActionsProps) => (
  <span className="mr-0.5 flex">
    <ProjectOptions
      project={{ id: group.projectId, label: group.label }}
      canRename={!group.isDefault}
      className={WITH_SECTION}
    />
    <IconButton
      icon={<Plus />}
      label={`New session in ${group.label}`}
      onClick={() => {
        onNewSession(group.projectId);
        focusConversation();
      }}
      size="sm"
      className={WITH_SECTION}
    />
  </span>
);
