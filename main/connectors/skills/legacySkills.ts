// Removes a skill about scheduled tasks that earlier versions installed, because the agent must no longer follow it.
import fs from 'node:fs';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { VEXEL_TAVRIN_SKILL_PREFIX } from '@/shared/utils/skillCommands';
import { SKILL_FILENAME } from './skillDirs';
import { parseFrontmatterFields } from './skillFile';

const LEGACY_NAME = 'scheduled-tasks';

export function removeLegacyTavrinSkillCopies(skillsDir: string): void {
  const ownName = VEXEL_TAVRIN_SKILL_PREFIX + LEGACY_NAME;
  removeSkillFile(skillsDir, ownName, ownName, (file) => fs.rmSync(file));
  // The user may have written a skill with this name, so rename the file instead of deleting it.
  removeSkillFile(skillsDir, LEGACY_NAME, LEGACY_NAME, setAside);
}

/** Removes only the skill's file, because a folder without it is no longer a skill. Never throws. */
function removeSkillFile(
  skillsDir: string,
  dirName: string,
  expectedName: string,
  remove: (file: string) => void,
): void {
  const file = path.join(skillsDir, dirName, SKILL_FILENAME);
  try {
    if (parseFrontmatterFields(fs.readFileSync(file, 'utf8')).name === expectedName) remove(file);
  } catch {
    // Usually the file doesn't exist.
  }
}

function setAside(file: string): void {
  const { dir, name, ext } = path.parse(file);
  for (let attempt = 1; ; attempt++) {
    const unused = path.join(dir, `${name}.old-${attempt}${ext}`);
    if (fs.existsSync(unused)) continue;
    fs.renameSync(file, unused);
    createLogger('skills').info({ file: unused }, 'a skill of an earlier version was set aside');
    return;
  }
}
