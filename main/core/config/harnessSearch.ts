// Types for the search in `harnessLaunch.ts`, which finds the agent's program, and a function that reads the user's
// setting for it.
import { homedir } from 'node:os';
import path from 'node:path';

export type HarnessLaunchTarget =
  | { ok: true; command: string; source: 'bundled' | 'detected' }
  | { ok: false; reason: 'bundled-harness-missing'; expectedPath: string }
  | { ok: false; reason: 'not-found' };

export interface HarnessLaunchDeps {
  isPackaged: boolean;
  resourcesPath: string;
  platform: NodeJS.Platform;
  arch: string;
}

export type HarnessSearch = (deps: HarnessLaunchDeps, configuredPath?: string) => HarnessLaunchTarget;

/** Returns the path in the setting, or undefined if the setting is only a name to search for. */
export function configuredProgram(setting: string): string | undefined {
  // The replacement is a function, because `replace` would interpret characters such as "$&" in a string.
  const program = setting.replace('$HOME', () => homedir());
  return path.isAbsolute(program) || program.includes(path.sep) ? program : undefined;
}
