// Finds the browsers that can show the window: Chromium, Chrome and Edge. This is plain JavaScript without
// dependencies, because the setup script uses it before anything is installed.
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';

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
    '/snap/bin/chromium',
    '/opt/google/chrome/google-chrome',
    '/opt/microsoft/msedge/microsoft-edge',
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

/** Ubuntu's `chromium-browser` is a script that runs the snap. */
function snapInScript(program) {
  try {
    const isScript = statSync(program).size < 10_000;
    return isScript ? /^#!.*\/snap\/bin\/([\w-]+)/s.exec(readFileSync(program, 'latin1'))?.[1] : undefined;
  } catch {
    // Some programs can be run but not read. They aren't scripts.
    return undefined;
  }
}

export function snapName(program) {
  // All snaps are started through links to the program `snap`, which recognises them by the name of the link.
  return basename(realpathSync(program)) === 'snap' ? basename(program).split('.')[0] : snapInScript(program);
}

/** Searches only as far as the caller asks, because a later folder on the PATH may be on a drive that doesn't respond. */
export function* findBrowsers(env = process.env, platform = process.platform) {
  if (env.VEXEL_BROWSER_PATH) {
    // If the variable contains a wrong path, report that instead of silently using another browser.
    if (isProgram(env.VEXEL_BROWSER_PATH)) yield env.VEXEL_BROWSER_PATH;
    return;
  }
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean);
  const onPath = (COMMANDS[platform] ?? COMMANDS.linux).flatMap((command) =>
    folders.map((folder) => join(folder, command)),
  );
  // Several commands can start the same browser.
  const found = new Set();
  const snaps = [];
  for (const program of [...onPath, ...usualPlaces(platform, env)]) {
    if (!isProgram(program)) continue;
    const snap = snapName(program);
    const id = snap ?? realpathSync(program);
    if (found.has(id)) continue;
    found.add(id);
    if (snap) snaps.push(program);
    else yield program;
  }
  yield* snaps;
}

export const findBrowser = (env, platform) => findBrowsers(env, platform).next().value;

export function howToGetBrowser(env = process.env, platform = process.platform) {
  if (env.VEXEL_BROWSER_PATH) return `VEXEL_BROWSER_PATH: there is no executable file at ${env.VEXEL_BROWSER_PATH}`;
  const how = ' (Debian: sudo apt-get install chromium; Ubuntu: https://www.google.com/chrome)';
  const problem = 'Vexel Tavrin needs Chromium, Chrome or Edge to open its window, but none of them was found.';
  return `${problem} Install one${platform === 'linux' ? how : ''}, or set VEXEL_BROWSER_PATH to the path of your browser.`;
}
