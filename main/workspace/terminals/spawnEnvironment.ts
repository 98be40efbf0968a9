// The programs and environment variables of terminals. A terminal runs either the user's shell, with the search path
// that the desktop provides, or another program, with the search path of the login shell.
import path from 'node:path';
import { getLoginPath, getNativePath, resolveShellPath } from '@/main/core/pathCapture';

export interface PtyCommand {
  file: string;
  args: string[];
}

type Env = Record<string, string>;

export const TERMINAL_TYPE = 'xterm-256color';

/**
 * Terminals receive no other variables, except on Windows, where programs need most of them. Without the last three,
 * bash would cut the file with the user's history to 500 lines, and add commands that the user wants to keep out of it.
 */
const ENV_ALLOWLIST = ['HOME', 'USER', 'SHELL', 'LANG', 'TMPDIR', 'LOGNAME', 'HISTSIZE', 'HISTFILESIZE', 'HISTCONTROL'];

export const defaultShell = (): string => (process.platform === 'win32' ? 'powershell.exe' : resolveShellPath());

/** Terminals on macOS start login shells, which read the user's profile. */
export const shellCommand = (shell: string): PtyCommand => ({
  file: shell,
  args: process.platform === 'darwin' ? ['-l'] : [],
});

export interface SpawnEnvOptions {
  /** These variables take precedence over all others. */
  override?: Env;
  shell: string;
  /** Added to the end of a shell's search path: the folder of the agent's program. */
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

/** On Windows, variable names are case-insensitive, so an override of PATH replaces every spelling of it. */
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
