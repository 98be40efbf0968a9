// Projects and the lists of their sessions.
import { expect, it } from 'vitest';
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { stubBridge } from '../session/testing/testSession';
import { useProjectStore } from './projectStore';
import { filterSessionsByProject } from './sessionLists';

it('updates the default project when projects are created, renamed and deleted', async () => {
  const stored: Partial<Project>[] = [{ id: 'a', name: 'A' }];
  const store = useProjectStore.getState;
  const calls = stubBridge({
    listProjects: () => [...stored],
    // The main process announces the change before it answers.
    createProject: async (input: Partial<Project>) => {
      stored.push({ id: 'home', ...input });
      await store().loadProjects();
      return { id: 'home', ...input };
    },
    renameProject: (id: string, name: string) => ({ id, name, isDefault: true }),
  });
  await store().loadProjects();
  expect((await store().createDefaultProject()).name).toBe('Home');
  await store().createDefaultProject();
  expect(store().projects.map(({ id }) => id)).toEqual(['a', 'home']);
  await store().renameProject('home', 'Mine');
  expect(store().defaultProject?.name).toBe('Mine');

  await store().deleteProject('home');
  expect([store().defaultProject, store().projects.length]).toEqual([undefined, 1]);
  expect(calls.filter(([name]) => name === 'createProject')).toHaveLength(1);
});

it('lists pinned sessions first, then by the last prompt', () => {
  const session = (id: string, lastUserPromptAt?: string, pinned = false) =>
    ({
      id,
      projectId: id < 'c' ? 'p' : '',
      createdAt: '2026-01-02T00:00:00Z',
      lastUserPromptAt,
      pinned,
    }) as SessionMeta;
  const sessions = [
    session('a', '2026-01-01T00:00:00Z'),
    session('b'),
    session('c', 'not a date', true),
    session('d', '2026-01-03T00:00:00Z'),
  ];
  expect(sortSessionsPinnedFirst(sessions).map(({ id }) => id)).toEqual(['c', 'd', 'b', 'a']);
  expect(filterSessionsByProject(sessions, { view: 'project', projectId: 'p' }).map(({ id }) => id)).toEqual([
    'a',
    'b',
  ]);
  expect(filterSessionsByProject(sessions, { view: 'all' })).toBe(sessions);
});
