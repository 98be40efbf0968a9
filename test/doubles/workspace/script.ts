// What a file tells the workspaces to do; see the README for each field.
import { watchFile } from 'node:fs';
import { readScriptFile } from '../frame';

/** This HTTP status, no answer at all, or a connection that breaks off. */
export type Refusal = number | 'silent' | 'down';

export interface WorkspaceScript {
  /** All is answered 503 until this gate is open, or for so long after the first request. */
  bootGate?: string;
  bootMs?: number;
  /** How requests, links of sessions and doors are refused. */
  http?: Refusal;
  session?: Refusal;
  ssh?: Refusal;
  /** Done once, when the file is written, to all that is connected. A number closes the links of sessions with it. */
  now?: 'cut' | 'silent' | number;
}

const file = process.env.VEXEL_WORKSPACE_SCRIPT;

export const readScript = (): WorkspaceScript => readScriptFile(file);

export function whenTold(act: (now: NonNullable<WorkspaceScript['now']>) => void): void {
  if (!file) return;
  watchFile(file, { interval: 20 }, () => {
    const { now } = readScript();
    if (now !== undefined) act(now);
  });
}
