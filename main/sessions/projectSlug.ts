// Derives a project's id from its name.
import { createHash } from 'node:crypto';
import { HOME_PROJECT_ID } from '@/shared/types/project';

/** Ids are used as keys of plain objects, and every plain object already seems to contain "constructor". */
const RESERVED_IDS = [HOME_PROJECT_ID, 'constructor'];

/**
 * Returns the name's letters and digits (of any script) in lower case, with single hyphens between the words. If there
 * are none, or if the result is a reserved id, a hash of the name is appended.
 */
export function projectSlug(name: string): string {
  const words =
    name
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const slug = words.join('-');
  if (slug && !RESERVED_IDS.includes(slug)) return slug;
  return `${slug || 'project'}-${createHash('sha256').update(name.trim()).digest('hex').slice(0, 8)}`;
}
