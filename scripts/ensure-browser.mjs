#!/usr/bin/env node
// Makes sure that there is a program to draw the window with. Installs Chromium if this needs no password (as root on
// Debian and its derivatives), and otherwise says what to install. With --display it also installs what the display
// test needs. If that fails, the test is skipped and says why.
import { spawnSync } from 'node:child_process';
import { findBrowser, howToGetBrowser } from '../shell/chromium/findBrowser.mjs';

const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
const run = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'inherit', 'inherit'], env }).status === 0;

function install(packages) {
  if (packages.length === 0 || process.platform !== 'linux' || process.getuid?.() !== 0) return;
  console.log(`Installing missing packages: ${packages.join(', ')}`);
  // Old package lists may still work, so continue if the update fails.
  run('update', '-qq');
  run('install', '-y', '-qq', '--no-install-recommends', ...packages);
}

// Containers without a browser often have no git either, and projects need it.
install(findBrowser() || process.env.VEXEL_BROWSER_PATH ? [] : ['chromium', 'git']);
if (process.argv.includes('--display')) {
  const isMissing = (program) => spawnSync('which', [program]).status !== 0;
  install(['Xvfb', 'openbox', 'xdotool'].filter(isMissing).map((program) => program.toLowerCase()));
}
if (!findBrowser()) {
  console.error(howToGetBrowser());
  process.exit(1);
}
