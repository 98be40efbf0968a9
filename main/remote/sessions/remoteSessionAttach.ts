// Connects sessions to their agents in remote workspaces, and keeps each session connected until it is stopped or ends
// in the workspace. Each session has at most one attachment, because a second connection would take the session over
// from the first one.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  isRemoteSessionStateError,
  isRemoteSessionTypedError,
  RemoteSessionError,
  RemoteSessionLostError,
  type RemoteSessionRefusal,
  retryCopy,
} from '@/main/core/remoteSessionErrors';
import type { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import type { SessionState } from '@/main/sessionProvider/types';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { Session } from '@/shared/types/session';
import { logLifecycle, remoteCorrelation, remoteSessionName } from '../correlation';
import type { WorkspaceReadinessPoller } from '../worker/readiness';
import {
  INITIAL_ATTACH_BUDGET_MS,
  ReconnectSupervisor,
  retryInitialDial,
  type SupervisorOutcome,
} from '../worker/reconnectSupervisor';
import type { SessionConnection, SessionDialArgs } from './sessionConnection';
import { resolveWorkspaceLegs, type WorkspaceLegDeps, type WorkspaceLegs } from './workspaceLegs';

const log = createLogger('remoteWorkspaces.attach');

export type AttachOutcome =
  | { kind: 'attached'; state: SessionState; provider: RemoteAcpProvider }
  | { kind: 'refused'; refusal: RemoteSessionRefusal };

export interface RemoteSessionAttachDeps extends WorkspaceLegDeps {
  readiness: Pick<WorkspaceReadinessPoller, 'waitForReady'>;
  sessionStore: Pick<SessionStore, 'get'>;
  dial(args: SessionDialArgs): Promise<SessionConnection>;
  createRemoteAcpProvider(): RemoteAcpProvider;
  /** Called for each new connection. */
  onConnected(sessionId: string): void;
  /** Called when the session's connection has ended permanently, unless it was stopped by this application. */
  onTerminal(session: Session, error: Error): void;
}

interface Attachment {
  outcome: Promise<AttachOutcome>;
  /** Resolves when the attachment has been cleaned up. */
  ended: Promise<void>;
  stop: AbortController;
  /**
   * How often the attachment was stopped. A further stop also cancels the callers that wait for the attachment to end
   * before they connect again.
   */
  stops: number;
}

interface Connected {
  state: SessionState;
  provider: RemoteAcpProvider;
  run: Promise<SupervisorOutcome>;
}

const stoppedError = () => new RemoteSessionError('the attach was stopped before it connected');

export class RemoteSessionAttachService {
  /** Keyed by the application's session id. */
  private readonly attachments = new Map<string, Attachment>();

  constructor(private readonly deps: RemoteSessionAttachDeps) {}

  /**
   * Returns the outcome of the existing attachment, or begins a new one. If the existing one is being stopped, first
   * waits until it has ended.
   */
  async attach(session: Session, workspaceId: string): Promise<AttachOutcome> {
    for (;;) {
      const current = this.attachments.get(session.id);
      if (!current) return this.begin(session, workspaceId).outcome;
      if (!current.stop.signal.aborted) return current.outcome;
      const { stops } = current;
      await current.ended;
      if (current.stops > stops) return { kind: 'refused', refusal: stoppedError() };
    }
  }

  /** Disconnects from the session. Its agent continues to work in the workspace. */
  stopSession(sessionId: string): void {
    const attachment = this.attachments.get(sessionId);
    if (!attachment) return;
    attachment.stops++;
    attachment.stop.abort(stoppedError());
  }

  stopAll(): void {
    for (const sessionId of this.attachments.keys()) this.stopSession(sessionId);
  }

  private begin(session: Session, workspaceId: string): Attachment {
    const stop = new AbortController();
    const connected = this.connect(session, workspaceId, stop.signal);
    // Start this before the outcome is reported, because a refused caller may try again immediately.
    const ended = this.follow(session, workspaceId, connected);
    const outcome = connected.then(
      ({ state, provider }): AttachOutcome => ({ kind: 'attached', state, provider }),
      (error: unknown): AttachOutcome => {
        if (isRemoteSessionStateError(error)) return { kind: 'refused', refusal: error };
        throw error;
      },
    );
    const attachment = { outcome, ended, stop, stops: 0 };
    this.attachments.set(session.id, attachment);
    return attachment;
  }

  private async connect(session: Session, workspaceId: string, signal: AbortSignal): Promise<Connected> {
    const { readiness, createRemoteAcpProvider, onConnected } = this.deps;
    const legs = await this.resolveLegs(session, workspaceId);
    const { workspace, token } = legs;
    await readiness.waitForReady({ workspaceUri: workspace.uri, workspaceId, token, sessionId: session.id, signal });
    signal.throwIfAborted();

    const provider = createRemoteAcpProvider();
    const name = remoteSessionName(session.id);
    const dial = async (attempt: number, { workspace: { uri: workspaceUri }, token }: WorkspaceLegs) => {
      const connection = await this.deps.dial({ session, workspaceId, name, workspaceUri, token, provider, attempt });
      onConnected(session.id);
      return connection;
    };
    const supervisor = new ReconnectSupervisor({
      connect: async (attempt) => {
        const { state, supervisorConnection } = await dial(attempt, await this.resolveLegs(session, workspaceId));
        provider.publishConfigOptions(state.acpSessionId, state.configOptions);
        return supervisorConnection;
      },
      logContext: remoteCorrelation(session.id, workspaceId),
    });
    signal.addEventListener('abort', () => supervisor.stop());
    let attempt = 0;
    const { state, supervisorConnection } = await retryInitialDial(
      async (step) => {
        attempt = step + 1;
        // The workspace may have got a new address while it was booting.
        return dial(attempt, step === 0 ? legs : await this.resolveLegs(session, workspaceId));
      },
      INITIAL_ATTACH_BUDGET_MS,
      signal,
    );
    if (signal.aborted) {
      supervisorConnection.close();
      throw stoppedError();
    }
    return { state, provider, run: supervisor.run(supervisorConnection, attempt) };
  }

  /** Determines the workspace's address and a fresh token ("legs") for each connection attempt. */
  private async resolveLegs(session: Session, workspaceId: string): Promise<WorkspaceLegs> {
    // The session may have been deleted while it was starting, and must not be restored.
    if (!(await this.deps.sessionStore.get(session.id))) throw new RemoteSessionLostError('The session was deleted.');
    try {
      return await resolveWorkspaceLegs(this.deps, workspaceId, session.id);
    } catch (cause) {
      if (isRemoteSessionTypedError(cause)) throw cause;
      const message = retryCopy(`Could not resolve remote workspace '${workspaceId}'`);
      log.error({ ...remoteCorrelation(session.id, workspaceId) }, message, cause);
      throw new RemoteSessionError(message, cause);
    }
  }

  /** Cleans up after the attachment has ended. Never rejects. */
  private async follow(session: Session, workspaceId: string, connected: Promise<Connected>): Promise<void> {
    const live = await connected.catch(() => undefined);
    const outcome = await live?.run;
    // Don't `await` anything from here on. Otherwise a new caller could get a provider that is being cleared.
    try {
      if (!live || !outcome) return;
      live.provider.setConnection(null);
      live.provider.releaseAll();
      this.reportEnd(session, workspaceId, terminalError(outcome));
    } catch (error) {
      log.error(`remote session '${remoteSessionName(session.id)}' terminal handling failed`, error);
    } finally {
      this.attachments.delete(session.id);
    }
  }

  private reportEnd(session: Session, workspaceId: string, error: Error | undefined): void {
    const correlation = remoteCorrelation(session.id, workspaceId);
    logLifecycle(log, correlation, 'detach', { by: error ? 'remote' : 'client' });
    if (!error) return;
    log.error(
      { ...correlation },
      `remote session '${correlation.remoteSessionName}' connection ended: ${loggedMessage(error)}`,
      error,
    );
    this.deps.onTerminal(session, error);
  }
}

/** Returns undefined if the connection was stopped by this application. */
function terminalError(outcome: SupervisorOutcome): Error | undefined {
  if (outcome.kind === 'stopped') return undefined;
  if (outcome.kind === 'fatal' || isRemoteSessionTypedError(outcome.error)) return outcome.error;
  return new RemoteSessionError('the remote session connection kept dropping', outcome.error);
}
