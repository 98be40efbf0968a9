// Starts a program in a pseudo-terminal. If it can't be started, `checkProgram` explains what the user can do.
import fs from 'node:fs/promises';
import { createRequire } from 'node:module';
import path from 'node:path';
import type * as NodePty from '@lydell/node-pty';
import type * as Koffi from 'koffi';
import { requireResponsive } from '@/main/core/responsiveFolder';
import { type Pty, PtyProcess, type PtyProcessEvents } from './ptyProcess';
import { TERMINAL_TYPE } from './spawnEnvironment';

export interface PtyProgram {
  file: string;
  args: string[];
  cwd: string;
  env: Record<string, string>;
  cols: number;
  rows: number;
}

const require = createRequire(import.meta.url);

export function spawnPty(program: PtyProgram, events: PtyProcessEvents): PtyProcess {
  const { spawn, closeOnExec } = (libraries ??= loadLibraries());
  const { file, args, ...options } = program;
  const pty: Pty = spawn(file, args, { name: TERMINAL_TYPE, ...options });
  if (pty.fd !== undefined) closeOnExec?.(pty.fd);
  return new PtyProcess(pty, events);
}

let libraries: ReturnType<typeof loadLibraries> | undefined;

/**
 * Loaded with the first terminal, because the application also runs on systems for which these libraries have no
 * binary.
 */
function loadLibraries() {
  try {
    const { spawn } = require('@lydell/node-pty') as typeof NodePty;
    return { spawn, closeOnExec: process.platform === 'linux' ? loadCloseOnExec() : undefined };
  } catch (cause) {
    const message =
      'Terminals could not be loaded. Run "npm ci" in the application\'s folder, then restart the application.';
    throw new Error(message, { cause });
  }
}

/**
 * On Linux, the library lets all programs that are started later inherit the terminal, and each of them could type into
 * its shell. Node.js has no function to prevent this, so the system call is used.
 */
function loadCloseOnExec(): (fd: number) => void {
  const { load } = require('koffi') as typeof Koffi;
  const fcntl = load(null).func('int fcntl(int fd, int command, ...)') as (...args: unknown[]) => number;
  const [F_SETFD, FD_CLOEXEC] = [2, 1];
  return (fd) => void fcntl(fd, F_SETFD, 'int', FD_CLOEXEC);
}

/** If the program can't run, the library would still start a process, which ends without an error message. */
export async function checkProgram({ file, cwd, env }: PtyProgram): Promise<void> {
  await requireResponsive(cwd);
  const folder = await fs.stat(cwd).catch(() => undefined);
  if (!folder?.isDirectory()) throw new Error(`The folder "${cwd}" is missing. Restore it, then try again.`);
  // Windows finds programs by other rules, and there the library reports a missing program.
  if (process.platform === 'win32') return;
  const places = file.includes('/') ? [''] : (env.PATH ?? '').split(path.delimiter);
  for (const place of places) if (await isProgram(path.resolve(cwd, place, file))) return;
  throw new Error(`The program "${file}" was not found or isn't executable. Install it, then try again.`);
}

const isProgram = (file: string): Promise<boolean> =>
  fs.access(file, fs.constants.X_OK).then(
    async () => (await fs.stat(file)).isFile(),
    () => false,
  );
