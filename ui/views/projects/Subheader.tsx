// The bar by which a mode shows the sessions of one project or of all.
import { House, Plus } from 'lucide-react';
import { useState, type ReactElement } from 'react';
import { orderProjectsDefaultFirst, projectLabel } from '@/shared/utils/projects';
import { cn } from '@/ui/foundation/kit/cn';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionUiStore, type ActiveProjectView } from '@/ui/foundation/stores/sessionUiStore';
import { useProjects } from '../sessions/useSessionLists';
import { CreateProjectModal } from './CreateProjectModal';
import { ProjectOptions } from './ProjectOptions';
import type { ProjectRef } from './RenameProjectDialog';

const show = (view: ActiveProjectView): void => useSessionUiStore.getState().setActiveProject(view);
const showProject = (projectId: string): void => show({ view: 'project', projectId });

async function deleteProject(id: string): Promise<void> {
  await useProjectStore.getState().deleteProject(id);
  const { activeProject } = useSessionUiStore.getState();
  if (activeProject.view === 'project' && activeProject.projectId === id) show({ view: 'all' });
}

export function Subheader() {
  const { projects } = useProjects();
  const activeProject = useSessionUiStore((state) => state.activeProject);
  const [isCreating, setCreating] = useState(false);
  return (
    <div className="flex shrink-0 items-center gap-1 overflow-x-auto border-b px-2 py-1.5 [scrollbar-width:none]">
      <div role="tablist" aria-label="Project" className="flex items-center gap-1">
        <TabButton label="All projects" active={activeProject.view === 'all'} onClick={() => show({ view: 'all' })} />
        {orderProjectsDefaultFirst(projects).map(({ id, isDefault = false }) => (
          <ProjectTab
            key={id}
            project={{ id, label: projectLabel(id, projects) }}
            active={activeProject.view === 'project' && activeProject.projectId === id}
            isDefault={isDefault}
          />
        ))}
      </div>
      <button type="button" onClick={() => setCreating(true)} className={cn(TAB, 'px-2.5 hover:bg-hover')}>
        <Plus className="size-3.5" />
        New project
      </button>
      <CreateProjectModal open={isCreating} onOpenChange={setCreating} onCreated={showProject} />
    </div>
  );
}

const TAB = 'flex h-7 shrink-0 items-center gap-1.5 rounded-md text-muted-foreground transition-colors';

interface TabButtonProps {
  label: string;
  active: boolean;
  onClick(): void;
  icon?: ReactElement;
}

const TabButton = ({ label, active, onClick, icon }: TabButtonProps) => (
  <button
    type="button"
    role="tab"
    aria-selected={active}
    onClick={onClick}
    className={cn(TAB, 'px-2.5', active ? 'bg-selected font-medium text-foreground' : 'hover:bg-hover')}
  >
    {icon}
    <span className="max-w-48 truncate">{label}</span>
  </button>
);

interface ProjectTabProps {
  project: ProjectRef;
  active: boolean;
  isDefault: boolean;
}

const ProjectTab = ({ project, active, isDefault }: ProjectTabProps) => (
  <div className="group/tab flex items-center">
    <TabButton
      label={project.label}
      active={active}
      onClick={() => showProject(project.id)}
      icon={isDefault ? <House className="size-3.5" /> : undefined}
    />
    <ProjectOptions
      project={project}
      canRename={!isDefault}
      onDelete={deleteProject}
      className="opacity-0 group-hover/tab:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100"
    />
  </div>
);
