// The common parts of the start scripts, which prepare other things while the application is built.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import './ensure-browser.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Runs a script in a separate process, so that a build doesn't stay in memory. Exits if the script fails. */
export async function run(args, stdout = 'ignore') {
  const script = spawn(process.execPath, args, { cwd: root, stdio: ['ignore', stdout, 'inherit'] });
  const [output, [status]] = await Promise.all([script.stdout && text(script.stdout), once(script, 'exit')]);
  if (status === 0) return output;
  console.error(`\nThis command failed: node ${args.join(' ')}`);
  process.exit(1);
}

/**
 * Don't call this while the application is running. The build replaces files that the application may still have to
 * load.
 */
export function buildApplication() {
  console.log('Building the application …');
  return run(['scripts/build.mjs', 'main', 'ui', 'bridge']);
}

export const IS_RUNNING = 'The application is already running. To start a newer version, quit it first.';
