// Finds the skills in a folder. A skill is a folder that contains a skill file. Symbolic links are not followed.
import fs from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';

export const SKILL_FILENAME = 'SKILL.md';
const MAX_NESTING_DEPTH = 3;
const PARALLEL_SCANS = 16;

/** Returns sorted paths relative to the root, separated by "/". Unreadable folders are omitted. */
export async function listInstalledSkillDirs(root: string): Promise<string[]> {
  return (await scanSkillDirs(root, 1)).sort();
}

async function scanSkillDirs(dir: string, depth: number): Promise<string[]> {
  if (depth > MAX_NESTING_DEPTH) return [];
  const entries = await fs.readdir(dir, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'));
  const found = await inBatches(PARALLEL_SCANS, folders, async ({ name }) => {
    const inner = path.join(dir, name);
    if (await isSkillDir(inner)) return (await isReadable(path.join(inner, SKILL_FILENAME))) ? [name] : [];
    return (await scanSkillDirs(inner, depth + 1)).map((deeper) => `${name}/${deeper}`);
  });
  return found.flat();
}

/** Whether the folder itself is a skill. Folders inside a skill can't be skills. */
const isSkillDir = (dir: string): Promise<boolean> =>
  fs.lstat(path.join(dir, SKILL_FILENAME)).then(
    (stats) => stats.isFile(),
    () => false,
  );

const isReadable = (file: string): Promise<boolean> =>
  fs.access(file, fs.constants.R_OK).then(
    () => true,
    () => false,
  );
