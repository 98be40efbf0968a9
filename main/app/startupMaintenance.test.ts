import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { oldSessions } from '@/main/sessions/testing/oldSessions';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { useTempDir } from '@/test/support/tempDir';
import { runStartupMaintenance } from './startupMaintenance';

const dir = useTempDir();
afterEach(() => vi.restoreAllMocks());

it('warns about a failed migration, starts with the existing sessions, and completes it on the next startup', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const inDir = (name: string) => path.join(dir(), name);
  const { store, projectStore, put } = oldSessions(dir());
  put({ id: 'current', environment: { kind: 'local' }, messages: [] });
  fs.mkdirSync(inDir('conversations'));
  fs.writeFileSync(inDir('conversations/old.json'), JSON.stringify({ id: 'old', messages: [] }));
  const sweepOrphanedRuns = vi.fn(async () => 0);
  const showErrorBox = vi.fn(async () => {});
  const start = () => {
    store.dispose();
    const paths = { conversationsDir: () => inDir('conversations'), tasksDir: () => inDir('tasks') };
    const stores = {
      host: { paths },
      sessionStore: store,
      projectStore,
      attachmentBlobStore: new AttachmentBlobStore(inDir('attachments')),
      unsentPrompts: new UnsentPrompts(inDir('unsent.json')),
      scheduledRunService: { sweepOrphanedRuns },
    };
    return runStartupMaintenance(stores as never, { showErrorBox });
  };
  const listed = () => store.listMeta().map(({ id }) => id);

  const full = vi.spyOn(fs.promises, 'writeFile').mockRejectedValue(new Error('no space left on device'));
  await start();
  expect(showErrorBox.mock.calls).toEqual([
    ['Vexel — Migration Warning', expect.stringMatching(/\n\nError: no space left on device$/)],
  ]);
  expect(listed()).toEqual(['current']);
  expect(sweepOrphanedRuns).toHaveBeenCalledOnce();

  full.mockRestore();
  await start();
  expect(showErrorBox).toHaveBeenCalledOnce();
  expect(listed().sort()).toEqual(['current', 'old']);
});
