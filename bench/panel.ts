// Measures how quickly the work panel shows its content: the first diff of many changed files, and a long file.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { installFrames, observe, untilShown } from './frames';
import { inTemporaryFolder, median, type Measurement } from './measurement';
import { commitFolder } from './repositories';
import { openStores } from './storedSessions';
import { withApplication } from './windows';

const codeLines = (count: number): string =>
  Array.from(
    { length: count },
    (_, index) => `export const value${index} = compute(${index}, 'a word'); // ${index}\n`,
  ).join('');

/** Opens the Code tab with a session for each folder. Their panels are still empty. */
export function withSessions<T>(
  folders: Record<string, (folder: string) => void>,
  work: (page: Page, pid: number) => Promise<T>,
): Promise<T> {
  return inTemporaryFolder(async (dir) => {
    const { dataDir, projectStore: projects, sessionStore: store } = await openStores(dir);
    const codeWorkPanelTabs: Record<string, object> = {};
    for (const [title, fill] of Object.entries(folders)) {
      const cwd = path.join(dir, title);
      mkdirSync(cwd);
      fill(cwd);
      const { id: projectId } = await projects.createProject({ name: `Project ${title}`, folderPath: cwd });
      const session = await store.createSession({ scope: 'code', title, projectId });
      await store.save({ ...session, cwd, messages: [{ role: 'user', content: `About ${title}` }] });
      codeWorkPanelTabs[session.id] = { instances: [], activeTabId: '', seeded: true };
    }
    writeFileSync(path.join(dataDir, 'ui-state.json'), JSON.stringify({ memoryNoticeShown: true, codeWorkPanelTabs }));
    return withApplication(dir, async ({ page, pid }) => {
      await installFrames(page);
      await page.getByRole('tab', { name: 'Code', exact: true }).click();
      return work(page, pid);
    });
  });
}

export const write = (folder: string, files: Record<string, string>) => {
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
};

export async function switchSession(page: Page, title: string): Promise<void> {
  await page.locator(`nav [title="${title}"]`).click();
  await page.getByText(`About ${title}`).waitFor();
  // Wait for the panel's requests about the new folder.
  await delay(700);
}

const ROUNDS = 5;
const MANY = 300;
const FEW = 3;

function changeFiles(folder: string, count: number): void {
  const files = (text: string) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`file${index}.ts`, text]));
  const text = codeLines(80);
  write(folder, files(text));
  commitFolder(folder);
  write(folder, files(text.replace('value40', 'changed')));
}

/** A diff is hidden until its layout is final. */
const DIFF_SHOWS = `[...document.querySelectorAll('.monaco-diff-editor .line-insert')].some((line) =>
  line.checkVisibility({ visibilityProperty: true }))`;

export function benchChanges(): Promise<Measurement> {
  const counts = new Map([['Warm', FEW]]);
  for (let round = 0; round < ROUNDS; round++) counts.set(`Few${round}`, FEW).set(`Many${round}`, MANY);
  const folders = Object.fromEntries(
    Array.from(counts, ([title, count]) => [title, (folder: string) => changeFiles(folder, count)]),
  );
  return withSessions(folders, async (page) => {
    const times = new Map<number, number[]>([
      [FEW, []],
      [MANY, []],
    ]);
    for (const [title, count] of counts) {
      await switchSession(page, title);
      await page.getByRole('button', { name: 'Open new tab' }).click();
      const row = page.getByRole('menuitem', { name: 'Changes' });
      await row.hover();
      const time = await untilShown(page, DIFF_SHOWS, () => row.click());
      // The first round loads the editor.
      if (title !== 'Warm') times.get(count)!.push(time);
    }
    return {
      name: `first diff after opening the changes of ${MANY} files`,
      unit: 'ms',
      value: median(times.get(MANY)!),
      base: median(times.get(FEW)!),
      aim: { ratio: 2 },
      note: `baseline: ${FEW} files`,
    };
  });
}

const LONG_FILE_LINES = 2000;
/** A user holds the button down for at least this long, and the file is read during that time. */
const PRESS_MS = 50;

/** Creates an editor without the application, on top of the visible one, and removes it again. */
const bareEditor = (text: string) => `
  const loaded = [...document.querySelectorAll('link[rel=modulepreload]')].map(({ href }) => import(href));
  const library = (await Promise.all(loaded)).flatMap(Object.values).find((part) => part?.createDiffEditor);
  const { left, top, width, height } = document.querySelector('.monaco-editor').getBoundingClientRect();
  const place = document.body.appendChild(document.createElement('div'));
  place.style.cssText = \`position: fixed; left: \${left}px; top: \${top}px; width: \${width}px; height: \${height}px\`;
  const start = performance.timeOrigin + performance.now();
  const editor = library.create(place, {
    value: ${JSON.stringify(text)}, language: 'typescript', readOnly: true, minimap: { enabled: false },
  });
  let shownAt;
  await frames(() => place.querySelector('.view-line')?.textContent, (shown, now) => shown && (shownAt = now));
  editor.getModel().dispose();
  editor.dispose();
  place.remove();
  return shownAt - start;
`;

interface OpenedFiles {
  names: string[];
  fill: (folder: string) => void;
  /** An expression that is true when the file is visible. */
  isShown: (name: string) => string;
  /** A script that does the minimum of what the application must do, and returns its time. */
  bare: (name: string) => string;
  beforeEach?: (page: Page) => Promise<unknown>;
}

/**
 * Measures the time from a click in the file tree to the file's content, for one file after the other. The first file
 * is ignored, because it loads the viewer.
 */
export function timeOpening({ names, fill, isShown, bare, beforeEach }: OpenedFiles) {
  return withSessions({ Files: fill }, async (page) => {
    await switchSession(page, 'Files');
    await page.getByRole('button', { name: 'Files', exact: true }).click();
    const times: number[] = [];
    const bareTimes: number[] = [];
    for (const name of names) {
      const row = page.locator(`[data-row="${name}"]`);
      await row.hover();
      await beforeEach?.(page);
      await delay(300);
      times.push(await untilShown(page, isShown(name), () => row.click({ delay: PRESS_MS })));
      await delay(300);
      bareTimes.push(await (await observe<number>(page, bare(name)))());
    }
    return { unit: 'ms', value: median(times.slice(1)), base: median(bareTimes.slice(1)) } as const;
  });
}

export async function benchOpeningFile(): Promise<Measurement> {
  const names = Array.from({ length: 16 }, (_, index) => `file${index}.ts`);
  const textOf = (name: string) => `// ${name}\n${codeLines(LONG_FILE_LINES - 1)}`;
  const fill = (folder: string) => write(folder, Object.fromEntries(names.map((name) => [name, textOf(name)])));
  return {
    ...(await timeOpening({
      names,
      fill,
      isShown: (name) => `document.querySelector('.view-lines')?.textContent.includes('${name}')`,
      bare: (name) => bareEditor(textOf(name)),
    })),
    name: 'opening a file of 2,000 lines from the tree',
    aim: { ratio: 2 },
    note: 'baseline: an editor with the same text',
  };
}
