// File dialogs and error boxes, drawn by the desktop's own helper programs. Where there is none, the page draws the
// file dialog, and an error goes to the terminal.
//
// VEXEL_TEST_DIALOGS=<file> lets tests answer instead (unpackaged builds only). The file holds a JSON list of answers:
// a list of paths for an open dialog, null to cancel it or to close an error box. Each dialog takes the first one off
// the list, finding none it is cancelled, and adds a line of JSON to <file>.log that tells what it asked.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { Dialogs, OpenDialogOptions } from '../contract';
import type { FolderView } from '../wire';
import { errorHelpers, openHelpers, runHelper, type TitledDialogOptions } from './dialogHelpers';
import type { ChromiumPage } from './page';

export interface DialogContext {
  /** Whether there is a desktop to show something on. */
  hasDisplay: boolean;
  testFile?: string;
  /** The page that can draw a dialog, if there is one. */
  page(): ChromiumPage | undefined;
}

export class DesktopDialogs implements Dialogs {
  private lastId = 0;
  private isOpen = false;

  constructor(private readonly context: DialogContext) {}

  async showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
    const { testFile } = this.context;
    if (testFile) return (answerOf(testFile, { kind: 'open', ...options }) as string[] | null) ?? [];
    // The page waits behind its dialog, so this is the other half of a double click.
    if (this.isOpen) return [];
    this.isOpen = true;
    const kinds = options.files ? (options.directories ? 'file or folder' : 'file') : 'folder';
    const titled = { ...options, title: options.title ?? `Choose a ${kinds}` };
    try {
      return (await this.askDesktop(titled)) ?? (await this.drawOpenDialog(titled));
    } finally {
      this.isOpen = false;
    }
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    console.error(`${title}\n${text}`);
    if (this.context.testFile) answerOf(this.context.testFile, { kind: 'error', title, text });
    else if (this.context.hasDisplay) {
      for (const helper of errorHelpers(title, text)) if (await runHelper(helper)) return;
    }
  }

  /** Returns nothing if the desktop has no dialog for this. */
  private async askDesktop(options: TitledDialogOptions): Promise<string[] | undefined> {
    if (!this.context.hasDisplay) return undefined;
    const page = this.context.page();
    const closing = new AbortController();
    const close = () => closing.abort();
    // The dialog belongs to the page that asked for it.
    const stops = [page?.on('navigated', close), page?.on('gone', close)];
    // A click on the window can bring it in front of the dialog, which would then stay open unseen.
    page?.own.set('wait-left', close);
    page?.sendOwn('wait', true);
    try {
      for (const helper of openHelpers(options)) {
        const output = await runHelper(helper, closing.signal);
        if (!output) continue;
        // A status other than 0 means that the user cancelled.
        const lines = output.status === 0 ? output.text.split('\n') : [];
        return lines.map((line) => line.trimEnd()).filter(Boolean);
      }
      return undefined;
    } finally {
      for (const stop of stops) stop?.();
      page?.own.delete('wait-left');
      page?.sendOwn('wait', false);
    }
  }

  private async drawOpenDialog(options: TitledDialogOptions): Promise<string[]> {
    const page = this.context.page();
    if (!page) return [];
    const id = ++this.lastId;
    const start = resolve(options.defaultPath ?? homedir());
    const folder = await readFolder(start)
      .catch(() => readFolder(dirname(start)))
      .catch(() => readFolder(homedir()));
    return new Promise((settle) => {
      const finish = (paths: string[]) => {
        stop();
        stopClosed();
        page.own.delete('list-folder');
        page.own.delete('open-dialog-done');
        settle(paths);
      };
      // A page that goes takes its dialog along.
      const stop = page.on('navigated', () => finish([]));
      const stopClosed = page.on('gone', () => finish([]));
      page.own.set('list-folder', ({ path }: { path: string }) => readFolder(resolve(path)));
      page.own.set(
        'open-dialog-done',
        (answer: { id: number; paths: string[] }) => answer.id === id && finish(answer.paths),
      );
      page.sendOwn('open-dialog', { id, options, folder });
    });
  }
}

function answerOf(file: string, question: object): unknown {
  appendFileSync(`${file}.log`, `${JSON.stringify(question)}\n`);
  let answers: unknown[] = [];
  try {
    answers = JSON.parse(readFileSync(file, 'utf8')) as unknown[];
  } catch {
    // No answers were prepared.
  }
  const answer = answers.shift() ?? null;
  writeFileSync(file, JSON.stringify(answers));
  return answer;
}

async function readFolder(path: string): Promise<FolderView> {
  const names = (await readdir(path)).filter((name) => !name.startsWith('.'));
  const entries = await Promise.all(
    names.map(async (name) => {
      const full = join(path, name);
      // Links count as what they lead to; broken ones as files.
      const isFolder = await stat(full).then(
        (found) => found.isDirectory(),
        () => false,
      );
      return { name, path: full, isFolder };
    }),
  );
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
  const parent = dirname(path);
  return { path, parent: parent === path ? null : parent, entries };
}
