// Checks the queries to the desktop, whose program is replaced with a script.
import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { isDefaultHandler } from './system';

const dir = useTempDir();
afterEach(() => vi.unstubAllEnvs());

it.runIf(process.platform === 'linux')(
  'checks each time whether the desktop passes the addresses of a scheme on to the application',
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
