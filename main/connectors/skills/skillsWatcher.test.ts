import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { useTempDir } from '@/test/support/tempDir';
import { SkillsService } from './skillsService';
import { SkillsWatcher } from './skillsWatcher';

const dir = useTempDir();
const root = () => path.join(dir(), 'skills');
let posted: string[][];
let scans: number;
let service: SkillsService;
let watcher: SkillsWatcher;

beforeEach(() => {
  posted = [];
  scans = 0;
  service = new SkillsService({ pickPaths: async () => [], skillsDir: root });
  const post = (event: MainEvent) => {
    if (event.type === 'skillsChanged') posted.push(event.skills.map((skill) => skill.description));
  };
  const list = () => (scans++, service.list());
  watcher = new SkillsWatcher({ skillsService: { list }, post, debounceMs: 50 });
});
afterEach(() => watcher.stop());

function write(folder: string, description: string): string {
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(
    path.join(folder, 'SKILL.md'),
    `---\nname: ${path.basename(folder)}\ndescription: ${description}\n---\n`,
  );
  return folder;
}
const expectLast = (...descriptions: string[]) => expect.poll(() => posted.at(-1)).toEqual(descriptions);

it('watches the folder before it exists, and after it was deleted and created again', async () => {
  watcher.start(root());
  await expectLast();
  write(path.join(root(), 'a'), 'first');
  await expectLast('first');
  fs.rmSync(root(), { recursive: true });
  await expectLast();
  write(path.join(root(), 'a'), 'second');
  await expectLast('second');
  write(path.join(root(), 'a'), 'third');
  await expectLast('third');
});

it('detects changes in a skill that was moved two levels deep into the folder, and in an installed one', async () => {
  write(path.join(root(), 'a'), 'a');
  watcher.start(root());
  await expectLast('a');
  write(path.join(dir(), 'elsewhere/team/inner'), 'inner');
  fs.renameSync(path.join(dir(), 'elsewhere'), path.join(root(), 'moved'));
  await expectLast('a', 'inner');
  await service.install([write(path.join(dir(), 'picked'), 'picked')]);
  await expectLast('a', 'inner', 'picked');
  for (const [name, ...others] of [
    ['moved/team/inner', 'a', 'changed', 'picked'],
    ['picked', 'a', 'changed', 'changed'],
  ] as const) {
    write(path.join(root(), name), 'changed');
    await expectLast(...others);
  }
});

it('emits no events after it was stopped', async () => {
  write(path.join(root(), 'a'), 'a');
  watcher.start(root());
  watcher.stop();
  watcher.start(root());
  await expectLast('a');
  watcher.stop();
  const before = scans;
  write(path.join(root(), 'a'), 'b');
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect([posted, scans]).toEqual([[['a']], before]);
});
