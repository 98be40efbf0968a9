// Light or dark, as the system has it. The window's program knows best, but the colour of the window is needed before
// it runs: the desktop is asked then.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Appearance, AppearanceName } from '../contract';
import { Emitter } from './emitter';

const run = promisify(execFile);

/** A desktop that does not answer by then is not waited for. */
const ASK_MS = 500;

export class SystemAppearance extends Emitter<{ change: AppearanceName }> implements Appearance {
  private current: AppearanceName = 'light';
  /** Under way at once: the start has other things to do until the answer comes. */
  private readonly answer = askDesktop();

  get(): AppearanceName {
    return this.current;
  }

  set(appearance: AppearanceName): void {
    if (appearance === this.current) return;
    this.current = appearance;
    this.emit('change', appearance);
  }

  /** Sets what the desktop says; `last` is what it was in the last run, for desktops that say nothing. */
  async ask(last: unknown): Promise<void> {
    this.current = (await this.answer) ?? (last === 'dark' ? 'dark' : 'light');
  }
}

async function askDesktop(): Promise<AppearanceName | undefined> {
  const { program, args, dark, light } = question(process.platform);
  try {
    const { stdout } = await run(program, args, { timeout: ASK_MS });
    return dark.test(stdout) ? 'dark' : light.test(stdout) ? 'light' : undefined;
  } catch {
    // macOS has the key only while it is dark.
    return process.platform === 'darwin' ? 'light' : undefined;
  }
}

/** The program that knows, and what it prints for either appearance. */
function question(platform: NodeJS.Platform): { program: string; args: string[]; dark: RegExp; light: RegExp } {
  if (platform === 'darwin') {
    return { program: 'defaults', args: ['read', '-g', 'AppleInterfaceStyle'], dark: /dark/i, light: /light/i };
  }
  if (platform === 'win32') {
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize';
    return { program: 'reg.exe', args: ['query', key, '/v', 'AppsUseLightTheme'], dark: /0x0\b/, light: /0x1\b/ };
  }
  const portal = ['--dest', 'org.freedesktop.portal.Desktop', '--object-path', '/org/freedesktop/portal/desktop'];
  const setting = ['--method', 'org.freedesktop.portal.Settings.Read', 'org.freedesktop.appearance', 'color-scheme'];
  const args = ['call', '--session', ...portal, ...setting];
  return { program: 'gdbus', args, dark: /uint32 1\b/, light: /uint32 [02]\b/ };
}
