// Filters the skills and formats their dates for the table.
import type { SkillSummary } from '@/shared/types/skills';
import { formatTime } from '@/ui/foundation/kit/time';

/** Returns the skills that contain the text, in upper or lower case. */
export function filterSkills(skills: readonly SkillSummary[], query: string): readonly SkillSummary[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return skills;
  return skills.filter(({ name, description, dirName }) =>
    [name, description, dirName].some((text) => text.toLowerCase().includes(wanted)),
  );
}

export const formatUpdatedAt = (updatedAt: number): string =>
  formatTime(updatedAt, { year: '2-digit', month: 'numeric', day: 'numeric' });
