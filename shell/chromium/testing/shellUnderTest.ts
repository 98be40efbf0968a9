// A shell with a small page of its own, for the shell's tests.
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import type { AppWindow, Shell } from '../../contract';
import { createChromiumShell } from '../shell';

/** Compiles the bare bridge script into a folder and gives its path. */
export async function buildBridge(dir: string): Promise<string> {
  const entry = fileURLToPath(new URL('../../page/testing/bridge.ts', import.meta.url));
  const built = await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: { write: false, minify: false, lib: { entry, formats: ['iife'], name: 'bridge' } },
  });
  const [{ output }] = built as unknown as [{ output: [{ code: string }] }];
  const path = join(dir, 'bridge.js');
  await writeFile(path, output[0].code);
  return path;
}

export interface ShellUnderTest {
  shell: Shell;
  window: AppWindow;
  dir: string;
  end(): Promise<void>;
}

/** A running shell without a display, its window still empty. */
export async function startShell(env: Record<string, string> = {}): Promise<ShellUnderTest> {
  const dir = await mkdtemp(join(tmpdir(), 'shell-test-'));
  Object.assign(process.env, { VEXEL_HEADLESS: '1' }, env);
  const shell = createChromiumShell({
    appName: 'Shell test',
    isPackaged: false,
    bridgeScriptPath: await buildBridge(dir),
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
    end: async () => {
      window.close();
      await (window as unknown as { gone: Promise<void> }).gone;
      await rm(dir, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
