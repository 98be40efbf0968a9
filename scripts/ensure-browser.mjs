#!/usr/bin/env node
// Sees to it that there is a program to draw the window with. Installs Chromium where that needs no question
// (root on Debian and its kin), and otherwise says what to install. With --display it also installs what the test of the
// window on a display needs; without that, the test says why it was left out.
import { spawnSync } from 'node:child_process';
import { findBrowser, howToGetBrowser } from '../shell/chromium/findBrowser.mjs';

const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
const run = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'inherit', 'inherit'], env }).status === 0;

// A container without a browser often has no git either, which projects need.
const missing = findBrowser() || process.env.VEXEL_BROWSER_PATH ? [] : ['chromium', 'git'];
if (process.argv.includes('--display')) {
  const isMissing = (program) => spawnSync('which', [program]).status !== 0;
  missing.push(...['Xvfb', 'openbox', 'xdotool'].filter(isMissing).map((program) => program.toLowerCase()));
}
if (missing.length > 0 && process.platform === 'linux' && process.getuid?.() === 0) {
  console.log(`Installing what is missing: ${missing.join(', ')}.`);
  // The package lists may do even if they are old, so a failed update is no reason to stop.
  run('update', '-qq');
  run('install', '-y', '-qq', '--no-install-recommends', ...missing);
}
if (!findBrowser()) {
  console.error(howToGetBrowser());
  process.exit(1);
}
