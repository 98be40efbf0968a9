// Opens each terminal on the machine where it must run.
import type { PtyListener } from './ptyManager';
import type {
  LocalTerminal,
  PtyAttempt,
  PtyBackend,
  PtyConnection,
  RemoteTerminal,
  SessionTerminal,
} from './terminalSessionManager';

export class TargetedPtyBackend implements PtyBackend<SessionTerminal | LocalTerminal> {
  constructor(
    private readonly local: PtyBackend<LocalTerminal>,
    private readonly remote: PtyBackend<RemoteTerminal>,
    private readonly resolveTarget: (sessionId: string, ptyKey: string) => Promise<LocalTerminal | RemoteTerminal>,
  ) {}

  async open(
    asked: SessionTerminal | LocalTerminal,
    attempt: PtyAttempt,
    listener: PtyListener,
  ): Promise<PtyConnection> {
    const target = asked.kind === 'session' ? await this.resolveTarget(asked.sessionId, attempt.ptyKey) : asked;
    // The terminal may have been closed while its target was resolved.
    attempt.signal.throwIfAborted();
    return target.kind === 'remote'
      ? this.remote.open(target, attempt, listener)
      : this.local.open(target, attempt, listener);
  }
}
