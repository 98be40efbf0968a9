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
  RemoteWorkspaceSuspendedError,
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
  stoppedError,
  type SupervisorOutcome,
} from '../worker/reconnectSupervisor';
import { LinkEndedError, type SessionConnection, type SessionDialArgs } from './sessionConnection';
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
  /**
   * Called when the connection was lost for good. Not called if this application ended it, or if the workspace was
   * suspended while the agent was idle.
   */
  onFailure(session: Session, error: Error): void;
}

interface Attachment {
  connected: Promise<Connected>;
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
  latest: SessionConnection;
  provider: RemoteAcpProvider;
  supervisor: ReconnectSupervisor;
  run: Promise<SupervisorOutcome>;
}

export class RemoteSessionAttachService {
  /** Keyed by the application's session id. */
  private readonly attachments = new Map<string, Attachment>();

  constructor(private readonly deps: RemoteSessionAttachDeps) {}

  /**
   * Uses the existing attachment and restores its connection if necessary, or begins a new one. If the existing one is
   * being stopped, first waits until it has ended. `isRequested` is true if the user needs the session now; only then
   * is a suspended workspace resumed.
   */
  async attach(session: Session, workspaceId: string, isRequested: boolean): Promise<AttachOutcome> {
    for (;;) {
      const current = this.attachments.get(session.id);
      if (!current) return outcomeOf(this.begin(session, workspaceId, isRequested), isRequested);
      const { stops } = current;
      if (stops === 0) {
        const outcome = await outcomeOf(current, isRequested);
        const isSuspended = outcome.kind === 'refused' && outcome.refusal instanceof RemoteWorkspaceSuspendedError;
        if (!isRequested || !isSuspended) return outcome;
        // The attachment was begun without resuming the workspace, so begin another one.
      }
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

  private begin(session: Session, workspaceId: string, isRequested: boolean): Attachment {
    const stop = new AbortController();
    const connected = this.connect(session, workspaceId, isRequested, stop.signal);
    // Start this before the outcome is reported, because a refused caller may try again immediately.
    const ended = this.follow(session, workspaceId, connected);
    const attachment = { connected, ended, stop, stops: 0 };
    this.attachments.set(session.id, attachment);
    return attachment;
  }

  private async connect(
    session: Session,
    workspaceId: string,
    isRequested: boolean,
    signal: AbortSignal,
  ): Promise<Connected> {
    const { readiness, createRemoteAcpProvider, onConnected } = this.deps;
    const sessionId = session.id;
    const provider = createRemoteAcpProvider();
    const name = remoteSessionName(sessionId);
    let lastAttempt = 0;
    const dial = (attempt: number, { workspace: { uri: workspaceUri }, token }: WorkspaceLegs) => {
      lastAttempt = attempt;
      return this.deps.dial({ session, workspaceId, name, workspaceUri, token, provider, attempt });
    };
    const resolveLegs = (resume: boolean) => this.resolveLegs(session, workspaceId, resume);
    const connectNow = async (firstAttempt: number, resume: boolean) => {
      const legs = await readiness.waitForReady({ workspaceId, locate: () => resolveLegs(resume), sessionId, signal });
      signal.throwIfAborted();
      const retry = async (step: number) => dial(firstAttempt + step, step === 0 ? legs : await resolveLegs(resume));
      return retryInitialDial(retry, INITIAL_ATTACH_BUDGET_MS, signal);
    };
    const supervisor = new ReconnectSupervisor({
      async connect(attempt, isRequested) {
        const latest = await (isRequested ? connectNow(attempt, true) : dial(attempt, await resolveLegs(false)));
        connected.latest = latest;
        provider.publishConfigOptions(latest.state.acpSessionId, latest.state.configOptions);
        onConnected(sessionId);
        return latest.supervisorConnection;
      },
      onOutage: (error) => provider.reportLink(error.message),
      logContext: remoteCorrelation(sessionId, workspaceId),
    });
    signal.addEventListener('abort', () => supervisor.stop());
    const latest = await connectNow(1, isRequested);
    if (signal.aborted) {
      latest.supervisorConnection.close();
      throw stoppedError();
    }
    onConnected(sessionId);
    const run = supervisor.run(latest.supervisorConnection, lastAttempt);
    const connected = { latest, provider, supervisor, run };
    return connected;
  }

  /** Determines the workspace's address and a fresh token ("legs") for each connection attempt. */
  private async resolveLegs(session: Session, workspaceId: string, resume: boolean): Promise<WorkspaceLegs> {
    // The session may have been deleted while it was starting, and must not be restored.
    if (!(await this.deps.sessionStore.get(session.id))) throw new RemoteSessionLostError('The session was deleted.');
    try {
      return await resolveWorkspaceLegs(this.deps, workspaceId, session.id, { resume });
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
      const { provider } = live;
      const { isFollowed } = provider.remoteTurn;
      provider.setConnection(null);
      provider.releaseAll(new LinkEndedError(outcome.kind === 'fatal' ? outcome.error : undefined));
      const correlation = remoteCorrelation(session.id, workspaceId);
      logLifecycle(log, correlation, 'detach', { by: outcome.kind === 'fatal' ? 'remote' : 'client' });
      if (outcome.kind === 'stopped') return;
      const { error } = outcome;
      // A workspace is usually suspended because nobody uses it, and the next prompt resumes it. A running prompt has
      // reported the error itself.
      if (!isFollowed && error instanceof RemoteWorkspaceSuspendedError) return;
      const ended = `remote session '${correlation.remoteSessionName}' connection ended: ${loggedMessage(error)}`;
      log.error({ ...correlation }, ended, error);
      this.deps.onFailure(session, error);
    } catch (error) {
      log.error(`remote session '${remoteSessionName(session.id)}' terminal handling failed`, error);
    } finally {
      this.attachments.delete(session.id);
    }
  }
}

async function outcomeOf({ connected }: Attachment, isRequested: boolean): Promise<AttachOutcome> {
  try {
    const live = await connected;
    if (isRequested) await live.supervisor.reconnect();
    return { kind: 'attached', state: live.latest.state, provider: live.provider };
  } catch (error) {
    if (isRemoteSessionStateError(error)) return { kind: 'refused', refusal: error };
    throw error;
  }
}
