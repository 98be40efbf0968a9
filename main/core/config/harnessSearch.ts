// The types for finding the agent's program, and how its setting is read. `harnessLaunch.ts` does the search.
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

/** The program's path, if the user has set one, and not just a name to search for. */
export function configuredProgram(setting: string): string | undefined {
  // The replacement is a function, because `replace` would interpret characters such as "$&" in a string.
  const program = setting.replace('$HOME', () => homedir());
  return path.isAbsolute(program) || program.includes(path.sep) ? program : undefined;
}
