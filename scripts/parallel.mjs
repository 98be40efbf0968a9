// Runs scripts of package.json at the same time, for example `node scripts/parallel.mjs types lint`. Prints the output
// of each script when it has finished, and fails if any script fails.
import { spawn } from 'node:child_process';
import { once } from 'node:events';

const failed = [];
await Promise.all(
  process.argv.slice(2).map(async (name) => {
    const started = performance.now();
    const script = spawn(`npm run ${name} --silent`, { shell: true, stdio: ['ignore', 'pipe', 'pipe'] });
    const output = [];
    for (const stream of [script.stdout, script.stderr]) stream.on('data', (chunk) => output.push(chunk));
    const [status] = await once(script, 'close');
    const seconds = ((performance.now() - started) / 1000).toFixed(1);
    if (status !== 0) failed.push(name);
    console.log(`== ${name}: ${status === 0 ? 'ok' : 'FAILED'}, ${seconds} s`);
    process.stdout.write(Buffer.concat(output));
  }),
);
if (failed.length > 0) {
  console.log(`\nFailed: ${failed.join(', ')}`);
  process.exitCode = 1;
}
