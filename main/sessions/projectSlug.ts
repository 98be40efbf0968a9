// The id that a project gets from its name.
import { createHash } from 'node:crypto';
import { HOME_PROJECT_ID } from '@/shared/types/project';

/** Ids are keys of plain records, and every such record seems to hold "constructor" already. */
const RESERVED_IDS = [HOME_PROJECT_ID, 'constructor'];

/**
 * Letters and digits of every script in lower case, with single hyphens between the words. A name without any, and
 * one that would take a reserved id, is told apart by a digest.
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
