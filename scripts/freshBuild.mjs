// What the starters share: they build the application, and prepare the rest meanwhile.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import './ensure-browser.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));

/** Runs a script in a process of its own, so that nothing of a build stays in memory. A failure ends this one too. */
export async function run(args, stdout = 'ignore') {
  const script = spawn(process.execPath, args, { cwd: root, stdio: ['ignore', stdout, 'inherit'] });
  const [output, [status]] = await Promise.all([script.stdout && text(script.stdout), once(script, 'exit')]);
  if (status === 0) return output;
  console.error(`\nThis failed: node ${args.join(' ')}`);
  process.exit(1);
}

/** Not while the application runs: it loads much of what it was built of only when that is needed. */
export function buildApplication() {
  console.log('Building the application …');
  return run(['scripts/build.mjs', 'main', 'ui', 'bridge']);
}

export const IS_RUNNING = 'The application is running already. To start a newer version, quit it first.';
