/*
 * Runs the project store against a real file in a temporary folder and checks the ids it gives,
 * what it writes, and how it treats failures and older files. Every test starts with a new store
 * and no file, so anything on disk comes from the test itself. Some tests read or write the file
 * directly, past the store, to tell what was stored from what the store returns.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ProjectStore } from './projectStore';

let dir: string;
let file: string;
let store: ProjectStore;

beforeEach(() => {
  dir = fs.mkdtempSync(path.join(os.tmpdir(), 'vexel-projects-'));
  // The `data` folder doesn't exist yet, so the store has to create it with its first save.
  file = path.join(dir, 'data', 'projects.json');
  store = new ProjectStore(file);
});
afterEach(() => {
  // Some tests replace `fs.promises.rename` or `console.error`, which are shared, so the
  // replacements must not reach the next test.
  vi.restoreAllMocks();
  fs.rmSync(dir, { recursive: true, force: true });
});

const onDisk = () =>
  JSON.parse(fs.readFileSync(file, 'utf8')) as { version: number; projects: Record<string, unknown>[] };
/**
 * A string is written as it is, which lets a test store broken JSON.
 */
const put = (value: unknown) => {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, typeof value === 'string' ? value : JSON.stringify(value));
};
/**
 * Creates the projects one after another, so that each name meets the ids already taken.
 */
const ids = async (...names: string[]) => {
  const created = [];
  for (const name of names) created.push((await store.createProject({ name })).id);
  return created;
};

describe('ids', () => {
  it('come from the name in any script, and differ for names without letters', async () => {
    expect(await ids('My  Cool App!', 'Проект', '设计')).toEqual(['my-cool-app', 'проект', '设计']);
    // Names without letters get an id from a hash of the name, so the two rockets share one and
    // three names give two ids.
    expect(new Set(await ids('🚀', '🌍', '🚀')).size).toBe(2);
  });

  // "C++" and "C#" both reduce to the slug `c`, so the second needs a different id. After the
  // rename, `plus` belongs to "Rust", and a new "C++" must not be given that project.
  it('are reused only for the same name, even after a project was renamed', async () => {
    const [plus, sharp, again] = await ids('C++', 'C#', ' C# ');
    expect(sharp).not.toBe(plus);
    expect(again).toBe(sharp);
    await store.renameProject(plus!, 'Rust');
    const [anew, renamed] = await ids('C++', 'Rust');
    expect([plus, sharp]).not.toContain(anew);
    expect(renamed).toBe(plus);
  });

  it('are never a key that every plain object has', async () => {
    // `'constructor' in {}` is true because of the prototype, so the plain slug would look like an
    // existing key.
    expect((await store.createProject({ name: 'Constructor' })).id in {}).toBe(false);
  });

  it('reserve "home" for the default project', async () => {
    const home = await store.createProject({ name: 'Home', isDefault: true });
    const own = await store.createProject({ name: 'Home', folderPath: '/work/home' });
    expect(home).toMatchObject({ id: 'home', isDefault: true });
    expect(own.id).not.toBe('home');
    // Had the second "Home" been merged into the default project, its folder would show up here.
    expect((await store.listProjects())[0]?.folderPath).toBe('');
  });
});

it('loses no project when several are created at the same time, even during the first read', async () => {
  const names = ['a', 'b', 'c', 'd', 'e'];
  await Promise.all([
    store.listProjects(),
    ...names.map((name) => store.createProject({ name })),
    store.listProjects(),
  ]);
  // `toMatchObject` also compares the length of arrays, so a project overwritten by a parallel
  // save would make this fail. The order must be that of the calls.
  expect(onDisk()).toMatchObject({ version: 2, projects: names.map((id) => ({ id })) });
});

it('fills in what an existing project lacks when one with the same name is created, and overwrites nothing', async () => {
  await store.createProject({ name: ' App ', repository: 'none', instructions: ' Be brief. ' });
  const second = await store.createProject({
    name: 'App',
    repository: 'ana/app',
    folderPath: '/app',
    instructions: 'Other',
    contextFiles: [' '],
  });
  // "none" counts as a choice and reads back as an empty string, so the later repository doesn't
  // replace it. The folder was missing and is filled in, while a blank context file counts as
  // none.
  expect(second).toMatchObject({ name: 'App', repository: '', folderPath: '/app', instructions: 'Be brief.' });
  expect(second).not.toHaveProperty('contextFiles');
  // Saving ends with a rename that puts a new file in place, so an unchanged inode shows that no
  // save took place.
  const written = fs.statSync(file).ino;
  expect(await store.createProject({ name: 'App', folderPath: '/elsewhere' })).toEqual(second);
  await store.deleteProject('unknown');
  expect(fs.statSync(file).ino, 'nothing was written').toBe(written);
});

it('says what to do if even the first list cannot be stored', async () => {
  vi.spyOn(fs.promises, 'rename').mockRejectedValueOnce(new Error('EROFS: read-only file system'));
  await expect(store.createProject({ name: 'One' })).rejects.toThrow('The projects could not be saved. Check that');
  // The rename fails just once, so the same store must be able to create the project on the next
  // attempt.
  expect(await ids('One')).toEqual(['one']);
});

it('updates a project, reports whether anything changed, and returns copies', async () => {
  const { id, updatedAt } = await store.createProject({ name: 'App', instructions: 'x', contextFiles: ['/a.md'] });
  // Trimming the name and dropping the blank path leave the stored values, so nothing counts as
  // changed and `updatedAt` stays.
  expect(await store.updateProject(id, { name: ' App ', contextFiles: ['/a.md', ' '] })).toMatchObject({
    changed: false,
    project: { updatedAt },
  });
  const { project, changed } = await store.updateProject(id, { instructions: '  ' });
  expect(changed).toBe(true);
  expect(project).not.toHaveProperty('instructions');
  // Changing the returned list must not reach the store's own data, which the next line reads
  // again.
  project.contextFiles!.push('/foreign.md');
  expect((await store.listProjects())[0]?.contextFiles).toEqual(['/a.md']);
  expect(await store.renameProject(id, ' New ')).toMatchObject({ id, name: 'New' });
});

it.each<[string, () => Promise<unknown>]>([
  [
    'Context file path must be absolute: notes.md',
    () => store.createProject({ name: 'x', contextFiles: ['', 'notes.md'] }),
  ],
  ['Project "nobody" not found', () => store.renameProject('nobody', 'x')],
  ['Project name cannot be empty', async () => store.updateProject((await ids('x'))[0]!, { name: ' ' })],
])('rejects: %s', async (message, change) => {
  await expect(change()).rejects.toThrow(message);
  // A rejected change must not block the ones that come after it.
  expect(await ids('after')).toEqual(['after']);
});

describe('an existing file', () => {
  it('in the first format can be read immediately, and is rewritten by the migration', async () => {
    put([{ id: 'app', name: 'App', repoPath: '/app', defaultBaseRef: 'main', createdAt: 5, note: 'kept' }, 'junk']);
    // Reading already converts the old format: `repoPath` becomes the folder, the entry that isn't
    // an object is skipped, and a missing `updatedAt` reads as 0.
    expect(await store.listProjects()).toEqual([
      { id: 'app', name: 'App', repository: '', folderPath: '/app', createdAt: 5, updatedAt: 0 },
    ]);
    await store.migrate();
    // Unknown fields such as `note` survive the migration, and the defaults shown when reading
    // aren't written to the file.
    expect(onDisk()).toEqual({
      version: 2,
      projects: [{ id: 'app', name: 'App', folderPath: '/app', createdAt: 5, note: 'kept' }],
    });
  });

  it.each(['{"version": 2, "projects": [{"id": "app"', '{"projects": "none"}'])(
    'that cannot be read is kept: %s',
    async (text) => {
      vi.spyOn(console, 'error').mockImplementation(() => {});
      put(text);
      await store.migrate();
      expect(await store.listProjects()).toEqual([]);
      const kept = fs.readdirSync(path.dirname(file)).filter((name) => name !== 'projects.json');
      // Exactly one other file may exist, with the unreadable text unchanged, so the user's data
      // can still be recovered by hand.
      expect(kept.map((name) => fs.readFileSync(path.join(path.dirname(file), name), 'utf8'))).toEqual([text]);
    },
  );
});
