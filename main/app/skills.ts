// Creates the services for the agent's skills folder.
import type { Emit } from '@/bridge/events';
import { removeLegacyTavrinSkillCopies } from '@/main/connectors/skills/legacySkills';
import { cleanUpInterruptedReplacements } from '@/main/connectors/skills/replaceFolder';
import { SkillsService } from '@/main/connectors/skills/skillsService';
import { SkillsWatcher } from '@/main/connectors/skills/skillsWatcher';
import type { PlatformHost } from '@/main/core/platformHost';

export function wireSkills({ editor, paths }: PlatformHost, post: Emit) {
  const skillsDir = paths.harnessSkillsDir();
  const skillsService = new SkillsService({ pickPaths: editor.pickSkillPaths, skillsDir: paths.harnessSkillsDir });
  const skillsWatcher = new SkillsWatcher({ skillsService, post });
  removeLegacyTavrinSkillCopies(skillsDir);
  void cleanUpInterruptedReplacements(skillsDir);
  return { skillsService, skillsWatcher };
}
