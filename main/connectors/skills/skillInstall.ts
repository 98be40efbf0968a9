// Copies the files and folders that the user selected into the skills folder: skill folders, folders that contain
// skills, and single Markdown files.
import { existsSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { errorMessage } from '@/main/core/errors';
import type { SkillInstallResult, SkillSummary } from '@/shared/types/skills';
import { isHiddenSkillName } from '@/shared/utils/skillCommands';
import { replaceFolder } from './replaceFolder';
import { SKILL_FILENAME } from './skillDirs';
import { parseFrontmatterFields, readValidSkillFile, SkillValidationError } from './skillFile';
import { assertNoSymlinks, assertSafeSkillName, unsafeSkillDir } from './skillGuards';

const isMarkdown = (name: string): boolean => /\.md$/i.test(name);

/**
 * Whether the skill also needs what is next to its file, such as scripts. Its folder then has its name. A program's folder
 * can have this name too, but it is a repository or contains links.
 */
async function isPartOfFolder(file: string, text: string): Promise<boolean> {
  const folder = path.dirname(file);
  if (path.basename(file) !== SKILL_FILENAME) return false;
  if (path.basename(folder) !== parseFrontmatterFields(text).name) return false;
  const entries = await fs.readdir(folder, { recursive: true, withFileTypes: true });
  return entries.length > 1 && !entries.some((entry) => entry.isSymbolicLink() || entry.name === '.git');
}

/**
 * Without the number that browsers, and `folderFor` below, add to a name that is already in use. Such folders can contain
 * versions of the same skill.
 */
const withoutNumber = (folder: string): string => folder.replace(/(?:[-\s(]+\d+\)?)+$/, '').toLowerCase();

/** Also true for a linked file. The installation then rejects it with a reason. */
const containsSkillFile = (dir: string): Promise<boolean> =>
  fs.stat(path.join(dir, SKILL_FILENAME)).then(
    (stats) => stats.isFile(),
    () => false,
  );

export class SkillInstall {
  readonly result: SkillInstallResult = { added: [], errors: [] };
  private readonly namesByDir: Map<string, string>;

  constructor(
    private readonly skillsDir: string,
    installed: readonly SkillSummary[],
  ) {
    this.namesByDir = new Map(installed.map(({ dirName, name }) => [dirName, name]));
  }

  /** Never rejects. If something can't be installed, it is added to the errors in the result. */
  add(picked: string): Promise<void> {
    return this.attempt(picked, async () => {
      const stats = await fs.lstat(picked);
      if (stats.isSymbolicLink()) throw new Error('Skill paths must not be symbolic links');
      if (stats.isFile()) return this.addFile(picked);
      if (!stats.isDirectory()) throw new Error('Not a markdown file');
      await ((await containsSkillFile(picked)) ? this.addFolder(picked) : this.addFolderOfSkills(picked));
    });
  }

  private async attempt(source: string, install: () => Promise<void>): Promise<void> {
    try {
      await install();
    } catch (error) {
      this.result.errors.push({ path: source, message: errorMessage(error) });
    }
  }

  private async addFolder(dir: string): Promise<void> {
    const text = await readValidSkillFile(path.join(dir, SKILL_FILENAME));
    await assertNoSymlinks(dir);
    const folder = await this.folderFor('folder', path.basename(dir), text);
    await this.place(folder, text, (target) => fs.cp(dir, target, { recursive: true }));
  }

  private async addFile(file: string): Promise<void> {
    if (!isMarkdown(file)) throw new Error('Not a markdown file');
    const text = await readValidSkillFile(file);
    if (await isPartOfFolder(file, text)) return this.addFolder(path.dirname(file));
    const folder = await this.folderFor('file', path.basename(file).slice(0, -'.md'.length), text);
    await this.place(folder, text, async (target) => {
      await fs.mkdir(target);
      await fs.copyFile(file, path.join(target, SKILL_FILENAME));
    });
  }

  /**
   * The folder keeps the name of what the user selected. If another skill is already there, a number is added, because
   * many files are called SKILL.md, and many folders "skill".
   */
  private async folderFor(selected: 'file' | 'folder', own: string, text: string): Promise<string> {
    assertSafeSkillName(own);
    const holder = this.folderWith(parseFrontmatterFields(text).name);
    if (holder !== undefined && withoutNumber(holder) === withoutNumber(own)) {
      const files = await fs.readdir(path.join(this.skillsDir, holder));
      // A single file can't replace a skill that also has scripts.
      if (selected === 'folder' || files.length === 1) return holder;
    }
    let free = own;
    for (let number = 2; existsSync(path.join(this.skillsDir, free)); number++) free = `${own}-${number}`;
    return free;
  }

  private folderWith(name: string | undefined): string | undefined {
    return [...this.namesByDir].findLast(([, taken]) => taken === name)?.[0];
  }

  private async addFolderOfSkills(parent: string): Promise<void> {
    const entries = await fs.readdir(parent, { withFileTypes: true });
    const within = (name: string) => path.join(parent, name);
    const folders: string[] = [];
    for (const entry of entries) {
      if (entry.isDirectory() && (await containsSkillFile(within(entry.name)))) folders.push(within(entry.name));
    }
    const files = entries.filter((entry) => entry.isFile() && isMarkdown(entry.name)).map(({ name }) => within(name));
    const countResults = () => this.result.added.length + this.result.errors.length;
    const before = countResults();
    for (const folder of folders) await this.attempt(folder, () => this.addFolder(folder));
    for (const file of files) {
      await this.attempt(file, () =>
        this.addFile(file).catch((error: unknown) => {
          // Ignore files such as a README, which the user didn't select as a skill.
          if (!(error instanceof SkillValidationError)) throw error;
        }),
      );
    }
    if (countResults() === before) throw new Error('No skills found: no SKILL.md here or in any subdirectory');
  }

  private async place(dirName: string, text: string, copy: (target: string) => Promise<void>): Promise<void> {
    const { name = '' } = parseFrontmatterFields(text);
    // Hidden skills are never listed, and the application's own skills must not be replaced.
    if (dirName.startsWith('.') || isHiddenSkillName(dirName) || isHiddenSkillName(name)) throw unsafeSkillDir(dirName);
    const holder = this.folderWith(name);
    if (holder !== undefined && holder !== dirName)
      throw new SkillValidationError(`a skill named "${name}" is already installed (in "${holder}")`);
    await replaceFolder(path.join(this.skillsDir, dirName), copy);
    this.result.added.push(dirName);
    this.namesByDir.set(dirName, name);
  }
}
