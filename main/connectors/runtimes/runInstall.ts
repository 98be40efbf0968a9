// Runs the package installer that is installed with the application.
import { spawn } from 'node:child_process';
import path from 'node:path';
import { childExit } from '@/main/core/childExit';
import { errorMessage } from '@/main/core/errors';
import { endWithApplication, OWN_GROUP, stopProcessGroup } from '@/main/core/processGroup';
import { resolveNodeBinDir, resolveNodeExecutable, resolveNpmCli } from '@/main/sessionProvider/process/harnessLaunch';

const INSTALL_TIMEOUT_MS = 600_000;
const STDERR_TAIL_LENGTH = 2_000;

/** Puts the application's Node.js first in the path, so that install scripts of packages use it. */
function installerEnv(cacheDir: string): Record<string, string> {
  const inherited = Object.entries(process.env).filter(([name]) => name.toLowerCase() !== 'path');
  const userPath = process.env.PATH ?? process.env.Path;
  return {
    ...Object.fromEntries(inherited.map(([name, value]) => [name, value ?? ''])),
    npm_config_cache: cacheDir,
    PATH: [resolveNodeBinDir(), userPath].filter(Boolean).join(path.delimiter),
  };
}

/** On failure, the error contains the end of the installer's error output. */
export function runInstall(prefixDir: string, { spec, cacheDir }: { spec: string; cacheDir: string }): Promise<void> {
  return new Promise((resolve, reject) => {
    const options = ['--prefix', prefixDir, '--no-audit', '--no-fund', '--no-save'];
    const child = spawn(resolveNodeExecutable().command, [resolveNpmCli(), 'install', ...options, spec], {
      cwd: prefixDir,
      env: installerEnv(cacheDir),
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
      ...OWN_GROUP,
    });
    endWithApplication(child);

    const timer = setTimeout(() => {
      void stopProcessGroup(child);
      reject(new Error(`connector runtime install timed out after ${INSTALL_TIMEOUT_MS}ms: ${spec}`));
    }, INSTALL_TIMEOUT_MS).unref();

    let stderrTail = '';
    // The install scripts of packages may leave programs in the background.
    childExit(child)
      .then(
        (status) => {
          if (status === 0) return resolve();
          const reason = stderrTail && `: ${stderrTail}`;
          reject(new Error(`connector runtime install failed (${spec}, exit ${status})${reason}`));
        },
        (error) => reject(new Error(`connector runtime install spawn failed (${spec}): ${errorMessage(error)}`)),
      )
      .finally(() => clearTimeout(timer));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      stderrTail = (stderrTail + text).slice(-STDERR_TAIL_LENGTH);
    });
  });
}
