// Decides what `npm start` starts, and prints it as one word. It finds an agent in the same way as the application. If
// the application is already running, its window comes to the front, and nothing is built or started.
import { existsSync, readFileSync } from 'node:fs';
import { parseConfig } from '@/main/core/config/parseConfig';
import { initPath } from '@/main/core/loginPath';
import { applyUserDataOverride, desktopPaths } from '@/main/core/paths';
import { resolveHarnessLaunchTarget } from '@/main/sessionProvider/process/harnessLaunch';
import { APP_NAME } from '@/shared/constants/app';
import { isDisplayNamed } from '@/shell/chromium/display';
import { passToRunningInstance } from '@/shell/chromium/instanceLock';
import { defaultUserDataDir } from '@/shell/chromium/lifecycle';

const userDataDir = applyUserDataOverride() ?? defaultUserDataDir(APP_NAME);

async function hasAgent(): Promise<boolean> {
  await initPath();
  const file = desktopPaths.configFile();
  const { executablePath } = parseConfig(existsSync(file) ? readFileSync(file, 'utf8') : '{}').vexel;
  const { platform, arch } = process;
  return resolveHarnessLaunchTarget({ isPackaged: false, resourcesPath: '', platform, arch }, executablePath).ok;
}

async function choose(): Promise<'application' | 'demo' | 'picture'> {
  if (!isDisplayNamed() && process.env.VEXEL_HEADLESS !== '1') return 'picture';
  // The application itself reports a wrong path or an unreadable configuration.
  if (process.env.VEXEL_CLI_PATH) return 'application';
  return (await hasAgent().catch(() => true)) ? 'application' : 'demo';
}

const choice = await choose();
const isRunning = choice === 'application' && (await passToRunningInstance(userDataDir, process.argv));
export const startPlan = isRunning ? 'running' : choice;
console.log(startPlan);
