// The "Skills" section: lists, adds and deletes the user's skills.
import { Plus, Search, Upload, X } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { SkillSummary } from '@/shared/types/skills';
import { Button } from '@/ui/foundation/kit/Button';
import { DialogTitle } from '@/ui/foundation/kit/Dialog';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { FIELD } from '@/ui/foundation/kit/menuClasses';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { useMenuChoice } from '@/ui/foundation/kit/useMenuChoice';
import { useSkillsStore } from '@/ui/foundation/stores/skillsStore';
import { type SectionHeaderProps, SettingsSectionHeader } from '../layout';
import { DeleteSkillDialog } from './DeleteSkillDialog';
import { filterSkills } from './skillList';
import { SkillsTable } from './SkillsTable';

function SkillSearch() {
  const { searchQuery, setSearchQuery } = useSkillsStore();
  const field = useRef<HTMLInputElement>(null);
  return (
    <label
      className={`${FIELD} flex-1 pr-1 has-[input:focus-visible]:outline-2 has-[input:focus-visible]:outline-accent sm:w-56`}
    >
      <Search aria-hidden className="size-3.5 text-muted-foreground" />
      <input
        ref={field}
        aria-label="Search skills"
        placeholder="Search skills"
        autoComplete="off"
        spellCheck={false}
        value={searchQuery}
        onChange={({ target }) => setSearchQuery(target.value)}
        className="min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
      />
      {searchQuery && (
        <IconButton
          label="Clear search"
          icon={<X className="size-3.5" />}
          size="sm"
          withTooltip={false}
          onClick={() => {
            setSearchQuery('');
            field.current?.focus();
          }}
        />
      )}
    </label>
  );
}

function AddMenu() {
  const { button, choose, onCloseAutoFocus } = useMenuChoice();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button ref={button}>
          <Plus aria-hidden />
          Add
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
        <DropdownMenuItem onSelect={choose(() => void useSkillsStore.getState().uploadFromComputer())}>
          <Upload />
          Upload from computer
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

export const SkillsSectionHeader = ({ onClose }: SectionHeaderProps) => (
  <SettingsSectionHeader onClose={onClose}>
    <div className="-mt-1 flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
      <DialogTitle>Skills</DialogTitle>
      <div className="flex min-w-0 gap-2">
        <SkillSearch />
        <AddMenu />
      </div>
    </div>
  </SettingsSectionHeader>
);

function EmptyState({ hasSkills }: { hasSkills: boolean }) {
  const loading = useSkillsStore((state) => state.loading);
  const hasFailed = useSkillsStore((state) => state.loadError !== null);
  if (loading || hasFailed) return null;
  return <PaneNotice>{hasSkills ? 'No matching skills.' : 'No skills installed.'}</PaneNotice>;
}

export function SkillsSectionPanel() {
  const skills = useSkillsStore((state) => state.skills);
  const searchQuery = useSkillsStore((state) => state.searchQuery);
  const [skillToDelete, setSkillToDelete] = useState<Pick<SkillSummary, 'dirName' | 'name'>>();
  const shown = filterSkills(skills, searchQuery);
  const askToDelete = useCallback((dirName: string, name: string) => setSkillToDelete({ dirName, name }), []);

  useEffect(() => void useSkillsStore.getState().refresh(), []);

  return (
    <>
      <SkillsTable skills={shown} onDelete={askToDelete} />
      {shown.length === 0 && <EmptyState hasSkills={skills.length > 0} />}
      {skillToDelete && <DeleteSkillDialog {...skillToDelete} onClose={() => setSkillToDelete(undefined)} />}
    </>
  );
}
