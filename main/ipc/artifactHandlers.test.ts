import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useGitRepository } from '@/test/support/gitRepository';

const { dir, root: repository, git } = useGitRepository();
let main: MainProcess;
beforeEach(async () => {
  main = await startMainProcess(dir());
});
afterEach(() => main.stop());

const begin = async (projectId?: string) =>
  (await main.ask('newSession', undefined, 'design', { isWorktree: false, projectId })).sessionId;
const design = (sessionId: string) =>
  main.ask(
    'send',
    { text: '/script design' },
    { permissionMode: 'default', modelId: '', cwd: '', scope: 'design' },
    sessionId,
  );
const pushes = () => main.events.filter((event) => event.type === 'artifactChanged');

it("shows the designs of a project's agent, stores them outside the project, and deletes them with the session", async () => {
  const { id: projectId } = await main.ask('createProject', { name: 'Harbour', folderPath: repository() });
  const sessionId = await begin(projectId);
  await main.ask('watchArtifact', { sessionId, projectId });
  expect(pushes()).toEqual([{ type: 'artifactChanged', artifacts: [], preview: null, sessionId }]);
  expect(await design(sessionId)).toBe('delivered');

  const { artifacts } = await main.next(
    'artifactChanged',
    ({ artifacts: { length }, preview }) => length === 3 && Boolean(preview?.content.includes('for every night')),
  );
  expect(artifacts.map(({ name }) => name).toSorted()).toEqual(['index.html', 'notes.md', 'pages/crane.html']);
  expect(await git('status', '--porcelain')).toBe('');
  expect(main.root.sessionStore.findMetaSync(sessionId)?.cwd).toBe(repository());

  await main.ask('deleteSession', projectId, sessionId);
  const folder = path.join(main.root.host.paths.artifactsDir(), projectId, sessionId);
  expect(fs.existsSync(folder)).toBe(false);
  // The page can send this before it is notified of the deletion.
  await expect(main.ask('watchArtifact', { sessionId, projectId })).rejects.toThrow('no longer exists');
  expect(fs.existsSync(folder)).toBe(false);
});

it('starts and stops watches in the order of the requests', async () => {
  const [first, second] = [await begin(), await begin()];
  const asked = [
    main.ask('watchArtifact', { sessionId: first }),
    main.ask('stopWatchArtifact', { sessionId: first }),
    main.ask('watchArtifact', { sessionId: second }),
    main.ask('stopWatchArtifact', { sessionId: second }),
    main.ask('watchArtifact', { sessionId: second }),
  ];
  await Promise.all(asked);
  expect(pushes().map(({ sessionId }) => sessionId)).toEqual([first, second, second]);
  expect(await design(second)).toBe('delivered');
  await main.next('artifactChanged', ({ artifacts }) => artifacts.length > 0);
});

it('stops the watches of one folder or all, but none for a blank folder', async () => {
  await expect(main.ask('watchArtifact', { cwd: ' ' })).rejects.toThrow('cwd or sessionId is required');
  await expect(main.ask('watchArtifact', { cwd: '/x' })).rejects.toThrow('sessionId is required to resolve');
  await main.ask('stopWatchArtifact', { cwd: ' ' });
  expect(pushes()).toEqual([]);
  const sessionId = await begin();
  // Watches the folder of the active session, whatever `cwd` says.
  await main.ask('watchArtifact', { cwd: '/x' });
  await main.ask('stopWatchArtifact', { cwd: '/x' });
  await main.ask('stopWatchArtifact');
  expect(pushes().map((event) => event.sessionId)).toEqual([sessionId, null, undefined]);
});
