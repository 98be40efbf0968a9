#!/usr/bin/env node
// Makes sure that there is a program to draw the window with. Installs Chromium and git if this needs no password (as
// root on Debian and its derivatives), and otherwise says what to install. With --display it also installs what the
// display test needs. If that fails, the test is skipped and says why.
import { spawnSync } from 'node:child_process';
import { findBrowser, howToGetBrowser } from '../shell/chromium/findBrowser.mjs';

const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
const run = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'inherit', 'inherit'], env }).status === 0;

const isMissing = (program) => spawnSync(program, ['--version']).error !== undefined;

function install(packages) {
  if (packages.length === 0 || process.getuid?.() !== 0 || isMissing('apt-get')) return;
  console.log(`Installing missing packages: ${packages.join(', ')}`);
  // Old package lists may still work, so continue if the update fails.
  run('update', '-qq');
  run('install', '-y', '-qq', '--no-install-recommends', ...packages);
}

/** Exits if there is no git. The application itself doesn't need it. */
export function requireGit() {
  if (!isMissing('git')) return;
  console.error('Please install git (Debian: sudo apt-get install git). The scripted agent works in a git repository.');
  process.exit(1);
}

const hasBrowser = findBrowser() || process.env.VEXEL_BROWSER_PATH;
install([...(hasBrowser ? [] : ['chromium']), ...(isMissing('git') ? ['git'] : [])]);
if (process.argv.includes('--display')) {
  install(['Xvfb', 'openbox', 'xdotool'].filter(isMissing).map((program) => program.toLowerCase()));
  requireGit();
}
if (!findBrowser()) {
  console.error(howToGetBrowser());
  process.exit(1);
}
