// Decides what `npm start` starts, and prints it as one word. It finds an agent exactly as the application does.
import { existsSync, readFileSync } from 'node:fs';
import { parseConfig } from '@/main/core/config/parseConfig';
import { initPath } from '@/main/core/loginPath';
import { applyUserDataOverride, desktopPaths } from '@/main/core/paths';
import { resolveHarnessLaunchTarget } from '@/main/sessionProvider/process/harnessLaunch';
import { isDisplayNamed } from '@/shell/chromium/display';

async function hasAgent(): Promise<boolean> {
  applyUserDataOverride();
  await initPath();
  const file = desktopPaths.configFile();
  const { executablePath } = parseConfig(existsSync(file) ? readFileSync(file, 'utf8') : '{}').vexel;
  const { platform, arch } = process;
  return resolveHarnessLaunchTarget({ isPackaged: false, resourcesPath: '', platform, arch }, executablePath).ok;
}

async function choose(): Promise<'application' | 'demo' | 'picture'> {
  if (!isDisplayNamed() && process.env.VEXEL_HEADLESS !== '1') return 'picture';
  // The application reports a path that leads nowhere, and a configuration that cannot be read.
  if (process.env.VEXEL_CLI_PATH) return 'application';
  return (await hasAgent().catch(() => true)) ? 'application' : 'demo';
}

export const startPlan = await choose();
console.log(startPlan);
