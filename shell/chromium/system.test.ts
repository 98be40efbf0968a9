// Asking the desktop, with a stand-in for its program.
import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { isDefaultHandler } from './system';

const dir = useTempDir();
afterEach(() => vi.unstubAllEnvs());

it.runIf(process.platform === 'linux')(
  'knows whether the desktop hands it a scheme’s addresses, at each question',
  async () => {
    vi.stubEnv('PATH', dir());
    const program = path.join(dir(), 'xdg-mime');
    const ask = (script: string) => {
      writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
      return isDefaultHandler('vexel', 'Vexel Tavrin');
    };
    expect(await ask('[ "$*" = "query default x-scheme-handler/vexel" ] && echo vexel-tavrin.desktop')).toBe(true);
    expect([await ask('echo other.desktop'), await ask('exit 0'), await ask('exit 4')]).toEqual([false, false, false]);
    rmSync(program);
    expect(await isDefaultHandler('vexel', 'Vexel Tavrin')).toBe(false);
  },
);
