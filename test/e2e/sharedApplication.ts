// Runs one application for all tests of a file, and resets it for each test. That takes a fraction of
// the time of a new start.
import { readdirSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach } from 'vitest';
import { removeDir, useSharedTempDir } from '@/test/support/tempDir';
import { type Application, launch } from './application';

/** The parts of the application that a test may use. None of them ends it. */
export type SharedApplication = Pick<Application, 'page' | 'home' | 'dataDir' | 'opened'>;

/** Reads everything that the application stores for its user: conversations and settings. */
async function readState(page: Page): Promise<string> {
  const operations = 'listSessionsMeta listProjects listScheduledTasks getConfig getUiState getHarnessMcpConfig';
  const answers = await page.evaluate(`Promise.all('${operations}'.split(' ').map((name) => vexel[name]()))`);
  // The application changes these values by itself: some time after its startup, and when the agent starts.
  const changing = ['welcomeProbeShown', 'isLoaded'];
  return JSON.stringify(answers, (key, value: unknown) => (changing.includes(key) ? undefined : value));
}

const DELETE_CONVERSATIONS = `(async () => {
  for (const { id, projectId = '' } of (await vexel.listSessionsMeta()).data) await vexel.deleteSession(projectId, id);
  for (const { id } of (await vexel.listProjects()).data) await vexel.deleteProject(id);
  for (const { id } of (await vexel.listScheduledTasks()).data) await vexel.deleteScheduledTask(id);
})()`;

/** The page stores some of its state when it is closed, so this also prevents further writes. */
const FORGET_DRAFTS = `(async () => {
  localStorage.clear();
  sessionStorage.clear();
  Storage.prototype.setItem = () => {};
  for (const { id, composer } of (await vexel.readUnsent()).data)
    vexel.keepUnsent({ id, composer, text: '', attachments: [] });
})()`;

/** Removes the user's files and everything that the agent remembers. */
async function removeFiles({ home, dataDir }: Application): Promise<void> {
  const files = readdirSync(home).filter((name) => name !== '.config' && name !== '.cache');
  const folders = [...files, '.config/vexel/harness'].map((name) => path.join(home, name));
  await Promise.all([...folders, path.join(dataDir, 'harness')].map(removeDir));
}

/** Call this once per file. */
export function useSharedApplication() {
  const dir = useSharedTempDir();
  const scriptFile = () => path.join(dir(), 'script.json');
  let running: { app: Application; state: string } | undefined;
  let starts = 0;
  /** Set while a test uses the application. */
  let page: Page | undefined;

  async function end(): Promise<void> {
    const app = running?.app;
    running = undefined;
    await app?.quit();
  }
  afterAll(end);
  afterEach(async ({ task }) => {
    // After a failure the next test gets a new application, so that one fault doesn't affect several tests.
    if (task.result?.state === 'fail') await end();
    else await page?.evaluate(DELETE_CONVERSATIONS);
    page = undefined;
  });

  async function renew(writeScript: () => void): Promise<SharedApplication | undefined> {
    if (!running) return undefined;
    const { app, state } = running;
    // The old connection closes, which removes the last test's changes to the page, such as its size and listeners.
    const page = await app.attach();
    await removeFiles(app);
    writeScript();
    await page.evaluate('vexel.reloadHarnessForMcpChanges({ force: true })');
    await page.evaluate(FORGET_DRAFTS);
    await page.reload();
    if ((await readState(page)) !== state) return undefined;
    const before = app.opened().length;
    return { ...app, page, opened: () => app.opened().slice(before) };
  }

  async function start(writeScript: () => void): Promise<Application> {
    await end();
    writeScript();
    const app = await launch({
      dir: path.join(dir(), String((starts += 1))),
      // There is no web API at this address.
      env: { VEXEL_SCRIPT: scriptFile(), VEXEL_TEST_NORVEX_API_URL: 'http://127.0.0.1:1' },
    });
    running = { app, state: await readState(app.page) };
    return app;
  }

  return {
    /**
     * The folder that all tests of the file share. It contains the agent's files, because the agent outlives each test.
     */
    dir,
    /** The file with the agent's script. */
    scriptFile,
    /** Returns the application for the current test. The script is written before the agent starts. */
    async borrow(writeScript: () => void): Promise<SharedApplication> {
      const app = (await renew(writeScript)) ?? (await start(writeScript));
      page = app.page;
      return app;
    },
  };
}
