#!/usr/bin/env node
// Sees to it that there is a program to draw the window with. Installs Chromium where that needs no question
// (root on Debian and its kin), and otherwise says what to install.
import { spawnSync } from 'node:child_process';
import { findBrowser, howToGetBrowser } from '../shell/chromium/findBrowser.mjs';

if (findBrowser()) process.exit(0);

const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
const run = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'inherit', 'inherit'], env }).status === 0;
if (!process.env.VEXEL_BROWSER_PATH && process.platform === 'linux' && process.getuid?.() === 0) {
  console.log('No Chromium, Chrome or Edge found: installing Chromium.');
  // Old package lists may still do, so a failed update is no reason to stop.
  run('update', '-qq');
  if (run('install', '-y', '-qq', '--no-install-recommends', 'chromium') && findBrowser()) process.exit(0);
}
console.error(howToGetBrowser());
process.exit(1);
