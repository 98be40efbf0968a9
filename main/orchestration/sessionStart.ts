// Binds a stored session to its agent before anything can be sent. The session starts on this machine or in its remote
// workspace. A remote session never starts on this machine instead. Concurrent starts of the same session share one
// result. If the agent is stopped or the session is closed during a start, the start leaves nothing behind.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { createLogger } from '@/main/core/logging';
import { RemoteSessionError, RemoteSessionPendingAttachError } from '@/main/core/remoteSessionErrors';
import { withDeadline } from '@/main/core/withDeadline';
import type { RemoteSessionAttachService } from '@/main/remote/sessions/remoteSessionAttach';
import type { RemoteSessionStartService } from '@/main/remote/sessions/remoteSessionStart';
import type {
  SessionStart,
  SessionStartDecision,
  SessionStartDeps,
  SessionStartRequest,
  SessionStartResult,
  StartGuard,
} from '@/main/sessionProvider/handler/handlerTypes';
import type { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import { createOrLoadSession } from '@/main/sessionProvider/handler/sessionState';
import type { LocalSessionProvider, SessionState } from '@/main/sessionProvider/types';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { isModelThinkingSupported } from '@/shared/acp/capabilities';
import type { Session } from '@/shared/types/session';

const log = createLogger('acp');
const decisionLog = createLogger('acp.sessionStart');

/** How long the first prompt of a chat waits for the memory preference to be sent. */
const MEMORY_DEFAULT_PUSH_TIMEOUT_MS = 2000;

export interface LocalSessionCreatorDeps extends Pick<SessionStartDeps, 'localBinding' | 'applyMemoryDefault'> {
  registry: Pick<SessionRegistry, 'getInFlight' | 'setInFlight' | 'deleteInFlight' | 'setTracked'>;
  getOrCreateProvider(): LocalSessionProvider;
  beginStart(): StartGuard;
  onConfigOptionUpdate(acpSessionId: string, options: SessionConfigOption[], modelThinkingSupported: boolean): void;
  /** Called when the agent has loaded the stored conversation. */
  onSessionLoaded?(sessionId: string, isStale: () => boolean): Promise<void>;
}

export class LocalSessionCreator {
  /**
   * A session that was closed while it was starting may be opened again immediately. The new start waits for the old one,
   * because a conversation can't be loaded twice at the same time.
   */
  private readonly starts = new KeyedQueue();

  constructor(private readonly deps: LocalSessionCreatorDeps) {}

  /** Returns null if the agent was stopped or the session was closed in the meantime. */
  async start(request: SessionStartRequest): Promise<SessionState | null> {
    const { registry } = this.deps;
    const key = request.acpSessionId ?? request.sessionId;
    const running = registry.getInFlight(key);
    if (running) return running;
    // If the user stopped an earlier start, the session may already be bound, although its record contains no agent id.
    const bound = request.acpSessionId ? null : this.deps.localBinding(request.sessionId);
    if (bound) return bound;
    // Closing the session removes its start from the registry, and so does stopping the agent.
    const isClosed = () => registry.getInFlight(key) !== start;
    const start: Promise<SessionState | null> = this.starts.enqueue(key, async () => {
      if (isClosed()) return null;
      const guard = this.deps.beginStart();
      try {
        return await this.run(request, () => guard.isStale() || isClosed());
      } finally {
        guard.release();
        if (!isClosed()) registry.deleteInFlight(key);
      }
    });
    registry.setInFlight(key, start);
    return start;
  }

  private async run(request: SessionStartRequest, isStale: () => boolean): Promise<SessionState | null> {
    const provider = this.deps.getOrCreateProvider();
    const { cwd, sessionId, acpSessionId: storedId, appendSystemPrompt, mcpServers } = request;
    const replayAttempt = storedId ? provider.nextSubagentReplayAttempt(storedId) : undefined;
    const state = await createOrLoadSession(provider, {
      cwd,
      sessionId,
      acpSessionId: storedId,
      replayAttempt,
      appendSystemPrompt,
      mcpServers,
    });
    const { acpSessionId, configOptions } = state;
    const isLoaded = acpSessionId === storedId;
    const discard = async (reason: string): Promise<null> => {
      log.info({ acpSessionId }, reason);
      if (isLoaded && replayAttempt !== undefined) provider.discardPendingSubagentReplay(acpSessionId, replayAttempt);
      await provider.closeSession(acpSessionId);
      return null;
    };
    if (isStale()) return discard('session created after disposal — discarding');
    if (isLoaded) {
      await this.deps.onSessionLoaded?.(sessionId, isStale).catch((error: unknown) => {
        log.warn({ acpSessionId }, 'post-load transcript refresh failed', error);
      });
      if (isStale()) return discard('session disposed during transcript refresh — discarding');
    }
    this.deps.registry.setTracked(acpSessionId, state);
    log.info({ acpSessionId, sessionId }, 'acp-bound');
    this.deps.onConfigOptionUpdate(acpSessionId, configOptions, isModelThinkingSupported(provider.agentCapabilities));
    if (request.applyMemoryDefault) await this.pushMemoryDefault(sessionId, acpSessionId);
    return isStale() ? null : state;
  }

  /** If this takes too long, it continues in the background. */
  private async pushMemoryDefault(sessionId: string, acpSessionId: string): Promise<void> {
    const late = 'chat memory default: agent-start deadline exceeded — continuing without waiting';
    await withDeadline(MEMORY_DEFAULT_PUSH_TIMEOUT_MS, this.deps.applyMemoryDefault(sessionId), late).catch(() =>
      log.warn({ acpSessionId, sessionId }, late),
    );
  }
}

export interface DecisionDeps extends Pick<SessionStartDeps, 'localBinding' | 'localTracked' | 'remoteTracked'> {
  sessionStore: Pick<SessionStore, 'get' | 'getKnownProjects'>;
}

export class SessionStartDecisionResolver {
  constructor(private readonly deps: DecisionDeps) {}

  async resolve({ sessionId, acpSessionId }: SessionStartRequest): Promise<SessionStartDecision> {
    if (acpSessionId) {
      const remote = this.deps.remoteTracked(acpSessionId);
      if (remote) {
        decisionLog.info({ acpSessionId }, '[sessionStart] cache hit: remote-attached session found in-memory');
        return { kind: 'remote-live', ...remote };
      }
      const tracked = this.deps.localTracked(acpSessionId);
      if (tracked) {
        decisionLog.info({ acpSessionId }, '[sessionStart] cache hit: session found in-memory');
        return { kind: 'local', tracked };
      }
      decisionLog.info({ acpSessionId }, '[sessionStart] cache miss: session not in-memory, will resolve the record');
    }
    if (this.deps.localBinding(sessionId)) return { kind: 'local', tracked: null };
    try {
      return await this.resolveFromRecord(sessionId);
    } catch (cause) {
      decisionLog.error({ sessionId }, 'the session record or the project list could not be read', cause);
      const message =
        'Could not read the session record or project list to decide its remote environment. ' +
        'Retry — if it keeps failing, check main.log.';
      return { kind: 'refused', refusal: new RemoteSessionError(message, cause) };
    }
  }

  private async resolveFromRecord(sessionId: string): Promise<SessionStartDecision> {
    const { sessionStore } = this.deps;
    const session = await sessionStore.get(sessionId);
    if (session?.environment?.kind !== 'remote') return { kind: 'local', tracked: null };
    const { workspaceId } = session.environment;
    if (session.acpSessionId) return { kind: 'parked', session, workspaceId };
    const projects = session.projectId ? await sessionStore.getKnownProjects() : [];
    const project = projects.find(({ id }) => id === session.projectId);
    // Don't use the session's own folder: once it has one, that is a folder in the workspace.
    return { kind: 'remote-create', session, workspaceId, projectFolder: project?.folderPath?.trim() ?? '' };
  }
}

/** The services that start sessions in remote workspaces and connect to them. */
export interface RemoteSessions {
  start: Pick<RemoteSessionStartService, 'create'>;
  attach: Pick<RemoteSessionAttachService, 'attach'>;
}

export class SessionStartWorkflow implements SessionStart {
  constructor(
    private readonly local: LocalSessionCreator,
    private readonly resolver: SessionStartDecisionResolver,
    private readonly remote: RemoteSessions,
  ) {}

  resolve(request: SessionStartRequest): Promise<SessionStartDecision> {
    return this.resolver.resolve(request);
  }

  async start(request: SessionStartRequest): Promise<SessionStartResult> {
    const decision = await this.resolver.resolve(request);
    const { isRequested = true } = request;
    switch (decision.kind) {
      case 'local':
        return { kind: 'local', state: decision.tracked ?? (await this.local.start(request)) };
      case 'remote-live':
        return { kind: 'remote-attached', state: decision.state, provider: decision.provider };
      case 'refused':
        return { kind: 'remote', refusal: decision.refusal };
      case 'parked':
        return this.attach(decision.session, decision.workspaceId, isRequested);
      case 'remote-create': {
        const answer = await this.remote.start.create(decision);
        if (!(answer instanceof RemoteSessionPendingAttachError)) return { kind: 'remote', refusal: answer };
        return this.attach(decision.session, decision.workspaceId, isRequested);
      }
    }
  }

  private async attach(session: Session, workspaceId: string, isRequested: boolean): Promise<SessionStartResult> {
    const outcome = await this.remote.attach.attach(session, workspaceId, isRequested);
    if (outcome.kind === 'refused') return { kind: 'remote', refusal: outcome.refusal };
    return { kind: 'remote-attached', state: outcome.state, provider: outcome.provider };
  }
}
