import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { CONNECTOR_PREFIX, VEXEL_TAVRIN_SKILL_PREFIX } from '@/shared/utils/skillCommands';
import { useTempDir } from '@/test/support/tempDir';
import { removeLegacyTavrinSkillCopies } from './legacySkills';
import { cleanUpInterruptedReplacements } from './replaceFolder';
import { parseFrontmatterFields } from './skillFile';
import { SkillsService } from './skillsService';

const dir = useTempDir();
const inSkills = (name = '') => path.join(dir(), 'harness/skills', name);
const inHome = (name: string) => path.join(dir(), 'home', name);
let service: SkillsService;

beforeEach(() => {
  service = new SkillsService({ pickPaths: async () => [], skillsDir: () => inSkills() });
});

function write(file: string, text = ''): string {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, text);
  return file;
}
const skill = (name: string, description = '') => `---\nname: ${name}\ndescription: ${description}\n---\nBody`;
const writeSkill = (folder: string, name = path.basename(folder)) => write(`${folder}/SKILL.md`, skill(name));
const installed = async () => (await service.list()).map(({ dirName }) => dirName);
const filesIn = (folder: string) => fs.readdirSync(folder, { recursive: true }).sort();

it.each([
  ['---\r\nname: a\r\nuser-invocable: no\r\n---\r\n', { name: 'a', 'user-invocable': 'no' }],
  [`---  \nname: "it's"\nother: 'it's'\nodd: "\n---`, { name: "it's", other: "it's", odd: '"' }],
  [
    '---\nname: a\nname: b # c\ndescription: >-\n  name: d\n# name: e\nname : f\n----',
    { name: 'b # c', description: 'name: d' },
  ],
  [
    '---\r\na: |\r\n  One.\r\n\r\n  Two.\r\nb:\r\n  "One\r\n  Two"\r\nc: > 1\r\nd: >\r\n---',
    { a: 'One. Two.', b: 'One Two', c: '> 1', d: '' },
  ],
  ['---\nname: a\n', {}],
  ['---\n---\nname: a\n---\n', {}],
  ['----\nname: a\n---\n', {}],
])('reads the fields of %j', (text, fields) => {
  expect(parseFrontmatterFields(text)).toEqual(fields);
});

it('uses the folder’s name for a skill without front matter', async () => {
  write(inSkills('plain/SKILL.md'), 'Body');
  write(inSkills('a/b/SKILL.md'), skill('Named', 'Says what it does'));
  expect(await service.list()).toMatchObject([
    { dirName: 'a/b', name: 'Named', description: 'Says what it does', skillFilePath: inSkills('a/b/SKILL.md') },
    { dirName: 'plain', name: 'plain', description: '' },
  ]);
});

describe('an install', () => {
  it('accepts skill folders, folders of skills and single files together, and reports what is wrong with the rest', async () => {
    const loose = write(inHome('Loose.MD'), skill('loose'));
    writeSkill(inHome('many/one'));
    writeSkill(inHome('many/two'));
    writeSkill(inHome('many/linked'));
    fs.symlinkSync(loose, inHome('many/linked/notes.txt'));
    write(inHome('many/README.md'), '# Many');
    writeSkill(inHome('same'), 'one');
    write(inHome('empty/deeper/still/SKILL.md'), skill('deep'));
    write(inHome('empty/README.md'), '# Empty');
    const picked = [loose, ...['many', 'same', 'empty', 'gone'].map(inHome), write(inHome('notes.txt'))];
    const { added, errors } = await service.install(picked);
    expect(added).toEqual(['Loose', 'one', 'two']);
    expect(errors.map((error) => [path.relative(inHome(''), error.path), error.message])).toEqual([
      ['many/linked', 'Skill folder must not contain symbolic links (notes.txt)'],
      ['same', 'a skill named "one" is already installed (in "one")'],
      ['empty', 'No skills found: no SKILL.md here or in any subdirectory'],
      ['gone', expect.stringContaining('ENOENT')],
      ['notes.txt', 'Not a markdown file'],
    ]);
    expect(filesIn(inSkills())).toEqual(['Loose', 'Loose/SKILL.md', 'one', 'one/SKILL.md', 'two', 'two/SKILL.md']);
  });

  it('replaces a skill completely, or not at all if the copy fails', async () => {
    write(path.join(path.dirname(writeSkill(inSkills('a'))), 'old.txt'));
    const source = path.dirname(writeSkill(inHome('a')));
    execFileSync('mkfifo', [path.join(source, 'pipe')]);
    expect(await service.install([source])).toMatchObject({ added: [], errors: [{ path: source }] });
    expect(filesIn(inSkills())).toEqual(['a', 'a/SKILL.md', 'a/old.txt']);
    fs.rmSync(path.join(source, 'pipe'));
    expect(await service.install([source])).toEqual({ added: ['a'], errors: [] });
    expect(filesIn(inSkills())).toEqual(['a', 'a/SKILL.md']);
  });

  it('from a read-only folder can be replaced and deleted', async () => {
    const source = path.dirname(writeSkill(inHome('a')));
    fs.chmodSync(source, 0o500);
    const again = [source, source];
    expect(await service.install(again)).toEqual({ added: ['a', 'a'], errors: [] });
    await service.delete('a');
    expect(filesIn(inSkills())).toEqual([]);
    fs.chmodSync(source, 0o700);
  });

  it('from a shared folder can’t be changed by other users', async () => {
    const source = path.dirname(writeSkill(inHome('a')));
    const loose = write(inHome('loose.md'), skill('loose'));
    const shared = [source, `${source}/SKILL.md`, loose];
    for (const file of shared) fs.chmodSync(file, 0o777);
    await service.install([source, loose]);
    const mode = (file: string) => fs.statSync(inSkills(file)).mode & 0o777;
    expect(['a', 'a/SKILL.md', 'loose/SKILL.md'].map(mode)).toEqual([0o755, 0o755, 0o755]);
    expect(shared.map((file) => fs.statSync(file).mode & 0o777)).toEqual([0o777, 0o777, 0o777]);
  });

  it('of a file called SKILL.md replaces the skill with the same name, and no other', async () => {
    const [one, two] = ['one', 'two'].map((name) => writeSkill(inHome(name))) as [string, string];
    expect(await service.install([one, two])).toEqual({ added: ['SKILL', 'SKILL-2'], errors: [] });
    await service.delete('SKILL');
    write(two, skill('two', 'Newer'));
    expect(await service.install([two, one])).toEqual({ added: ['SKILL-2', 'SKILL'], errors: [] });
    expect(await service.list()).toMatchObject([{ name: 'one' }, { name: 'two', description: 'Newer' }]);
    const downloaded = (folder: string, name: string) => write(inHome(`${folder}/SKILL (1).md`), skill(name));
    const downloads = [downloaded('x', 'three'), downloaded('y', 'four'), downloaded('z', 'one')];
    expect((await service.install(downloads)).added).toEqual(['SKILL (1)', 'SKILL (1)-2', 'SKILL']);
    write(path.join(path.dirname(writeSkill(inSkills('complete'))), 'script.sh'));
    expect(await service.install([writeSkill(inHome('complete'))])).toMatchObject({
      errors: [{ message: 'a skill named "complete" is already installed (in "complete")' }],
    });
  });

  it('of a folder called "skill" replaces only its older version, and no single file deletes its scripts', async () => {
    const [one, two] = ['one', 'two'].map((name) => writeSkill(inHome(`${name}/skill`), name)) as [string, string];
    write(path.join(path.dirname(two), 'script.sh'));
    const loose = write(inHome('skill.md'), skill('two'));
    expect(await service.install([...[one, two, two].map(path.dirname), two, loose])).toEqual({
      added: ['skill', 'skill-2', 'skill-2'],
      errors: [two, loose].map((file) => ({
        path: file,
        message: 'a skill named "two" is already installed (in "skill-2")',
      })),
    });
    expect(filesIn(inSkills())).toEqual([
      'skill',
      'skill-2',
      'skill-2/SKILL.md',
      'skill-2/script.sh',
      'skill/SKILL.md',
    ]);
  });

  it('of a file also copies the scripts in its folder, if that has the name of the skill and is no program', async () => {
    const files = ['a', 'b', 'c'].map((name) => writeSkill(inHome(name)));
    write(inHome('a/scripts/run.sh'));
    write(inHome('b/.git/HEAD'));
    write(inHome('c/bin/tool'));
    fs.symlinkSync('tool', inHome('c/bin/link'));
    const download = write(inHome('Downloads/SKILL.md'), skill('download'));
    write(inHome('Downloads/private.txt'));
    expect(await service.install([...files, download])).toEqual({
      added: ['a', 'SKILL', 'SKILL-2', 'SKILL-3'],
      errors: [],
    });
    const alone = ['SKILL', 'SKILL-2', 'SKILL-3'].flatMap((name) => [name, `${name}/SKILL.md`]).sort();
    expect(filesIn(inSkills())).toEqual([...alone, 'a', 'a/SKILL.md', 'a/scripts', 'a/scripts/run.sh']);
  });

  it('replaces an older version of the same skill, but no other skill whose folder has the same name', async () => {
    writeSkill(inSkills('team/inner'));
    const folder = (name: string, skillName: string) => path.dirname(writeSkill(inHome(name), skillName));
    const copy = folder('team2', 'one');
    const picked = [folder('x/team', 'one'), folder('y/team', 'two'), folder('team (1)', 'one'), copy];
    expect(await service.install(picked)).toEqual({
      added: ['team-2', 'team-3', 'team-2'],
      errors: [{ path: copy, message: 'a skill named "one" is already installed (in "team-2")' }],
    });
    expect(await installed()).toEqual(['team-2', 'team-3', 'team/inner']);
  });

  it('that was interrupted leaves one complete skill and nothing else', async () => {
    const aside = (name: string) => inSkills(`.${name.repeat(8)}-0000-4000-8000-000000000000.aside`);
    writeSkill(path.join(aside('a'), 'lost'));
    writeSkill(path.join(aside('a'), '.new'), 'new');
    writeSkill(path.join(aside('b'), 'replaced'), 'old');
    writeSkill(inSkills('replaced'));
    await cleanUpInterruptedReplacements(inSkills());
    expect(filesIn(inSkills())).toEqual(['lost', 'lost/SKILL.md', 'replaced', 'replaced/SKILL.md']);
    expect(await installed()).toEqual(['lost', 'replaced']);
  });

  it('of an installed skill keeps it', async () => {
    writeSkill(inSkills('a'));
    writeSkill(inSkills('b'));
    expect(await service.install([inSkills('a'), inSkills()])).toEqual({ added: ['a', 'a', 'b'], errors: [] });
    expect(await installed()).toEqual(['a', 'b']);
  });

  it.each([
    [`${CONNECTOR_PREFIX}mail`, "a connector's skill"],
    ['.hidden', 'a hidden folder, which is never listed'],
  ])('is never put into %s: %s', async (name) => {
    const loose = write(inHome(`${name}.md`), skill('new'));
    const folder = path.dirname(writeSkill(inHome(name), 'new'));
    const message = `Unsafe or protected skill directory: ${name}`;
    expect((await service.install([loose, folder])).errors.map((error) => error.message)).toEqual([message, message]);
    expect(await installed()).toEqual([]);
  });
});

describe('a deletion', () => {
  it("removes one of the user's skills, and ignores one that no longer exists", async () => {
    writeSkill(inSkills('team/a'));
    writeSkill(inSkills('team/b'));
    await service.delete('team/a');
    await service.delete('team/a');
    expect(await installed()).toEqual(['team/b']);
  });

  it('removes a listed skill even if its folder has a reserved name', async () => {
    const dirName = `${CONNECTOR_PREFIX}mine`;
    writeSkill(inSkills(dirName), 'mine');
    await service.delete(dirName);
    expect(await installed()).toEqual([]);
  });

  it.each([
    ['../x', 'Unsafe or protected skill directory: ../x'],
    ['/etc', 'Unsafe or protected skill directory: /etc'],
    ['C:\\x', 'Unsafe or protected skill directory: C:\\x'],
    ['a//b', 'Unsafe or protected skill directory: a//b'],
    [`${CONNECTOR_PREFIX}x`, `Unsafe or protected skill directory: ${CONNECTOR_PREFIX}x`],
    ['a/..', 'Skill name must not be empty or dots only'],
    ['linked', 'Skill directories must not be symbolic links'],
    ['linked/inner', 'Skill directory escapes the skills root: linked/inner'],
    ['file', 'Skill target is not a directory'],
    ['team', 'Skill is not user-deletable: team'],
    ['disguised', 'Skill is not user-deletable: disguised'],
  ])('of %s is rejected', async (dirName, message) => {
    writeSkill(inSkills('team/a'));
    writeSkill(inSkills('disguised'), `${VEXEL_TAVRIN_SKILL_PREFIX}own`);
    write(inSkills('file'));
    writeSkill(inHome('x/inner'));
    fs.symlinkSync(inHome('x'), inSkills('linked'));
    const before = filesIn(dir());
    await expect(service.delete(dirName)).rejects.toThrow(message);
    expect(filesIn(dir())).toEqual(before);
  });
});

it('disables the skills of earlier versions, but keeps files that the user may have written', () => {
  const own = `${VEXEL_TAVRIN_SKILL_PREFIX}scheduled-tasks`;
  writeSkill(inSkills(own));
  writeSkill(inSkills('scheduled-tasks'));
  write(inSkills('scheduled-tasks/SKILL.old-1.md'), 'mine');
  removeLegacyTavrinSkillCopies(inSkills());
  expect(filesIn(inSkills(own))).toEqual([]);
  expect(filesIn(inSkills('scheduled-tasks'))).toEqual(['SKILL.old-1.md', 'SKILL.old-2.md']);
  writeSkill(inSkills('scheduled-tasks'), 'another');
  removeLegacyTavrinSkillCopies(inSkills());
  expect(fs.existsSync(inSkills('scheduled-tasks/SKILL.md'))).toBe(true);
});
