// Starts a shell with a small page, for the shell's tests.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium, type Browser } from 'playwright-core';
import { build } from 'vite';
import type { AppWindow, Shell } from '../../contract';
import { createChromiumShell } from '../shell';
import type { ChromiumWindow } from '../window';
import { debugAddress } from './debugAddress';
import { awaitValue } from '@/test/support/awaitValue';

/** Compiles the shell's scripts for documents into a folder, with a minimal bridge, and returns their paths. */
export async function buildScripts(dir: string) {
  const [bridgeScriptPath, insideScriptPath] = await Promise.all([
    buildScript('testing/bridge.ts', join(dir, 'bridge.js')),
    buildScript('inside/inside.ts', join(dir, 'inside.js')),
  ]);
  return { bridgeScriptPath, insideScriptPath };
}

async function buildScript(name: string, path: string): Promise<string> {
  const entry = fileURLToPath(new URL(`../../page/${name}`, import.meta.url));
  const built = await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: { write: false, minify: false, lib: { entry, formats: ['iife'], name: 'bridge' } },
  });
  const [{ output }] = built as unknown as [{ output: [{ code: string }] }];
  await writeFile(path, output[0].code);
  return path;
}

export interface ShellUnderTest {
  shell: Shell;
  window: AppWindow;
  dir: string;
  /** Connects to the window, so that a test can act as the user. */
  attach(): Promise<Browser>;
  end(): Promise<void>;
}

/** Starts a shell without a display; its window is still empty. */
export async function startShell(env: Record<string, string> = {}): Promise<ShellUnderTest> {
  const dir = await mkdtemp(join(tmpdir(), 'shell-test-'));
  Object.assign(process.env, { VEXEL_HEADLESS: '1', VEXEL_DEBUG_PORT: '0' }, env);
  const shell = createChromiumShell({
    appName: 'Shell test',
    isPackaged: false,
    ...(await buildScripts(dir)),
  });
  shell.app.setUserDataDir(join(dir, 'data'));
  shell.schemes.declare([
    { scheme: 'vexel', privileges: { standard: true, secure: true, cors: true } },
    { scheme: 'attachment', privileges: { secure: true } },
  ]);
  await shell.app.whenReady();
  const window = shell.windows.create({ width: 800, height: 600, backgroundColor: '#1a1a23' });
  return {
    shell,
    window,
    dir,
    attach: async () => {
      const address = await awaitValue(() => debugAddress(join(dir, 'data/window')));
      return chromium.connectOverCDP(address);
    },
    end: async () => {
      await (shell.views as unknown as { end(): Promise<void> }).end();
      await (window as ChromiumWindow).browser.end();
      await rm(dir, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
