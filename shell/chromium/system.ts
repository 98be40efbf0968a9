// Opens files, folders and addresses with the operating system. Programs receive their arguments as a list, never
// through a shell.
import { execFile, spawn } from 'node:child_process';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import type { SystemOpener } from '../contract';

export const systemOpener: SystemOpener = {
  openPath: (path) => open(resolve(path)),
  openUrl: (url) => open(new URL(url).href),
  revealItem: async (path) => {
    const item = resolve(path);
    if (process.platform === 'darwin') return start('open', ['-R', item]);
    // Explorer returns an error status even if it has shown the item.
    if (process.platform === 'win32') return start('explorer.exe', [`/select,${item}`]).catch(() => {});
    const manager = ['--dest', 'org.freedesktop.FileManager1', '--object-path', '/org/freedesktop/FileManager1'];
    const items = `['${pathToFileURL(item).href.replaceAll("'", '%27')}']`;
    const call = ['call', '--session', ...manager, '--method', 'org.freedesktop.FileManager1.ShowItems', items, ''];
    // If the file manager can't show a single item, open its folder instead.
    return start('gdbus', call).catch(() => open(dirname(item)));
  },
};

function open(target: string): Promise<void> {
  if (process.platform === 'darwin') return start('open', [target]);
  if (process.platform === 'win32') return start('rundll32.exe', ['url.dll,FileProtocolHandler', target]);
  return start('xdg-open', [target]);
}

/** If the program is still running after this time, it has probably opened the item. */
const OPENED_MS = 5000;

function start(program: string, args: string[]): Promise<void> {
  return new Promise((settle, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    const timer = setTimeout(settle, OPENED_MS);
    child.once('error', (error) => {
      clearTimeout(timer);
      reject(new Error(`${program} could not be started: ${error.message}`));
    });
    child.once('exit', (code) => {
      clearTimeout(timer);
      if (code) reject(new Error(`${program} could not open ${args.at(-1)}`));
      else settle();
    });
    child.unref();
  });
}

const ASKED_MS = 5000;

/**
 * Whether the operating system opens addresses of this scheme with the application. False if that can't be determined.
 */
export async function isDefaultHandler(scheme: string, appName: string): Promise<boolean> {
  const ask = async (program: string, args: string[]) =>
    (await promisify(execFile)(program, args, { timeout: ASKED_MS })).stdout.trim();
  try {
    if (process.platform === 'linux') {
      const installed = `${appName.toLowerCase().replaceAll(' ', '-')}.desktop`;
      return (await ask('xdg-mime', ['query', 'default', `x-scheme-handler/${scheme}`])) === installed;
    }
    if (process.platform === 'win32') {
      const command = await ask('reg', ['query', `HKCR\\${scheme}\\shell\\open\\command`, '/ve']);
      return command.toLowerCase().includes(process.execPath.toLowerCase());
    }
    // On macOS, such addresses are sent as an event that this process can't receive.
    return false;
  } catch {
    return false;
  }
}
