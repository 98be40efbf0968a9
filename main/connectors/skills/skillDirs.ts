// Finds the skills in a folder. A skill is a folder with a skill file in it; no symbolic link is followed.
import fs from 'node:fs/promises';
import path from 'node:path';

export const SKILL_FILENAME = 'SKILL.md';
const MAX_NESTING_DEPTH = 3;

/** Their paths below the root, with "/" between the levels, sorted. What cannot be read is left out. */
export async function listInstalledSkillDirs(root: string): Promise<string[]> {
  return (await scanSkillDirs(root, 1)).sort();
}

async function scanSkillDirs(dir: string, depth: number): Promise<string[]> {
  if (depth > MAX_NESTING_DEPTH) return [];
  const found: string[] = [];
  for (const entry of await fs.readdir(dir, { withFileTypes: true }).catch(() => [])) {
    const { name } = entry;
    if (!entry.isDirectory() || name.startsWith('.')) continue;
    const inner = path.join(dir, name);
    if (!(await isSkillDir(inner))) {
      found.push(...(await scanSkillDirs(inner, depth + 1)).map((deeper) => `${name}/${deeper}`));
    } else if (await isReadable(path.join(inner, SKILL_FILENAME))) {
      found.push(name);
    }
  }
  return found;
}

/** Whether the folder itself is a skill, and nothing below it one of its own. */
export const isSkillDir = (dir: string): Promise<boolean> =>
  fs.lstat(path.join(dir, SKILL_FILENAME)).then(
    (stats) => stats.isFile(),
    () => false,
  );

const isReadable = (file: string): Promise<boolean> =>
  fs.access(file, fs.constants.R_OK).then(
    () => true,
    () => false,
  );
