// The user's skills, one a row.
import { FolderOpen, Trash2 } from 'lucide-react';
import { memo } from 'react';
import type { SkillSummary } from '@/shared/types/skills';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { revealInFileManager, revealInFileManagerLabel } from '@/ui/foundation/kit/shellActions';
import { formatUpdatedAt } from './skillList';

interface SkillActions {
  onDelete: (dirName: string, name: string) => void;
}

/** Gets the skill's values one by one: each list is a new one, and most of its skills are as they were. */
const SkillRow = memo(function SkillRow({
  dirName,
  name,
  description,
  updatedAt,
  skillFilePath,
  onDelete,
}: SkillSummary & SkillActions) {
  return (
    <tr className="hover:bg-hover">
      <td title={name} className="truncate border-b py-1.5 pr-4 pl-2 font-medium">
        {name}
      </td>
      <td title={description} className="truncate border-b py-1.5 pr-4 text-muted-foreground">
        {description}
      </td>
      <td className="truncate border-b py-1.5 pr-4 text-muted-foreground tabular-nums">{formatUpdatedAt(updatedAt)}</td>
      <td className="border-b py-1.5 pr-1 text-right whitespace-nowrap">
        <IconButton
          label={revealInFileManagerLabel()}
          icon={<FolderOpen />}
          size="sm"
          onClick={() => void revealInFileManager(skillFilePath)}
        />
        <IconButton label={`Delete ${name}`} icon={<Trash2 />} size="sm" onClick={() => onDelete(dirName, name)} />
      </td>
    </tr>
  );
});

const HEADING = 'border-b bg-background py-2 pr-4 text-left text-xs font-medium text-muted-foreground';

export const SkillsTable = ({ skills, onDelete }: SkillActions & { skills: readonly SkillSummary[] }) => (
  <table className="w-full table-fixed border-separate border-spacing-0">
    <thead className="sticky top-0 z-1">
      <tr>
        <th className={`${HEADING} w-[32%] pl-2`}>Skill</th>
        <th className={HEADING}>Description</th>
        <th className={`${HEADING} w-28`}>Last updated</th>
        <th aria-label="Actions" className={`${HEADING} w-16`} />
      </tr>
    </thead>
    <tbody>
      {skills.map((skill) => (
        <SkillRow key={skill.dirName} {...skill} onDelete={onDelete} />
      ))}
    </tbody>
  </table>
);
