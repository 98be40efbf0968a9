// Reads the file that controls the simulated remote sessions. It is read again for every use, so that it can be edited
// while the application is running.
import fs from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';

/** Steps that the control file can block. */
const STUB_CONTROL_GATES = ['preparing', 'cloning', 'creating-worktree', 'compacting'] as const;
export type StubGate = (typeof STUB_CONTROL_GATES)[number];

const GATE_POLL_INTERVAL_MS = 25;

const controlSchema = z.object({
  /** The local folder that is used as the workspace's home. */
  workspaceHome: z.string().startsWith('/'),
  reachable: z.boolean(),
  /** Delay before each command. */
  stepDelayMs: z.number(),
  gates: z.partialRecord(z.enum(STUB_CONTROL_GATES), z.boolean()).optional(),
});
export type StubControl = z.infer<typeof controlSchema>;

export async function readControl(controlFile: string): Promise<StubControl> {
  const control = controlSchema.safeParse(JSON.parse(await fs.readFile(controlFile, 'utf8')));
  if (!control.success) throw new Error('Remote-session lifecycle stub control is malformed.');
  return control.data;
}

export async function awaitGateRelease(controlFile: string, gate: StubGate): Promise<void> {
  while ((await readControl(controlFile)).gates?.[gate]) await delay(GATE_POLL_INTERVAL_MS);
}
