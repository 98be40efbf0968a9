import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;
beforeEach(async () => {
  main = await startMainProcess(dir());
});
afterEach(() => main.stop());

it("opens only pages in the session's own folder in the system's browser", async () => {
  const cwd = path.join(dir(), 'site');
  fs.mkdirSync(cwd);
  for (const file of ['site/page.html', 'site/run.sh', 'secret.html']) fs.writeFileSync(path.join(dir(), file), '');
  fs.symlinkSync(path.join(dir(), 'secret.html'), path.join(cwd, 'out.html'));
  fs.symlinkSync(path.join(cwd, 'run.sh'), path.join(cwd, 'script.html'));
  const { id } = await main.root.sessionStore.createSession({ scope: 'code' });
  await main.root.sessionStore.update(id, { cwd });
  const open = vi.spyOn(main.root.host.editor, 'openFile').mockResolvedValue();
  for (const file of ['run.sh', 'out.html', 'script.html', '../secret.html', 'gone.html', 'page.html'])
    await main.ask('htmlPreviewOpenExternally', id, file);
  await main.ask('htmlPreviewOpenExternally', 'unknown', 'page.html');
  expect(open.mock.calls).toEqual([[path.join(cwd, 'page.html')]]);
});

it('replies even without a view, and closes the views of a deleted session', async () => {
  await main.ask('browserReload');
  expect(await main.ask('browserGetNavState')).toEqual({ url: '', canGoBack: false, canGoForward: false });
  await expect(main.ask('browserSetBounds', { x: NaN, y: 0, width: 1, height: 1 })).rejects.toThrow('x:');
  const { id } = await main.root.sessionStore.createSession({ scope: 'code' });
  await main.root.sessionStore.update(id, { acpSessionId: 'acp' });
  const close = vi.spyOn(main.root.browserViewManager, 'closeViewsForSession');
  await main.ask('deleteSession', '', id);
  expect(close.mock.calls).toEqual([[id], ['acp']]);
});
