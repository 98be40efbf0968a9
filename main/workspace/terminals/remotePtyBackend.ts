// Terminals in a remote workspace.
import type { PtyListener } from './ptyManager';
import { ReplayBuffer } from './replayBuffer';
import type { PtyAttempt, PtyBackend, PtyConnection, RemoteTerminal, TerminalSize } from './terminalSessionManager';

export interface RemotePtyOptions {
  cwd: string;
  /** Rejects an open that is still in progress, and closes an open terminal. */
  signal: AbortSignal;
  onData(text: string): void;
  /** Called at most once, after the shell was opened. */
  onClose(): void;
}

export type RemotePty = Omit<PtyConnection, 'replay'>;

/** Opens a shell in a workspace. Resolves when the shell runs in the folder. */
export interface RemoteWorkspaceShell {
  openPty(workspaceId: string, size: TerminalSize, options: RemotePtyOptions): Promise<RemotePty>;
}

export class RemotePtyBackend implements PtyBackend<RemoteTerminal> {
  constructor(private readonly shell: RemoteWorkspaceShell) {}

  async open(target: RemoteTerminal, attempt: PtyAttempt, listener: PtyListener): Promise<PtyConnection> {
    const { workspaceId, cwd } = target;
    const { cols, rows, signal } = attempt;
    const onClose = () => listener.close({});
    const buffer = new ReplayBuffer(cols, rows);
    const onData = (text: string) => {
      buffer.add(text);
      listener.data(text);
    };
    const pty = await this.shell.openPty(workspaceId, { cols, rows }, { cwd, signal, onData, onClose });
    return {
      ...pty,
      resize: (...size) => {
        buffer.resize(...size);
        pty.resize(...size);
      },
      replay: () => buffer.read(),
    };
  }
}
