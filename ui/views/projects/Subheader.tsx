// The bar that chooses whether a mode shows the sessions of a single project or of all projects.
import { House, Plus } from 'lucide-react';
import { useState, type ReactElement, type ReactNode } from 'react';
import { orderProjectsDefaultFirst, projectLabel } from '@/shared/utils/projects';
import { cn } from '@/ui/foundation/kit/cn';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore, type ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { CreateProjectModal } from './CreateProjectModal';
import { ProjectOptions } from './ProjectOptions';
import type { ProjectRef } from './RenameProjectDialog';

const show = (view: ActiveProjectView): void => useSessionUiStore.getState().setActiveProject(view);
const showProject = (projectId: string): void => show({ view: 'project', projectId });

/** Used in place of a project's id. */
const ALL = '';
const tabElementId = (id: string): string => `project-tab-${id}`;

export function Subheader() {
  const projects = useProjectStore((state) => state.projects);
  const activeProject = useSessionUiStore((state) => state.activeProject);
  const [isCreating, setCreating] = useState(false);
  const ordered = orderProjectsDefaultFirst(projects);
  return (
    <div className="flex shrink-0 items-center gap-1 overflow-x-auto border-b px-2 py-1.5 [scrollbar-width:none]">
      {/* A tablist may only contain tabs. It refers to them by id, because each has a menu beside it. */}
      <div
        role="tablist"
        aria-label="Project"
        className="absolute"
        aria-owns={[ALL, ...ordered.map(({ id }) => id)].map(tabElementId).join(' ')}
      />
      <TabButton
        id={ALL}
        label="All projects"
        active={activeProject.view === 'all'}
        onClick={() => show({ view: 'all' })}
      />
      {ordered.map(({ id, isDefault = false }) => (
        <ProjectTab
          key={id}
          project={{ id, label: projectLabel(id, projects) }}
          active={activeProject.view === 'project' && activeProject.projectId === id}
          isDefault={isDefault}
        />
      ))}
      <button type="button" onClick={() => setCreating(true)} className={cn(TAB, 'gap-1.5 px-2.5 hover:bg-hover')}>
        <Plus className="size-3.5" />
        New project
      </button>
      <CreateProjectModal open={isCreating} onOpenChange={setCreating} onCreated={showProject} />
    </div>
  );
}

const TAB = 'flex h-7 shrink-0 items-center rounded-md text-muted-foreground transition-colors';

interface TabButtonProps {
  /** The tablist refers to the tab by this id. */
  id: string;
  label: string;
  active: boolean;
  onClick(): void;
  icon?: ReactElement;
  /** Shown beside the label. */
  menu?: ReactNode;
}

const TabButton = ({ id, label, active, onClick, icon, menu }: TabButtonProps) => (
  <div className={cn(TAB, active ? 'bg-selected font-medium text-foreground' : 'hover:bg-hover', menu && 'pr-1')}>
    <button
      type="button"
      role="tab"
      id={tabElementId(id)}
      aria-selected={active}
      onClick={onClick}
      className={cn('flex h-full items-center gap-1.5 rounded-md pl-2.5 -outline-offset-2', menu ? 'pr-1' : 'pr-2.5')}
    >
      {icon}
      <span {...USER_CONTENT} className="max-w-48 truncate">
        {label}
      </span>
    </button>
    {menu}
  </div>
);

interface ProjectTabProps {
  project: ProjectRef;
  active: boolean;
  isDefault: boolean;
}

const ProjectTab = ({ project, active, isDefault }: ProjectTabProps) => (
  <TabButton
    id={project.id}
    label={project.label}
    active={active}
    onClick={() => showProject(project.id)}
    icon={isDefault ? <House className="size-3.5" /> : undefined}
    menu={<ProjectOptions project={project} canRename={!isDefault} />}
  />
);
