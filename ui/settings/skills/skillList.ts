// What the skills' table shows of them.
import type { SkillSummary } from '@/shared/types/skills';

/** Those that hold the text, in any letter case. */
export function filterSkills(skills: readonly SkillSummary[], query: string): readonly SkillSummary[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return skills;
  return skills.filter(({ name, description, dirName }) =>
    [name, description, dirName].some((text) => text.toLowerCase().includes(wanted)),
  );
}

const dateFormat = new Intl.DateTimeFormat(undefined, { year: '2-digit', month: 'numeric', day: 'numeric' });

export const formatUpdatedAt = (updatedAt: number): string => dateFormat.format(updatedAt);
