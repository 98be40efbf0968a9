// Manages the agent's skills folder for the user: lists, installs and deletes skills.
import fs from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { removeFolder } from '@/main/core/removeFolder';
import type { SkillInstallResult, SkillSummary } from '@/shared/types/skills';
import { isHiddenSkillName, onlyUserInvocableSkills } from '@/shared/utils/skillCommands';
import { listInstalledSkillDirs, SKILL_FILENAME } from './skillDirs';
import { parseFrontmatterFields, readSkillStart } from './skillFile';
import { resolveDeletionTarget, unsafeSkillDir, validateDeletionTarget } from './skillGuards';
import { SkillInstall } from './skillInstall';

const PARALLEL_READS = 16;

interface SkillsServiceDeps {
  pickPaths(): Promise<string[]>;
  /** Called for each operation, because the folder can change. */
  skillsDir(): string;
}

export class SkillsService {
  constructor(private readonly deps: SkillsServiceDeps) {}

  /** Includes hidden skills. */
  async list(): Promise<SkillSummary[]> {
    const root = this.deps.skillsDir();
    const dirNames = await listInstalledSkillDirs(root);
    // Ignore a skill that has been deleted in the meantime.
    const read = (dirName: string) => readSummary(root, dirName).catch(() => undefined);
    return (await inBatches(PARALLEL_READS, dirNames, read)).filter((summary) => summary !== undefined);
  }

  async uploadFromComputer(): Promise<SkillInstallResult> {
    return this.install(await this.deps.pickPaths());
  }

  async install(paths: readonly string[]): Promise<SkillInstallResult> {
    if (paths.length === 0) return { added: [], errors: [] };
    const root = this.deps.skillsDir();
    await fs.mkdir(root, { recursive: true });
    const install = new SkillInstall(root, await this.list());
    for (const picked of paths) await install.add(picked);
    return install.result;
  }

  /** Succeeds if the skill has already been deleted. */
  async delete(dirName: string): Promise<void> {
    const root = this.deps.skillsDir();
    const isListed = onlyUserInvocableSkills(await this.list()).some((skill) => skill.dirName === dirName);
    // The user may have given a folder a reserved name. Everything that the settings list can also be deleted there.
    if (!isListed && isHiddenSkillName(path.posix.basename(dirName))) throw unsafeSkillDir(dirName);
    const target = resolveDeletionTarget(root, dirName);
    if (!(await validateDeletionTarget(root, target, dirName))) return;
    if (!isListed) throw new Error(`Skill is not user-deletable: ${dirName}`);
    await removeFolder(target);
  }
}

async function readSummary(root: string, dirName: string): Promise<SkillSummary> {
  const skillFilePath = path.join(root, dirName, SKILL_FILENAME);
  const [text, { mtimeMs }] = await Promise.all([readSkillStart(skillFilePath), fs.stat(skillFilePath)]);
  const { name, description = '' } = parseFrontmatterFields(text);
  return { dirName, name: name || dirName, description, updatedAt: mtimeMs, skillFilePath };
}
