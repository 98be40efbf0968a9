// Finds the browser that shows the window: Chromium, Chrome or Edge. This is plain JavaScript without dependencies,
// because the setup script uses it before anything is installed.
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const COMMANDS = {
  linux: [
    'chromium',
    'chromium-browser',
    'google-chrome-stable',
    'google-chrome',
    'microsoft-edge-stable',
    'microsoft-edge',
  ],
  darwin: ['chromium'],
  win32: ['chrome.exe', 'msedge.exe'],
};

function usualPlaces(platform, env) {
  if (platform === 'darwin') {
    const apps = ['Chromium', 'Google Chrome', 'Microsoft Edge'].map((name) => `${name}.app/Contents/MacOS/${name}`);
    return ['/Applications', join(env.HOME ?? '/', 'Applications')].flatMap((dir) => apps.map((app) => join(dir, app)));
  }
  if (platform === 'win32') {
    const programs = [
      'Google\\Chrome\\Application\\chrome.exe',
      'Chromium\\Application\\chrome.exe',
      'Microsoft\\Edge\\Application\\msedge.exe',
    ];
    const roots = [env.LOCALAPPDATA, env.PROGRAMFILES, env['PROGRAMFILES(X86)']].filter(Boolean);
    return programs.flatMap((program) => roots.map((root) => join(root, program)));
  }
  return [
    '/usr/bin/chromium',
    '/usr/lib/chromium/chromium',
    '/snap/bin/chromium',
    '/opt/google/chrome/chrome',
    '/opt/microsoft/msedge/msedge',
  ];
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export function findBrowser(env = process.env, platform = process.platform) {
  // If the variable contains a wrong path, report that instead of silently using another browser.
  if (env.VEXEL_BROWSER_PATH) return isProgram(env.VEXEL_BROWSER_PATH) ? env.VEXEL_BROWSER_PATH : undefined;
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean);
  const onPath = (COMMANDS[platform] ?? COMMANDS.linux).flatMap((command) =>
    folders.map((folder) => join(folder, command)),
  );
  return [...onPath, ...usualPlaces(platform, env)].find(isProgram);
}

/** Returns a message for users without a browser. */
export function howToGetBrowser(env = process.env, platform = process.platform) {
  if (env.VEXEL_BROWSER_PATH) return `VEXEL_BROWSER_PATH names no program: ${env.VEXEL_BROWSER_PATH}`;
  const how = platform === 'linux' ? ' (Debian and Ubuntu: sudo apt-get install chromium)' : '';
  const problem = 'Vexel Tavrin draws its window with Chromium, Chrome or Edge, and none was found.';
  return `${problem} Install one${how}, or name it in VEXEL_BROWSER_PATH.`;
}
