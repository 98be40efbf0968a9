// The actions of a user in a conversation, for tests that drive the real window, and access to the files that result.
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterEach } from 'vitest';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import type { Session } from '@/shared/types/session';
import { type ApiDouble, startApi } from '@/test/doubles/api/start';
import type { Script } from '@/test/doubles/harness/script';
import { replaceScript } from '@/test/doubles/serve';
import { readJsonLines } from '@/test/support/jsonLines';
import { useTempDir } from '@/test/support/tempDir';
import type { LaunchOptions } from './application';
import { type SharedApplication, useSharedApplication } from './sharedApplication';
import { useLaunch } from './useLaunch';

/**
 * Everything that is not behind an open dialog. `page.getByRole` ignores `aria-modal`, so it would also find what the
 * user can only reach after the dialog has closed.
 */
const reachable = (page: Page) => page.locator('//body/*[not(following-sibling::*[@aria-modal])]');
export const promptField = (page: Page) => reachable(page).getByRole('textbox', { name: /prompt input/i });
export const button = (page: Page, name: string | RegExp) => reachable(page).getByRole('button', { name, exact: true });

/** Completes a double click. The first click has removed its element, so the second one lands on `successor`. */
export async function secondClick(successor: Locator): Promise<void> {
  await successor.hover();
  await successor.page().mouse.down({ clickCount: 2 });
  await successor.page().mouse.up({ clickCount: 2 });
}

/**
 * Watches the place where this button is now. The returned function waits until `hasChanged`, an expression for the
 * page, is true, and returns how many milliseconds later a click at that place could hit a button again.
 */
export async function watchPlace(target: Locator, hasChanged: string) {
  const { x, y, width, height } = (await target.boundingBox())!;
  const watch = await target.page().evaluateHandle<{ pause: Promise<number> }>(`({
    pause: new Promise((resolve) => {
      const look = (since) => {
        const hit = document.elementFromPoint(${x + width / 2}, ${y + height / 2});
        if (hit?.closest('button')) resolve(performance.now() - since);
        else requestAnimationFrame(() => look(since));
      };
      new MutationObserver((_changes, changes) => {
        if (!(${hasChanged})) return;
        changes.disconnect();
        const since = performance.now();
        requestAnimationFrame(() => look(since));
      }).observe(document.body, { subtree: true, childList: true, characterData: true });
    }),
  })`);
  return () => watch.evaluate(({ pause }) => pause);
}

/** Every row with a message, including the prompts. */
export const messages = (page: Page) => page.locator('[data-message-row]');
export const stopButton = (page: Page) => button(page, 'Stop generating');
export const tabs = (page: Page) => page.getByRole('navigation').getByRole('tab');
/** The scripted agent's reply to a prompt that doesn't name a scene. */
export const replyTo = (page: Page, prompt: string) => page.getByText(`You wrote: “${prompt}”.`);

/** Types the text and presses Enter, or another key. */
export async function send(page: Page, text: string, key = 'Enter'): Promise<void> {
  await promptField(page).fill(text);
  await page.keyboard.press(key);
}

/** Waits until no turn is running or about to start. */
export async function turnEnded(page: Page): Promise<void> {
  // The first prompt creates a session, whose own composer then replaces this one.
  await page.getByRole('textbox', { name: /^New .* prompt input$/ }).waitFor({ state: 'detached' });
  await stopButton(page).waitFor({ state: 'detached' });
}

/** Allows the agent to change these files, one after the other. */
export async function allowChanges(page: Page, ...files: string[]): Promise<void> {
  for (const file of files) {
    // The next request replaces the one that was answered.
    await page.getByText(`"${file}"`).waitFor();
    await button(page, 'Allow once').click();
  }
}

/** Starts a new chat for each prompt and waits for the reply. The last chat stays on the screen. */
export async function beginChats(page: Page, ...prompts: string[]): Promise<void> {
  for (const prompt of prompts) {
    await promptField(page).waitFor();
    if (await button(page, 'New chat').isVisible()) await button(page, 'New chat').click();
    await page.getByRole('textbox', { name: 'New chat prompt input' }).fill(prompt);
    await page.keyboard.press('Enter');
    await replyTo(page, prompt).waitFor();
    await turnEnded(page);
  }
}

/** Opens the first search result for these words. */
export async function openFirstHit(page: Page, query: string): Promise<void> {
  await page.keyboard.press('Control+k');
  await page.keyboard.type(query);
  await page.locator('[role=option]').waitFor();
  await page.keyboard.press('Enter');
}

export interface AgentMessage {
  pid: number;
  event: 'start' | 'message';
  id?: unknown;
  method?: string;
  params?: { prompt?: Record<string, unknown>[] } & Record<string, unknown>;
}

function scriptedAgent(scriptFile: string, record: string) {
  const received = () => readJsonLines<AgentMessage>(record);
  return {
    /** Takes effect immediately, even for agents that are already running. */
    setScript: (script: Script) => replaceScript(scriptFile, { delayMs: 2, record, ...script }),
    received,
    /** The text of each prompt that reached the agent. */
    prompts: () =>
      received().flatMap(({ method, params }) =>
        method === 'session/prompt' ? [String(params?.prompt?.[0]?.text)] : [],
      ),
  };
}

/** The files that the application and its agent have written. */
const traces = (app: SharedApplication) => ({
  sessions: () => storedSessions(app),
  /** Returns the path of the agent's own log of the chat with this title. */
  logOf(title: string): string {
    const { cwd = '', acpSessionId } = storedSessions(app).find((session) => session.title === title) ?? {};
    const folder = path.join(app.home, '.config/vexel/harness/sessions', encodeCwdDir(cwd));
    return path.join(
      folder,
      readdirSync(folder).find((name) => name.endsWith(`${acpSessionId}.jsonl`))!,
    );
  },
});

/** Call this once per file. Each test has its own folder. */
export function useChats() {
  const dir = useTempDir();
  const launch = useLaunch();
  const shared = useSharedApplication();
  let api: ApiDouble | undefined;
  afterEach(async () => {
    await api?.stop();
    api = undefined;
  });

  return {
    dir,
    /** Starts the application with the double of the web API in the test's folder. It exits after the test. */
    async start(script: Script = {}, { env, ...options }: Omit<LaunchOptions, 'dir'> = {}) {
      api ??= await startApi(dir(), path.join(dir(), 'home'));
      const scriptFile = path.join(dir(), 'script.json');
      const agent = scriptedAgent(scriptFile, path.join(dir(), 'agent.jsonl'));
      agent.setScript(script);
      const app = await launch({
        ...options,
        dir: dir(),
        env: { VEXEL_SCRIPT: scriptFile, VEXEL_TEST_NORVEX_API_URL: api.url, ...env },
      });
      return { ...app, ...agent, ...traces(app) };
    },
    /** Does the same for a test that neither restarts the application nor needs a special setup. It is much faster. */
    async startShared(script: Script = {}) {
      const agent = scriptedAgent(shared.scriptFile(), path.join(shared.dir(), `${randomUUID()}.jsonl`));
      const app = await shared.borrow(() => agent.setScript(script));
      return { ...app, ...agent, ...traces(app) };
    },
  };
}

export function storedSessions({ dataDir }: Pick<SharedApplication, 'dataDir'>): Session[] {
  const sessions = path.join(dataDir, 'sessions');
  if (!existsSync(sessions)) return [];
  return readdirSync(sessions)
    .filter((name) => /^[\da-f-]{36}\.json$/.test(name))
    .map((name) => JSON.parse(readFileSync(path.join(sessions, name), 'utf8')) as Session);
}
