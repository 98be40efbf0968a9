import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished } from 'vitest';
import { isRunning } from '@/test/support/processes';

it('ends a program that was started just before the application was killed', async () => {
  const processGroup = fileURLToPath(new URL('processGroup.ts', import.meta.url));
  // The guard that ends the program starts after one second.
  const application = `
    import { spawn } from 'node:child_process';
    import { endWithApplication, OWN_GROUP } from ${JSON.stringify(processGroup)};
    setTimeout(() => {
      const program = spawn('sleep', ['600'], OWN_GROUP);
      endWithApplication(program);
      console.log(program.pid);
      process.kill(process.pid, 'SIGKILL');
    }, 1000);`;
  const { stdout } = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '--eval', application], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [pid] = (await once(stdout.setEncoding('utf8'), 'data')).map(Number);
  onTestFinished(() => void (isRunning(pid!) && process.kill(pid!)));
  expect(pid).toBeGreaterThan(0);
  await expect.poll(() => isRunning(pid!)).toBe(false);
});
