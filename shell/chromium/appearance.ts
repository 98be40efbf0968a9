// Determines the light or dark appearance of the system. The browser knows it best, but the window's background colour
// is needed before the browser runs, so the desktop is asked at startup.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import type { Appearance, AppearanceName } from '../contract';
import { Emitter } from './emitter';

const run = promisify(execFile);

/** How long to wait for the desktop's answer. */
const ANSWER_TIMEOUT_MS = 500;

export class SystemAppearance extends Emitter<{ change: AppearanceName }> implements Appearance {
  private current: AppearanceName = 'light';
  /** The question is sent in the constructor, so that the desktop answers while startup continues. */
  private readonly answer = askDesktop();

  get(): AppearanceName {
    return this.current;
  }

  set(appearance: AppearanceName): void {
    if (appearance === this.current) return;
    this.current = appearance;
    this.emit('change', appearance);
  }

  /**
   * Waits for the desktop's answer. If the desktop doesn't report its appearance, uses `last`, that of the previous
   * run.
   */
  async ask(last: unknown): Promise<void> {
    this.current = (await this.answer) ?? (last === 'dark' ? 'dark' : 'light');
  }
}

async function askDesktop(): Promise<AppearanceName | undefined> {
  const { program, args, dark, light } = question(process.platform);
  try {
    const { stdout } = await run(program, args, { timeout: ANSWER_TIMEOUT_MS });
    return dark.test(stdout) ? 'dark' : light.test(stdout) ? 'light' : undefined;
  } catch {
    // On macOS, the setting exists only in dark mode.
    return process.platform === 'darwin' ? 'light' : undefined;
  }
}

/** Returns the program that reports the appearance, and patterns that match its output for dark and light. */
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
