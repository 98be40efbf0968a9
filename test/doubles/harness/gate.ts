// A place at which the scripted agent, or a shell command, waits for a test's word. A pause would be over too early on
// a busy machine; a gate stays shut until the test has seen what it came for. It is a file: there, and it is open.
import { randomUUID } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/** A shut gate in the test's own folder. */
export function gateIn(dir: string) {
  const file = path.join(dir, `gate-${randomUUID()}`);
  return {
    file,
    /** Waits for the gate in a shell. */
    command: `until [ -e ${file} -o ! -d ${dir} ]; do sleep 0.02; done`,
    open: () => writeFileSync(file, ''),
  };
}

/** Also ends when the test's folder is gone, so that nothing waits for a test that is over. */
export async function passGate(file: string): Promise<void> {
  while (!existsSync(file) && existsSync(path.dirname(file))) await delay(5);
}
