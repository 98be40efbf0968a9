// Runs every check, one after the other, and says what ran and how long it took. Stops at the first failure.
import { spawnSync } from 'node:child_process';

const steps = [
  ['browser', 'node scripts/ensure-browser.mjs'],
  ['types', 'npm run types --silent'],
  ['lint', 'npm run lint --silent'],
  ['unit tests', 'npx vitest run --project main --project ui'],
  ['build', 'node scripts/build.mjs'],
  ['end-to-end tests', 'npx vitest run --project e2e'],
];

const summary = [];
for (const [name, command] of steps) {
  console.log(`\n== ${name}: ${command}`);
  const started = performance.now();
  const { status } = spawnSync(command, { shell: true, stdio: 'inherit' });
  const seconds = ((performance.now() - started) / 1000).toFixed(1);
  summary.push(`${name.padEnd(18)} ${seconds.padStart(6)} s  ${status === 0 ? 'ok' : 'FAILED'}`);
  if (status !== 0) break;
}
console.log(`\n${summary.join('\n')}`);
process.exitCode = summary.some((line) => line.endsWith('FAILED')) ? 1 : 0;
