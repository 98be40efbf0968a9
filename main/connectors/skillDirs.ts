// Finds the skills in a folder. A skill is a folder with a skill file in it; no symbolic link is followed.
import fs from 'node:fs/promises';
import path from 'node:path';

const SKILL_FILENAME = 'SKILL.md';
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
    const skillFile = path.join(dir, name, SKILL_FILENAME);
    const stats = await fs.lstat(skillFile).catch(() => undefined);
    if (!stats?.isFile()) {
      found.push(...(await scanSkillDirs(path.join(dir, name), depth + 1)).map((inner) => `${name}/${inner}`));
    } else if (await isReadable(skillFile)) {
      found.push(name);
    }
  }
  return found;
}

const isReadable = (file: string): Promise<boolean> =>
  fs.access(file, fs.constants.R_OK).then(
    () => true,
    () => false,
  );
