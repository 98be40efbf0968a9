// Shows file dialogs and error messages with the desktop's own helper programs. If there are none, the page shows the
// file dialog, and errors are only printed to the terminal.
//
// VEXEL_TEST_DIALOGS=<file> lets tests answer the dialogs (unpackaged builds only). The file contains a JSON array of
// answers: an array of paths for a file dialog, or null to cancel it or to close an error message. Each dialog removes
// the first answer from the array, or is cancelled if there is none, and appends its request as JSON to <file>.log.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { Dialogs, OpenDialogOptions } from '../contract';
import type { FolderView } from '../wire';
import { errorHelpers, openHelpers, runHelper, type TitledDialogOptions } from './dialogHelpers';
import type { ChromiumPage } from './page';

export interface DialogContext {
  /** Whether there is a desktop that can show dialogs. */
  hasDisplay: boolean;
  testFile?: string;
  /** The page that can show a dialog, if there is one. */
  page(): ChromiumPage | undefined;
}

export class DesktopDialogs implements Dialogs {
  private lastId = 0;
  private isOpen = false;

  constructor(private readonly context: DialogContext) {}

  async showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
    const { testFile } = this.context;
    if (testFile) return (answerOf(testFile, { kind: 'open', ...options }) as string[] | null) ?? [];
    // The page is blocked while a dialog is open, so this request must come from the second click of a double click.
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

  /** Returns `undefined` if the desktop has no dialog for this request. */
  private async askDesktop(options: TitledDialogOptions): Promise<string[] | undefined> {
    if (!this.context.hasDisplay) return undefined;
    const page = this.context.page();
    const closing = new AbortController();
    const close = () => closing.abort();
    // Close the dialog if its page is closed or replaced.
    const stops = [page?.on('navigated', close), page?.on('gone', close)];
    // Close the dialog when the user clicks on the page. Otherwise, the click could bring the window in front of the
    // dialog, which would stay open unnoticed.
    page?.own.set('wait-left', close);
    page?.sendOwn('wait', true);
    try {
      for (const helper of openHelpers(options)) {
        const output = await runHelper(helper, closing.signal);
        if (!output) continue;
        // A status other than 0 means that the user cancelled.
        return output.status === 0 ? output.text.split(/\r?\n/).filter(Boolean) : [];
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
      // The dialog disappears together with its page.
      const stop = page.on('navigated', () => finish([]));
      const stopClosed = page.on('gone', () => finish([]));
      page.own.set('list-folder', ({ from, path }: { from: string; path: string }) => readFolder(resolve(from, path)));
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
    // The test has prepared no answers.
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
      // Links have the type of their target; broken ones count as files.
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
