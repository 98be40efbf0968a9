// Makes the scripted agent, or a shell command, wait until a test lets it continue. On a busy machine a fixed pause
// might be too short; a gate stays closed until the test has seen what it needs. A gate is open when its file exists.
import { randomUUID } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** Creates a closed gate in the test's own folder. */
export function gateIn(dir: string) {
  const file = path.join(dir, `gate-${randomUUID()}`);
  return {
    file,
    /** A shell command that waits for the gate. */
    command: `until [ -e ${file} -o ! -d ${dir} ]; do sleep 0.02; done`,
    open: () => writeFileSync(file, ''),
  };
}

/** Also returns if the test's folder is gone, so that nothing keeps waiting after the test. */
export async function passGate(file: string): Promise<void> {
  while (!existsSync(file) && existsSync(path.dirname(file))) await delay(5);
}
