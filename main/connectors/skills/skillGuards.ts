// Ensures that changes stay inside the skills folder and don't affect the application's own skills.
import fs from 'node:fs/promises';
import path from 'node:path';
import { isEnoent } from '@/main/core/errors';

export const unsafeSkillDir = (dirName: string) => new Error(`Unsafe or protected skill directory: ${dirName}`);
const escapedSkillDir = (dirName: string) => new Error(`Skill directory escapes the skills root: ${dirName}`);

export function assertSafeSkillName(name: string): void {
  if (/^\.*$/.test(name)) throw new Error('Skill name must not be empty or dots only');
}

export async function assertNoSymlinks(dir: string): Promise<void> {
  const entries = await fs.readdir(dir, { recursive: true, withFileTypes: true });
  const link = entries.find((entry) => entry.isSymbolicLink());
  if (link) throw new Error(`Skill folder must not contain symbolic links (${link.name})`);
}

export function isContainedPath(root: string, target: string): boolean {
  const relative = path.relative(root, target);
  const leadsOut = relative === '..' || relative.startsWith(`..${path.sep}`);
  return relative !== '' && !leadsOut && !path.isAbsolute(relative);
}

/** Resolves the folder name from the page, whose levels are separated by "/". */
export function resolveDeletionTarget(root: string, dirName: string): string {
  const parts = dirName.split('/');
  const name = parts.at(-1) ?? '';
  assertSafeSkillName(name);
  const isForeign =
    dirName.includes('\0') ||
    (process.platform === 'win32' && dirName.includes('\\')) ||
    path.posix.isAbsolute(dirName) ||
    path.win32.isAbsolute(dirName);
  if (isForeign || parts.some((part) => part === '' || part.startsWith('.'))) throw unsafeSkillDir(dirName);
  const target = path.resolve(root, ...parts);
  if (!isContainedPath(path.resolve(root), target)) throw escapedSkillDir(dirName);
  return target;
}

/** Returns false if the folder no longer exists. */
export async function validateDeletionTarget(root: string, target: string, dirName: string): Promise<boolean> {
  try {
    const stats = await fs.lstat(target);
    if (stats.isSymbolicLink()) throw new Error('Skill directories must not be symbolic links');
    if (!stats.isDirectory()) throw new Error('Skill target is not a directory');
    // A parent folder may be a link.
    if (!isContainedPath(await fs.realpath(root), await fs.realpath(target))) throw escapedSkillDir(dirName);
    return true;
  } catch (error) {
    if (isEnoent(error)) return false;
    throw error;
  }
}
