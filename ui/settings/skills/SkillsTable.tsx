// The table of the user's skills.
import { FolderOpen, Trash2 } from 'lucide-react';
import { memo, type ComponentProps } from 'react';
import type { SkillSummary } from '@/shared/types/skills';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { revealInFileManager, revealInFileManagerLabel } from '@/ui/foundation/kit/shellActions';
import { formatUpdatedAt } from './skillList';

const ROW =
  'grid grid-cols-[minmax(0,2fr)_minmax(0,3fr)_5.5rem_3.5rem] items-center gap-x-3 border-b px-2 text-left ' +
  '@max-md:grid-cols-[minmax(0,1fr)_minmax(0,1fr)_4.75rem_3.5rem]';

/** Uses the browser's tooltip: one of our own for each button would take longer to render than the rest of the row. */
const RowButton = ({ label, ...props }: Omit<ComponentProps<typeof IconButton>, 'size'>) => (
  <IconButton label={label} title={label} withTooltip={false} size="sm" {...props} />
);

interface SkillActions {
  onDelete: (dirName: string, name: string) => void;
}

/** Receives the skill's values as separate props, so that `memo` works although a reloaded list has new objects. */
const SkillRow = memo(function SkillRow({
  dirName,
  updatedAt,
  skillFilePath,
  onDelete,
  ...texts
}: SkillSummary & SkillActions) {
  const name = showInvisibleCharacters(texts.name);
  const description = showInvisibleCharacters(texts.description);
  return (
    // The browser only lays out rows that are near the visible area.
    <tr className={cn(ROW, 'h-9 [contain-intrinsic-height:--spacing(9)] [content-visibility:auto] hover:bg-hover')}>
      <td title={name} className="truncate font-medium">
        {name}
      </td>
      <td title={description} className="truncate text-muted-foreground">
        {description}
      </td>
      <td className="truncate text-muted-foreground">{formatUpdatedAt(updatedAt)}</td>
      <td className="flex justify-end">
        <RowButton
          label={revealInFileManagerLabel()}
          icon={<FolderOpen />}
          onClick={() => void revealInFileManager(skillFilePath)}
        />
        <RowButton label={`Delete ${name}`} icon={<Trash2 />} onClick={() => onDelete(dirName, name)} />
      </td>
    </tr>
  );
});

export const SkillsTable = ({ skills, onDelete }: SkillActions & { skills: readonly SkillSummary[] }) => (
  <table className="block">
    <thead className="sticky top-0 z-1 block bg-background text-xs text-muted-foreground">
      <tr className={cn(ROW, 'h-8')}>
        <th className="truncate font-medium">Skill</th>
        <th className="truncate font-medium">Description</th>
        <th className="truncate font-medium">Last updated</th>
        <th aria-label="Actions" />
      </tr>
    </thead>
    <tbody className="block">
      {skills.map((skill) => (
        <SkillRow key={skill.dirName} {...skill} onDelete={onDelete} />
      ))}
    </tbody>
  </table>
);
