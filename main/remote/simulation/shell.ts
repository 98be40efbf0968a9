// Runs commands for a workspace on this machine, in the folder that is used as the workspace's home.
import { execFile } from 'node:child_process';
import fs from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import type { CommandResult, CommandRunner } from '../shell/remoteCommand';
import { awaitGateRelease, readControl, type StubGate } from './control';
import { appendToJournal } from './journal';

/**
 * Reads the control file, records the command, waits for its gate and the configured delay, and
 * then runs it as a local process. Commands for an unreachable workspace are recorded too, before
 * the error is thrown. A failing program still resolves, with its exit code and output.
 */
export const makeStubRemoteShell = (controlFile: string): CommandRunner => ({
  async exec(_workspaceId, command) {
    const { reachable, stepDelayMs, workspaceHome } = await readControl(controlFile);
    await appendToJournal(controlFile, 'commands', { command });
    if (!reachable) throw new Error('The remote workspace is unreachable.');
    const gate = gateOf(command);
    if (gate) await awaitGateRelease(controlFile, gate);
    await delay(stepDelayMs);
    await fs.mkdir(workspaceHome, { recursive: true });
    return run(command, workspaceHome);
  },
});

function gateOf([, ...args]: readonly string[]): StubGate | undefined {
  // Skips git's leading options with their values, so `git -C /x clone` is recognised as a clone.
  while (args[0] === '-C' || args[0] === '-c') args.splice(0, 2);
  if (args[0] === 'clone') return 'cloning';
  return args[0] === 'worktree' && args[1] === 'add' ? 'creating-worktree' : undefined;
}

const run = ([program = '', ...args]: readonly string[], home: string): Promise<CommandResult> =>
  new Promise((resolve) => {
    const options = { cwd: home, env: { ...process.env, HOME: home }, maxBuffer: Infinity };
    execFile(program, args, options, (error, stdout, stderr) => {
      // If the program can't be started, `code` is a string such as `ENOENT`, and after a signal
      // it is null. The result then has no `exitCode`.
      const exitCode = error ? error.code : 0;
      resolve({ ...(typeof exitCode === 'number' && { exitCode }), stdout, stderr });
    });
  });
