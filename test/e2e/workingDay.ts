// The work of a user on one day, in small steps. Tests can run all of them, or interrupt, kill and repeat them.
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect } from 'vitest';
import { runGitStrict } from '@/main/workspace/git/runGit';
import type { Script } from '@/test/doubles/harness/script';
import { type IngestDouble, startIngest } from '@/test/doubles/ingest/start';
import { useGitRepository } from '@/test/support/gitRepository';
import { button, openFirstHit, promptField, replyTo, send, tabs, turnEnded } from './conversation';
import { openMcpSection, typeReferenceServer } from './mcpSection';
import { useRemoteWork } from './remoteWork';
import { openTerminal, shownLines, terminalLines, workTabs } from './workPanel';

/** All steps of the day, starting with a new home folder. Each step continues where the previous one ended. */
export const DAY: readonly ((page: Page) => Promise<void>)[] = [
  signIn,
  addServer,
  chooseWorkspace,
  createProject,
  workInWorktree,
  readDiff,
  useTerminal,
  previewPage,
  scheduleTask,
  findSentence,
  workRemotely,
  reportBug,
  leaveDrafts,
];

const PAGE_PROMPT = 'Write a page on which boats book a berth';
const PAGE = "<h1>Three quays and a crane</h1>\n<script>location.hash = 'drawn';</script>\n";
const TASK_PROMPT = 'Brief me on the harbour each day';
const REMOTE_PROMPT = 'Tell me about the tides';

/** Returns a time half a day from now, so that the task never runs. */
function farTime(): string {
  const hour = (new Date().getHours() + 12) % 24;
  return `${String(hour).padStart(2, '0')}:30`;
}

const script = (): Script => ({
  signedIn: false,
  replies: {
    [PAGE_PROMPT]: [
      { write: 'berths.html', text: PAGE },
      { ask: 'Which colour?', properties: { colour: { type: 'string', enum: ['Red', 'Green'] } } },
      { run: 'wc -l berths.html' },
      { say: ' The old basin falls dry for two hours: see `berths.html`.' },
    ],
    [TASK_PROMPT]: `mcp tavrin tavrin_create_scheduled_task ${JSON.stringify({
      name: 'Harbour briefing',
      instructions: 'Brief me on the harbour.',
      schedule: { frequency: 'daily', time: farTime() },
    })}`,
  },
});

/** Call this once per file. Provides what a day needs: a project's folder in the home, and nobody signed in. */
export function useWorkingDays() {
  const chats = useRemoteWork();
  const repository = useGitRepository();
  let service: IngestDouble;
  beforeEach(async () => {
    service = await startIngest(path.join(chats.dir(), 'service'));
    repository.write('README.md', '# Harbour\n');
    await repository.commit('The beginning');
    await runGitStrict(chats.dir(), ['clone', '--quiet', repository.root(), 'home/harbour']);
  });
  afterEach(() => service.stop());
  return {
    ...chats,
    start: () => chats.start(script(), { firstRun: true, env: service.env }),
  };
}

export const switchMode = (page: Page, mode: 'Chat' | 'Code') =>
  page.getByRole('tab', { name: mode, exact: true }).click();

const closeSettings = (page: Page) =>
  page
    .getByTestId('settings')
    .getByRole('button', { name: /^Close/ })
    .click();

export async function signIn(page: Page): Promise<void> {
  await button(page, 'Sign in with Vexel SSO').click();
  await button(page, 'Skip').click();
  await page.getByText('Dark', { exact: true }).click();
  await button(page, 'Get started').click();
  await promptField(page).waitFor();
}

export async function addServer(page: Page): Promise<void> {
  await openMcpSection(page);
  await typeReferenceServer(page, 'everything');
  await button(page, 'Add server').click();
  await page.getByTestId('settings').getByText('13 tools', { exact: true }).waitFor();
  await closeSettings(page);
}

export async function chooseWorkspace(page: Page): Promise<void> {
  await button(page, 'Open settings').click();
  await button(page, 'Remote workspaces').click();
  await button(page, 'Remote workspace').click();
  await page.getByRole('menuitem', { name: 'Harbour' }).click();
  await button(page, 'Save').click();
  await button(page, 'Save').waitFor({ state: 'detached' });
  await closeSettings(page);
}

export async function createProject(page: Page): Promise<void> {
  await switchMode(page, 'Code');
  await button(page, 'New project').click();
  await page.getByLabel('Project name').fill('Harbour');
  await page.getByRole('button', { name: /^Folder/ }).click();
  // Tests can't see into the shell's file dialog, so wait until it has the focus, and use the keyboard.
  await expect.poll(() => page.evaluate(() => document.activeElement?.matches('html > div'))).toBe(true);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: /^Folder.*harbour$/ }).waitFor();
  await button(page, 'Create project').click();
  await button(page, 'Project: Harbour').waitFor();
}

/** The agent writes a page, asks a question, and runs a command in a worktree. */
export async function workInWorktree(page: Page): Promise<void> {
  await page.getByRole('checkbox', { name: 'Use worktree', checked: true }).waitFor();
  await send(page, PAGE_PROMPT);
  await button(page, 'Allow once').click();
  await button(page, 'Green').click();
  await button(page, 'Submit').click();
  await button(page, 'Allow once').click();
  await page.getByText('The old basin falls dry').waitFor();
  await turnEnded(page);
}

export async function readDiff(page: Page): Promise<void> {
  await expect.poll(() => shownLines(page)).toContain('<h1>Three quays and a crane</h1>');
}

export async function useTerminal(page: Page): Promise<void> {
  await openTerminal(page);
  await page.keyboard.type('grep -c crane berths.html; git status --short\n');
  await expect.poll(() => terminalLines(page)).toEqual(expect.arrayContaining(['1', '?? berths.html']));
}

export async function previewPage(page: Page): Promise<void> {
  await page.getByRole('link', { name: 'berths.html' }).click();
  await page.getByTitle('berths.html#drawn').waitFor();
}

export async function scheduleTask(page: Page): Promise<void> {
  await switchMode(page, 'Chat');
  await send(page, TASK_PROMPT);
  await page.getByText('The tool has answered.').waitFor();
  await turnEnded(page);
}

/** Searches from the chat and opens the session that contains the sentence. */
export async function findSentence(page: Page): Promise<void> {
  await openFirstHit(page, '"basin falls dry"');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByText('The old basin falls dry').waitFor();
}

export async function workRemotely(page: Page): Promise<void> {
  await switchMode(page, 'Code');
  await button(page, 'New session').click();
  await button(page, 'Remote').click();
  await send(page, REMOTE_PROMPT);
  await replyTo(page, REMOTE_PROMPT).waitFor();
  await turnEnded(page);
}

export async function reportBug(page: Page): Promise<void> {
  await send(page, '/bug The tides are wrong');
  await button(page, 'Send report').click();
  await page.getByText('Your report has been received.').waitFor();
  await page.keyboard.press('Escape');
}

/** Leaves a draft in the chat and in the open code session. */
export async function leaveDrafts(page: Page): Promise<void> {
  await promptField(page).fill('And the moon?');
  await switchMode(page, 'Chat');
  await promptField(page).fill('Ask the keeper');
}

/** Checks that a new window shows everything that the day's work has left behind. */
export async function findEverything(page: Page): Promise<void> {
  await page.locator('html.dark').waitFor({ state: 'attached' });
  await page.getByText('The tool has answered.').waitFor();
  expect(await tabs(page).allTextContents()).toEqual([TASK_PROMPT]);
  expect(await promptField(page).innerText()).toBe('Ask the keeper');

  await switchMode(page, 'Code');
  await replyTo(page, REMOTE_PROMPT).waitFor();
  expect(await promptField(page).innerText()).toBe('And the moon?');
  const sessions = page.getByRole('list', { name: 'Harbour', exact: true }).getByRole('listitem');
  expect(await sessions.allTextContents()).toEqual([REMOTE_PROMPT, PAGE_PROMPT]);
  await sessions.getByTitle(PAGE_PROMPT).click();
  await page.getByText('The old basin falls dry').waitFor();
  await page.getByTitle('berths.html#drawn').waitFor();
  expect(await workTabs(page)).toEqual(['Changes', 'Terminal', 'berths.html']);

  await button(page, 'Scheduled tasks').click();
  await page.getByRole('dialog').getByTitle('Harbour briefing').waitFor();
  await page.keyboard.press('Escape');
  await openMcpSection(page);
  await page.getByTestId('settings').getByText('13 tools', { exact: true }).waitFor();
  await closeSettings(page);
}
