// What runs in a terminal, and with which variables: the user's own shell as the desktop started it, or a program with
// the search path of the login shell.
import path from 'node:path';
import { getLoginPath, getNativePath, resolveShellPath } from '@/main/core/pathCapture';

export interface PtyCommand {
  file: string;
  args: string[];
}

type Env = Record<string, string>;

export const TERMINAL_TYPE = 'xterm-256color';

/** No other variable of the application reaches a terminal, but for Windows, where programs need most of them. */
const ENV_ALLOWLIST = ['HOME', 'USER', 'SHELL', 'LANG', 'TMPDIR', 'LOGNAME'];

export const defaultShell = (): string => (process.platform === 'win32' ? 'powershell.exe' : resolveShellPath());

/** Terminals on macOS start login shells, which read the user's profile. */
export const shellCommand = (shell: string): PtyCommand => ({
  file: shell,
  args: process.platform === 'darwin' ? ['-l'] : [],
});

export interface SpawnEnvOptions {
  /** Replaces what would be there. */
  override?: Env;
  shell: string;
  /** For a shell: the folder of the agent's own program, found after everything else. */
  harnessPathDir: string | null;
  isShell: boolean;
}

export function buildSpawnEnv({ override = {}, shell, harnessPathDir, isShell }: SpawnEnvOptions): Env {
  const searchPath = (isShell ? getNativePath() : getLoginPath()) ?? process.env.PATH;
  const inherited = ENV_ALLOWLIST.flatMap((name) => {
    const value = process.env[name];
    return value === undefined ? [] : [[name, value]];
  });
  return {
    PATH: appendHarnessDir(searchPath, isShell ? harnessPathDir : null),
    TERM: TERMINAL_TYPE,
    ...Object.fromEntries(inherited),
    SHELL: shell,
    ...override,
  };
}

/** Names of variables do not differ by case there, so an override takes the place of every other spelling. */
export function buildWindowsSpawnEnv({ override = {}, harnessPathDir, isShell }: SpawnEnvOptions): Env {
  const env: Env = { ...(process.env as Env), TERM: TERMINAL_TYPE };
  const isPathKey = (key: string) => key.toUpperCase() === 'PATH';
  const inherited = Object.keys(env).filter(isPathKey);
  if (Object.keys(override).some(isPathKey)) {
    for (const key of inherited) delete env[key];
  } else if (isShell) {
    const [key = 'PATH'] = inherited;
    env[key] = appendHarnessDir(env[key], harnessPathDir);
  }
  return { ...env, ...override };
}

const appendHarnessDir = (searchPath: string | undefined, dir: string | null): string =>
  [searchPath, dir].filter(Boolean).join(path.delimiter);
