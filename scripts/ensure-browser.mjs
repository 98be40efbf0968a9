#!/usr/bin/env node
// Sees to it that there is a program to draw the window with. Installs Chromium where that needs no question
// (root on Debian and its kin), and otherwise says what to install.
import { spawnSync } from 'node:child_process';
import { findBrowser, howToGetBrowser } from '../shell/chromium/findBrowser.mjs';

const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
const run = (...args) => spawnSync('apt-get', args, { stdio: ['ignore', 'inherit', 'inherit'], env }).status === 0;
if (!findBrowser() && !process.env.VEXEL_BROWSER_PATH && process.platform === 'linux' && process.getuid?.() === 0) {
  console.log('No Chromium, Chrome or Edge found: installing Chromium.');
  // The package lists may do even if they are old, so a failed update is no reason to stop.
  run('update', '-qq');
  // A container without a browser often has no git either, which projects need.
  run('install', '-y', '-qq', '--no-install-recommends', 'chromium', 'git');
}
if (!findBrowser()) {
  console.error(howToGetBrowser());
  process.exit(1);
}
