// The file that steers the simulated remote sessions. It is read afresh at every use, so whoever drives the simulation
// edits it while the application runs.
import fs from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';

/** Steps that can be held. */
const STUB_CONTROL_GATES = ['preparing', 'cloning', 'creating-worktree', 'compacting'] as const;
export type StubGate = (typeof STUB_CONTROL_GATES)[number];

const GATE_POLL_INTERVAL_MS = 25;

const controlSchema = z.object({
  /** The local folder that plays the workspace's home. */
  workspaceHome: z.string().startsWith('/'),
  reachable: z.boolean(),
  /** Before each command. */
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
