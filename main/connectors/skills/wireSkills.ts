// Builds what the application does with the agent's skills folder.
import type { Emit } from '@/bridge/events';
import type { PlatformHost } from '@/main/core/platformHost';
import { removeLegacyTavrinSkillCopies } from './legacySkills';
import { clearCutOffReplacements } from './replaceFolder';
import { SkillsService } from './skillsService';
import { SkillsWatcher } from './skillsWatcher';

export function wireSkills({ editor, paths }: PlatformHost, post: Emit) {
  const skillsDir = paths.harnessSkillsDir();
  const skillsService = new SkillsService({ pickPaths: editor.pickSkillPaths, skillsDir: paths.harnessSkillsDir });
  const skillsWatcher = new SkillsWatcher({ skillsService, post });
  removeLegacyTavrinSkillCopies(skillsDir);
  void clearCutOffReplacements(skillsDir);
  return { skillsService, skillsWatcher };
}
