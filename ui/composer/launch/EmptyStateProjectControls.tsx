// The row above the composer of a new session that shows where the session will work.
import { House, TriangleAlert } from 'lucide-react';
import { HOME_PROJECT_ID } from '@/shared/types/project';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { cn } from '@/ui/foundation/kit/cn';
import { ChoiceMark, DropdownMenuItem, DropdownMenuSeparator } from '@/ui/foundation/kit/DropdownMenu';
import { PathText } from '@/ui/foundation/kit/PathText';
import { Separator } from '@/ui/foundation/kit/Separator';
import { DEFAULT_PROJECT_NAME } from '@/ui/foundation/stores/projectStore';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import type { NewSession } from '../newSession';
import { SelectorFrame, useDropdownOpenState } from '../selectors/SelectorFrame';
import { buildMechanicsMessage, buildRemoteMechanicsMessage, type GitStart } from './branches';
import { BranchSelector } from './BranchSelector';
import { ComposerControlPill } from './ComposerControlPill';
import { EnvironmentToggle } from './EnvironmentToggle';

export function EmptyStateProjectControls({ newSession }: { newSession: NewSession }) {
  const { draftId, choose, hasWorkspace, isRemote, git, problem } = newSession;
  return (
    <div className="@container mb-2 shrink-0">
      <div className={cn('flex items-center gap-2', hasWorkspace && '@max-xl:flex-wrap')}>
        <ProjectSelector
          newSession={newSession}
          // Keeps one long name from taking all the room of another.
          className={(git || problem) && 'max-w-2/5 shrink-0'}
        />
        {hasWorkspace && (
          // A long branch or message next to it must not cover the buttons.
          <div className="shrink-0">
            <EnvironmentToggle
              value={isRemote ? 'remote' : 'local'}
              onChange={(environment) => choose({ environment })}
            />
          </div>
        )}
        {problem ? (
          <NoWorktreeNotice problem={problem} />
        ) : (
          git && <ComposerLaunchControls key={draftId} git={git} newSession={newSession} />
        )}
      </div>
    </div>
  );
}

const NoWorktreeNotice = ({ problem }: { problem: string }) => (
  <ComposerControlPill
    tooltipLabel="Why there is no worktree"
    tooltip={`Without a worktree, the agent works directly in your project folder.\n\n${problem}`}
  >
    <TriangleAlert aria-hidden className="ml-2.5 size-3.5 shrink-0 text-attention" />
    <span {...USER_CONTENT} title={problem} className="truncate px-1.5">
      {`No worktree: ${problem}`}
    </span>
  </ComposerControlPill>
);

function ComposerLaunchControls({ git, newSession }: { git: GitStart; newSession: NewSession }) {
  const { repoPath, options, baseRef } = git;
  const { choose, isRemote, settings } = newSession;
  const { isWorktree } = settings;
  return (
    <ComposerControlPill
      tooltipLabel="How branch selection works"
      tooltip={isRemote ? buildRemoteMechanicsMessage(baseRef) : buildMechanicsMessage(options, baseRef, isWorktree)}
    >
      <BranchSelector
        repoPath={repoPath}
        options={options}
        selected={baseRef}
        onSelect={(branch) => choose({ branch })}
      />
      <Separator orientation="vertical" className="mx-0.5 h-4" />
      <WorktreeToggle checked={isWorktree} onCheckedChange={(checked) => choose({ isWorktree: checked })} />
    </ComposerControlPill>
  );
}

interface WorktreeToggleProps {
  checked: boolean;
  onCheckedChange(checked: boolean): void;
}

const WorktreeToggle = ({ checked, onCheckedChange }: WorktreeToggleProps) => (
  <label
    // Keeps the caret in the text. A click on a label would move the focus to the checkbox, and typing a space would
    // toggle it again.
    onMouseDown={(event) => event.preventDefault()}
    onClick={(event) => {
      if (event.target !== event.currentTarget) return;
      event.preventDefault();
      onCheckedChange(!checked);
    }}
    className="flex h-full shrink-0 items-center gap-1.5 pr-1 pl-2 transition-colors hover:text-foreground"
  >
    <Checkbox aria-label="Use worktree" checked={checked} onCheckedChange={onCheckedChange} />
    Worktree
  </label>
);

interface ProjectSelectorProps {
  newSession: NewSession;
  className?: string;
}

function ProjectSelector({ newSession, className }: ProjectSelectorProps) {
  const { projects, selectedProjectId, name: label = DEFAULT_PROJECT_NAME, pick } = newSession;
  const openState = useDropdownOpenState(undefined, undefined);
  const offered = projects.filter(({ isDefault }) => !isDefault);
  const isHome = selectedProjectId === HOME_PROJECT_ID;
  return (
    <SelectorFrame
      {...openState}
      label={<span {...USER_CONTENT}>{label}</span>}
      aria-label={`Project: ${label}`}
      title={`Project: ${label}`}
      icon={isHome && <House className="size-3.5" />}
      className={cn('max-w-full min-w-0 rounded-full border bg-surface px-2.5', className)}
    >
      {offered.map(({ id, name, folderPath }) => (
        <ProjectOptionItem
          key={id}
          label={name}
          folderPath={folderPath}
          isSelected={id === selectedProjectId}
          onSelect={() => pick(id)}
        />
      ))}
      {offered.length > 0 && <DropdownMenuSeparator />}
      <ProjectOptionItem
        label={DEFAULT_PROJECT_NAME}
        isHome
        isSelected={isHome}
        onSelect={() => pick(HOME_PROJECT_ID)}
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
  <DropdownMenuItem aria-current={isSelected || undefined} onSelect={onSelect}>
    {isHome && <House />}
    <span className="min-w-0 flex-1">
      <span {...USER_CONTENT} className="block truncate font-medium">
        {label}
      </span>
      {folderPath && <PathText path={folderPath} className="text-xs text-muted-foreground" />}
    </span>
    <ChoiceMark isChosen={isSelected} />
  </DropdownMenuItem>
);
