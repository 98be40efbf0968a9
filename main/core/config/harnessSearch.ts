// What the configuration knows of the search for the agent's program; `harnessLaunch.ts` does the search.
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
  // A function as replacement: a home directory may contain characters that have a meaning in a replacement text.
  const program = setting.replace('$HOME', () => homedir());
  return path.isAbsolute(program) || program.includes(path.sep) ? program : undefined;
}
