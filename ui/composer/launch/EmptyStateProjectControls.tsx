// The row above the composer of a new session that says where the session will work.
import { House } from 'lucide-react';
import { HOME_PROJECT_ID, type Project } from '@/shared/types/project';
import { projectLabel } from '@/shared/utils/projects';
import { cn } from '@/ui/foundation/kit/cn';
import { DropdownMenuItem, DropdownMenuSeparator } from '@/ui/foundation/kit/DropdownMenu';
import { PathText } from '@/ui/foundation/kit/PathText';
import { DEFAULT_PROJECT_NAME } from '@/ui/foundation/stores/projectStore';
import { SelectorFrame, useDropdownOpenState } from '../selectors/SelectorFrame';

interface EmptyStateProjectControlsProps {
  projects: readonly Project[];
  /** A project's id, or `HOME_PROJECT_ID`. */
  selectedProjectId: string;
  onProjectSelect(projectId: string): void;
}

export const EmptyStateProjectControls = (props: EmptyStateProjectControlsProps) => (
  <div className="mb-2 flex shrink-0 items-center gap-2">
    <ProjectSelector
      projects={props.projects}
      selectedProjectId={props.selectedProjectId}
      onSelect={props.onProjectSelect}
    />
  </div>
);

interface ProjectSelectorProps {
  projects: readonly Project[];
  selectedProjectId: string;
  onSelect(projectId: string): void;
}

function ProjectSelector({ projects, selectedProjectId, onSelect }: ProjectSelectorProps) {
  const openState = useDropdownOpenState(undefined, undefined);
  const offered = projects.filter(({ isDefault }) => !isDefault);
  const isHome = selectedProjectId === HOME_PROJECT_ID;
  const label = isHome ? DEFAULT_PROJECT_NAME : projectLabel(selectedProjectId, projects);
  return (
    <SelectorFrame
      {...openState}
      label={label}
      aria-label={`Project: ${label}`}
      title={`Project: ${label}`}
      icon={isHome && <House className="size-3.5" />}
      className="max-w-full min-w-0 rounded-full border bg-surface px-2.5"
    >
      {offered.map(({ id, name, folderPath }) => (
        <ProjectOptionItem
          key={id}
          label={name}
          folderPath={folderPath}
          isSelected={id === selectedProjectId}
          onSelect={() => onSelect(id)}
        />
      ))}
      {offered.length > 0 && <DropdownMenuSeparator />}
      <ProjectOptionItem
        label={DEFAULT_PROJECT_NAME}
        isHome
        isSelected={isHome}
        onSelect={() => onSelect(HOME_PROJECT_ID)}
      />
    </SelectorFrame>
  );
}

interface ProjectOptionItemProps {
  label: string;
  folderPath?: string;
  isHome?: boolean;
  isSelected: boolean;
  onSelect(): void;
}

const ProjectOptionItem = ({ label, folderPath, isHome, isSelected, onSelect }: ProjectOptionItemProps) => (
  <DropdownMenuItem
    aria-current={isSelected || undefined}
    onSelect={onSelect}
    className={cn(isSelected && 'bg-accent-soft')}
  >
    {isHome && <House />}
    <span className="min-w-0 flex-1">
      <span className="block truncate font-medium">{label}</span>
      {folderPath && <PathText path={folderPath} className="text-xs text-muted-foreground" />}
    </span>
  </DropdownMenuItem>
);
