// File dialogs and error boxes, drawn by the desktop's own helper programs. Where there is none, the page draws the
// file dialog, and an error goes to the terminal.
//
// VEXEL_TEST_DIALOGS=<file> lets tests answer instead (unpackaged builds only). The file holds a JSON list of answers:
// a list of paths for an open dialog, null to cancel it or to close an error box. Each dialog takes the first one off
// the list, finding none it is cancelled, and adds a line of JSON to <file>.log that tells what it asked.
import { spawn } from 'node:child_process';
import { appendFileSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { Dialogs, OpenDialogOptions } from '../contract';
import type { FolderView } from '../wire';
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

  constructor(private readonly context: DialogContext) {}

  async showOpenDialog(options: OpenDialogOptions): Promise<string[]> {
    if (this.context.testFile) return (answerOf(this.context.testFile, { kind: 'open', ...options }) as string[] | null) ?? [];
    for (const helper of this.context.hasDisplay ? openHelpers(options) : []) {
      const output = await run(helper);
      // A status other than 0 means that the user cancelled.
      if (output) return output.status === 0 ? output.text.split('\n').map((line) => line.trimEnd()).filter(Boolean) : [];
    }
    return this.drawOpenDialog(options);
  }

  async showErrorBox(title: string, text: string): Promise<void> {
    console.error(`${title}\n${text}`);
    if (this.context.testFile) answerOf(this.context.testFile, { kind: 'error', title, text });
    else if (this.context.hasDisplay) for (const helper of errorHelpers(title, text)) if (await run(helper)) return;
  }

  private async drawOpenDialog(options: OpenDialogOptions): Promise<string[]> {
    const page = this.context.page();
    if (!page) return [];
    const id = ++this.lastId;
    const start = resolve(options.defaultPath ?? homedir());
    const folder = await readFolder(start).catch(() => readFolder(dirname(start))).catch(() => readFolder(homedir()));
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
      page.own.set('open-dialog-done', (answer: { id: number; paths: string[] }) => answer.id === id && finish(answer.paths));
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
      const isFolder = await stat(full).then((found) => found.isDirectory(), () => false);
      return { name, path: full, isFolder };
    }),
  );
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name));
  const parent = dirname(path);
  return { path, parent: parent === path ? null : parent, entries };
}

// --- The desktops' helper programs

interface Helper {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

/** Its output, or nothing when there is no such program. */
function run({ program, args, env }: Helper): Promise<{ status: number | null; text: string } | undefined> {
  return new Promise((settle) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'ignore'], env: { ...process.env, ...env } });
    // An open dialog must not outlive the application.
    const stop = () => child.kill();
    process.once('exit', stop);
    let text = '';
    child.stdout.setEncoding('utf8').on('data', (part: string) => (text += part));
    child.once('error', () => {
      process.off('exit', stop);
      settle(undefined);
    });
    child.once('close', (status) => {
      process.off('exit', stop);
      settle({ status, text });
    });
  });
}

/** In the order in which they are tried; none where the platform has no dialog for what is asked. */
function openHelpers(options: OpenDialogOptions): Helper[] {
  const { title = '', defaultPath, files = false, directories = false, multiple = false, filters = [] } = options;
  if (process.platform === 'darwin') return [{ program: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_OPEN, JSON.stringify({ ...options, files, directories, multiple })] }];
  if (files && directories) return [];
  if (process.platform === 'win32') return [powershell(WINDOWS_OPEN, { ...options, files })];
  const start = defaultPath ? resolve(defaultPath) : '';
  return [
    {
      program: 'zenity',
      args: [
        '--file-selection',
        '--separator=\n',
        ...(title ? [`--title=${title}`] : []),
        ...(directories ? ['--directory'] : []),
        ...(multiple ? ['--multiple'] : []),
        // A folder is entered only with a slash at its end.
        ...(start ? [`--filename=${start}${statSync(start, { throwIfNoEntry: false })?.isDirectory() ? '/' : ''}`] : []),
        ...filters.map((filter) => `--file-filter=${filter.name} | ${filter.extensions.map((extension) => `*.${extension}`).join(' ')}`),
      ],
    },
    {
      program: 'kdialog',
      args: [
        ...(title ? ['--title', title] : []),
        ...(multiple && !directories ? ['--multiple', '--separate-output'] : []),
        directories ? '--getexistingdirectory' : '--getopenfilename',
        start || homedir(),
        ...(directories ? [] : [filters.map((filter) => `${filter.name} (${filter.extensions.map((extension) => `*.${extension}`).join(' ')})`).join('\n')]),
      ],
    },
  ];
}

function errorHelpers(title: string, text: string): Helper[] {
  if (process.platform === 'darwin') return [{ program: 'osascript', args: ['-e', MAC_ERROR, title, text] }];
  if (process.platform === 'win32') return [powershell(WINDOWS_ERROR, { title, text })];
  return [
    { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${text}`] },
    { program: 'kdialog', args: ['--title', title, '--error', text] },
  ];
}

const MAC_ERROR = `on run {title, message}
  tell application "System Events" to activate
  display alert title message message as critical
end run`;

const MAC_OPEN = `ObjC.import('AppKit');
function run([text]) {
  const options = JSON.parse(text);
  const panel = $.NSOpenPanel.openPanel;
  $.NSApplication.sharedApplication.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
  $.NSApplication.sharedApplication.activateIgnoringOtherApps(true);
  panel.canChooseFiles = options.files;
  panel.canChooseDirectories = options.directories;
  panel.allowsMultipleSelection = options.multiple;
  if (options.title) panel.message = options.title;
  if (options.defaultPath) panel.directoryURL = $.NSURL.fileURLWithPath(options.defaultPath);
  const extensions = (options.filters || []).flatMap((filter) => filter.extensions);
  if (extensions.length) panel.allowedFileTypes = extensions;
  if (panel.runModal != $.NSModalResponseOK) return '';
  return ObjC.unwrap(panel.URLs).map((url) => ObjC.unwrap(url.path)).join('\\n');
}`;

/** What the script needs comes in the environment, so that nothing of it is read as script. */
function powershell(script: string, data: object): Helper {
  const prelude = 'Add-Type -AssemblyName System.Windows.Forms; [Console]::OutputEncoding = [Text.Encoding]::UTF8; $o = $env:VEXEL_DIALOG | ConvertFrom-Json; ';
  return { program: 'powershell.exe', args: ['-NoProfile', '-STA', '-Command', prelude + script], env: { VEXEL_DIALOG: JSON.stringify(data) } };
}

const WINDOWS_ERROR = "[void][Windows.Forms.MessageBox]::Show($o.text, $o.title, 'OK', 'Error')";

const WINDOWS_OPEN = `
if ($o.files) {
  $d = New-Object Windows.Forms.OpenFileDialog
  $d.Multiselect = [bool]$o.multiple
  if ($o.defaultPath) { $d.InitialDirectory = $o.defaultPath }
  if ($o.filters) { $d.Filter = ($o.filters | ForEach-Object { $_.name + '|' + (($_.extensions | ForEach-Object { '*.' + $_ }) -join ';') }) -join '|' }
} else {
  $d = New-Object Windows.Forms.FolderBrowserDialog
  if ($o.defaultPath) { $d.SelectedPath = $o.defaultPath }
}
if ($o.title) { if ($o.files) { $d.Title = $o.title } else { $d.Description = $o.title } }
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($d.ShowDialog($owner) -eq 'OK') { if ($o.files) { $d.FileNames } else { $d.SelectedPath } }`;
