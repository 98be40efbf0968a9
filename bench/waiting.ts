// Measures the cost of the application while it waits for its user, a terminal, files in a folder and a scheduled task.
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { inTemporaryFolder, type Measurement } from './measurement';
import { waitingTask } from './tasks';
import { withTerminal } from './terminals';
import { withBareNode, withBlankPage } from './windows';

/** As long as the interval at which the application checks for due tasks, so that one check is included. */
const WAITING_MS = 30_000;
const TICK_MS = 10;

/** Returns the parent of each process, and the milliseconds that it and its exited children have worked. */
function readProcesses(): Map<number, { parent: number; worked: number }> {
  const processes = new Map<number, { parent: number; worked: number }>();
  for (const name of readdirSync('/proc')) {
    if (!/^\d+$/.test(name)) continue;
    try {
      // The fields follow the name, which may contain any character.
      const fields = readFileSync(`/proc/${name}/stat`, 'utf8').split(') ').at(-1)!.split(' ').map(Number);
      const ticks = fields.slice(11, 15).reduce((sum, part) => sum + part);
      processes.set(Number(name), { parent: fields[1]!, worked: ticks * TICK_MS });
    } catch {
      // The process has just exited.
    }
  }
  return processes;
}

/** Returns the processor time of a process and of everything that it has started. */
function workedBy(root: number, processes = readProcesses()): number {
  const children = [...processes].filter(([, { parent }]) => parent === root);
  return children.reduce((sum, [pid]) => sum + workedBy(pid, processes), processes.get(root)?.worked ?? 0);
}

/** Measures everything at the same time. */
export const benchWaiting = (): Promise<Measurement> =>
  inTemporaryFolder((dir) =>
    withTerminal((page, application) =>
      withBlankPage(dir, ({ pid: browser }) =>
        withBareNode(async (node) => {
          await page.evaluate(`vexel.createScheduledTask(${JSON.stringify(waitingTask('Waiting'))})`);
          // Wait for the background work after startup, including garbage collection, and until the terminal's
          // cursor stops blinking.
          await delay(36_000);
          const read = () => [workedBy(application), workedBy(browser) + workedBy(node)] as const;
          const [value, base] = read();
          await delay(WAITING_MS);
          const [valueAfter, baseAfter] = read();
          return {
            name: 'processor time of 30 idle seconds',
            unit: 'ms',
            value: valueAfter - value,
            base: baseAfter - base,
            aim: { ratio: 2 },
            note: 'with a terminal, a watch and a task; baseline: a blank page and an idle Node.js',
          };
        }),
      ),
    ),
  );
