// The type of the function that finds the agent program, which is passed to the configuration.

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
