// Begins to build the application as soon as it is imported, so that its starter can prepare the rest meanwhile.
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

console.log('Building the application …');
export const applicationBuilt = run(['scripts/build.mjs', 'main', 'ui', 'bridge']);
