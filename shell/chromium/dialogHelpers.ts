// The programs with which each desktop shows a file dialog or an error message, and their arguments.
import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { OpenDialogOptions } from '../contract';
import { endWithApplication } from './browserProcess';

interface Helper {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

export type TitledDialogOptions = OpenDialogOptions & { title: string };

/** Returns the program's output, or `undefined` if there is no such program. Aborting the signal closes the dialog. */
export function runHelper(
  { program, args, env }: Helper,
  signal?: AbortSignal,
): Promise<{ status: number | null; text: string } | undefined> {
  return new Promise((settle) => {
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, ...env },
      detached: process.platform !== 'win32',
    });
    const stop = () => child.kill();
    signal?.addEventListener('abort', stop);
    // The dialog must not outlive the application, even if the application is killed.
    process.once('exit', stop);
    endWithApplication(child);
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

/** Returns the programs in the order in which to try them; none if the platform has no dialog for this request. */
export function openHelpers(options: TitledDialogOptions): Helper[] {
  const { title, defaultPath, files = false, directories = false, multiple = false, filters = [] } = options;
  if (process.platform === 'darwin') {
    const request = JSON.stringify({ ...options, files, directories, multiple });
    return [{ program: 'osascript', args: ['-l', 'JavaScript', '-e', MAC_OPEN, request] }];
  }
  if (files && directories) return [];
  if (process.platform === 'win32') return [powershell(WINDOWS_OPEN, { ...options, files })];
  const start = resolve(defaultPath ?? homedir());
  const patterns = (extensions: string[]) => extensions.map((extension) => `*.${extension}`).join(' ');
  return [
    {
      program: 'zenity',
      args: [
        '--file-selection',
        '--separator=\n',
        `--title=${title}`,
        ...(directories ? ['--directory'] : []),
        ...(multiple ? ['--multiple'] : []),
        // Only a path with a trailing slash opens the folder itself.
        `--filename=${start}${statSync(start, { throwIfNoEntry: false })?.isDirectory() ? '/' : ''}`,
        ...filters.map(({ name, extensions }) => `--file-filter=${name} | ${patterns(extensions)}`),
      ],
    },
    {
      program: 'kdialog',
      args: [
        '--title',
        title,
        ...(multiple && !directories ? ['--multiple', '--separate-output'] : []),
        directories ? '--getexistingdirectory' : '--getopenfilename',
        start,
        ...(directories ? [] : [filters.map(({ name, extensions }) => `${name} (${patterns(extensions)})`).join('\n')]),
      ],
    },
  ];
}

export function errorHelpers(title: string, text: string): Helper[] {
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
  panel.message = options.title;
  if (options.defaultPath) panel.directoryURL = $.NSURL.fileURLWithPath(options.defaultPath);
  const extensions = (options.filters || []).flatMap((filter) => filter.extensions);
  if (extensions.length) panel.allowedFileTypes = extensions;
  if (panel.runModal != $.NSModalResponseOK) return '';
  return ObjC.unwrap(panel.URLs).map((url) => ObjC.unwrap(url.path)).join('\\n');
}`;

/** The script receives its data in an environment variable, so that none of it can be executed as code. */
function powershell(script: string, data: object): Helper {
  const command = [
    'Add-Type -AssemblyName System.Windows.Forms',
    '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
    '$o = $env:VEXEL_DIALOG | ConvertFrom-Json',
    script,
  ].join('; ');
  const env = { VEXEL_DIALOG: JSON.stringify(data) };
  return { program: 'powershell.exe', args: ['-NoProfile', '-STA', '-Command', command], env };
}

const WINDOWS_ERROR = "[void][Windows.Forms.MessageBox]::Show($o.text, $o.title, 'OK', 'Error')";

const WINDOWS_OPEN = `
if ($o.files) {
  $d = New-Object Windows.Forms.OpenFileDialog
  $d.Multiselect = [bool]$o.multiple
  if ($o.defaultPath) { $d.InitialDirectory = $o.defaultPath }
  if ($o.filters) {
    $kinds = $o.filters | ForEach-Object { $_.name + '|' + (($_.extensions | ForEach-Object { '*.' + $_ }) -join ';') }
    $d.Filter = $kinds -join '|'
  }
} else {
  $d = New-Object Windows.Forms.FolderBrowserDialog
  if ($o.defaultPath) { $d.SelectedPath = $o.defaultPath }
}
if ($o.files) { $d.Title = $o.title } else { $d.Description = $o.title }
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($d.ShowDialog($owner) -eq 'OK') { if ($o.files) { $d.FileNames } else { $d.SelectedPath } }`;
