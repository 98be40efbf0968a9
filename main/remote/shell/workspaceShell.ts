// Runs programs in remote workspaces. Each call uses its own connection, and nothing is kept between calls.
import type { ClientChannel } from 'ssh2';
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';
import type { RemotePty, RemotePtyOptions, RemoteWorkspaceShell } from '@/main/workspace/terminals/remotePtyBackend';
import type { TerminalSize } from '@/main/workspace/terminals/terminalSessionManager';
import type { AccountService } from '../api/accountService';
import { resolveCurrentOrganization } from '../workspaces/currentOrganization';
import type { RemoteWorkspacesClient } from '../workspaces/remoteWorkspacesClient';
import {
  type CommandOptions,
  type CommandResult,
  type CommandRunner,
  quoteRemoteArg,
  unknownOutcomeCopy,
} from './remoteCommand';
import { openShellConnection, type ShellAccess, type ShellUse, untilAborted } from './shellConnection';

/**
 * Runs one command, or opens one terminal, per call over SSH. The constructor wraps the account
 * and workspace clients in an access object, which the connection code uses to look up an address
 * and a token. A command is quoted, sent over a new channel and its output collected, all under
 * one abort controller that carries the error for a timeout or for too much output.
 */
const DEFAULT_EXEC_TIMEOUT_MS = 120_000;
const DEFAULT_MAX_OUTPUT_BYTES = 1024 * 1024;

export interface WorkspaceShellParts {
  account: Pick<AccountService, 'getCurrentOrganization'>;
  workspaces: Pick<RemoteWorkspacesClient, 'getRemoteWorkspace' | 'exchangeWorkspaceToken'>;
}

export class WorkspaceShellService implements CommandRunner, RemoteWorkspaceShell {
  private readonly access: ShellAccess;

  constructor({ account, workspaces }: WorkspaceShellParts) {
    // Both closures do their lookups when they are called, so constructing the service sends no
    // requests.
    this.access = {
      resolveWorkspaceUri: async (workspaceId) => {
        const { id } = await resolveCurrentOrganization(account);
        return (await workspaces.getRemoteWorkspace(id, workspaceId)).uri;
      },
      exchangeToken: async (workspaceId) => (await workspaces.exchangeWorkspaceToken(workspaceId)).token,
    };
  }

  async exec(
    workspaceId: string,
    command: readonly string[],
    { timeoutMs = DEFAULT_EXEC_TIMEOUT_MS, maxOutputBytes = DEFAULT_MAX_OUTPUT_BYTES }: CommandOptions = {},
  ): Promise<CommandResult> {
    const place = `the command on remote workspace '${workspaceId}'`;
    // `NaN` would make every `size > maxBytes` comparison false and so disable the limit. Zero is
    // valid and permits only empty output.
    if (!Number.isSafeInteger(maxOutputBytes) || maxOutputBytes < 0) {
      throw new RemoteSessionError(
        `The maxOutputBytes for ${place} must be a non-negative safe integer; received ${maxOutputBytes}.`,
      );
    }
    const use: ShellUse = { workspaceId, operation: 'command' };
    const call = new AbortController();
    // The timer starts before the connection is opened, so connecting counts towards the budget.
    // The default of 120_000 ms is reported as 120s.
    const timer = setTimeout(() => {
      const spent = `The command on remote workspace '${workspaceId}' exceeded its ${Math.round(timeoutMs / 1000)}s budget`;
      call.abort(new RemoteSessionError(unknownOutcomeCopy(spent)));
    }, timeoutMs);
    const run = async () => {
      // SSH passes a command as a single string, so each argument is quoted before joining to keep
      // its boundaries.
      const program = { commandLine: command.map(quoteRemoteArg).join(' ') };
      const channel = await openShellConnection(this.access, use, program, call);
      return collectCommandResult(channel, maxOutputBytes, (stream) => {
        const over = `The ${stream} from ${place} exceeded its ${maxOutputBytes}-byte output limit`;
        call.abort(new RemoteSessionError(unknownOutcomeCopy(over)));
      });
    };
    try {
      return await untilAborted(call.signal, run());
    } finally {
      clearTimeout(timer);
      // This also runs after a success, to signal that the call is over. After a timeout or an
      // exceeded limit it changes nothing, because a signal keeps its first reason.
      call.abort();
    }
  }

  async openPty(workspaceId: string, size: TerminalSize, options: RemotePtyOptions): Promise<RemotePty> {
    const { openWorkspacePty } = await import('./workspacePty');
    return openWorkspacePty(this.access, workspaceId, size, options);
  }
}

function collectCommandResult(
  channel: ClientChannel,
  maxBytes: number,
  onOverLimit: (stream: 'stdout' | 'stderr') => void,
): Promise<CommandResult> {
  const collect = (stream: 'stdout' | 'stderr') => {
    const chunks: Buffer[] = [];
    let size = 0;
    // Each stream has its own count. With a limit of 10, chunks of 6 and 4 bytes are kept, and one
    // more byte aborts the call.
    channel[stream].on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > maxBytes) onOverLimit(stream);
      else chunks.push(chunk);
    });
    // Decode only after joining, because a multi-byte character may be split between two chunks.
    return () => Buffer.concat(chunks).toString();
  };
  const stdout = collect('stdout');
  const stderr = collect('stderr');
  return new Promise((resolve) => {
    // `exitCode` is null after a signal, and undefined if the remote side didn't report one.
    channel.on('close', (exitCode?: number | null) => {
      resolve({ ...(typeof exitCode === 'number' && { exitCode }), stdout: stdout(), stderr: stderr() });
    });
    // Close standard input, because remote commands receive no input.
    channel.end();
  });
}
