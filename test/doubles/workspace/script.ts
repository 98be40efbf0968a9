// The settings of the workspaces, which come from a file.
import { watchFile } from 'node:fs';
import { readScriptFile } from '../frame';

/** This HTTP status, no response at all, or a closed connection. */
export type Refusal = number | 'silent' | 'down';

export interface WorkspaceScript {
  /** Every request gets a 503 until this gate is open, or for this long after the first request. */
  bootGate?: string;
  bootMs?: number;
  /** How HTTP requests, connections to sessions and SSH connections are refused. */
  http?: Refusal;
  session?: Refusal;
  ssh?: Refusal;
  /**
   * Applied to all open connections when the file is written. A number closes the connections to sessions with this
   * code.
   */
  now?: 'cut' | 'silent' | number;
}

const file = process.env.VEXEL_WORKSPACE_SCRIPT;

export const readScript = (): WorkspaceScript => readScriptFile(file);

/** Calls back when the script is written with a `now`. */
export function onImmediateAction(act: (now: NonNullable<WorkspaceScript['now']>) => void): void {
  if (!file) return;
  watchFile(file, { interval: 20 }, () => {
    const { now } = readScript();
    if (now !== undefined) act(now);
  });
}
