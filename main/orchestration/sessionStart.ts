// Binds a stored session to the harness before anything can be sent: decides where it runs, and starts it there.
// Concurrent starts of one session share one, and a start that outlives its harness leaves nothing behind.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';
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

const log = createLogger('acp');
const decisionLog = createLogger('acp.sessionStart');

/** So long may the memory preference hold a chat's first prompt back. */
const MEMORY_DEFAULT_PUSH_TIMEOUT_MS = 2000;

export interface LocalSessionCreatorDeps extends Pick<SessionStartDeps, 'localBinding' | 'applyMemoryDefault'> {
  registry: Pick<SessionRegistry, 'getInFlight' | 'setInFlight' | 'deleteInFlight' | 'setTracked'>;
  getOrCreateProvider(): LocalSessionProvider;
  beginStart(): StartGuard;
  onConfigOptionUpdate(acpSessionId: string, options: SessionConfigOption[], modelThinkingSupported: boolean): void;
  /** The harness has loaded the stored conversation. */
  onSessionLoaded?(sessionId: string, isStale: () => boolean): Promise<void>;
}

export class LocalSessionCreator {
  constructor(private readonly deps: LocalSessionCreatorDeps) {}

  /** Null when the harness was stopped meanwhile. */
  async start(request: SessionStartRequest): Promise<SessionState | null> {
    const { registry } = this.deps;
    const provider = this.deps.getOrCreateProvider();
    const key = request.acpSessionId ?? request.sessionId;
    const running = registry.getInFlight(key);
    if (running) return running;
    // A start that the user stopped has bound the session, perhaps before its record could tell.
    const bound = request.acpSessionId ? null : this.deps.localBinding(request.sessionId);
    if (bound) return bound;
    const guard = this.deps.beginStart();
    const start: Promise<SessionState | null> = this.run(provider, request, guard).finally(() => {
      guard.release();
      if (registry.getInFlight(key) === start) registry.deleteInFlight(key);
    });
    registry.setInFlight(key, start);
    return start;
  }

  private async run(
    provider: LocalSessionProvider,
    request: SessionStartRequest,
    guard: StartGuard,
  ): Promise<SessionState | null> {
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
    const discard = (reason: string): null => {
      log.info({ acpSessionId }, reason);
      if (isLoaded && replayAttempt !== undefined) provider.discardPendingSubagentReplay(acpSessionId, replayAttempt);
      return null;
    };
    if (guard.isStale()) return discard('session created after disposal — discarding');
    if (isLoaded) {
      await this.deps
        .onSessionLoaded?.(sessionId, () => guard.isStale())
        .catch((error: unknown) => {
          log.warn({ acpSessionId }, 'post-load transcript refresh failed', error);
        });
      if (guard.isStale()) return discard('session disposed during transcript refresh — discarding');
    }
    this.deps.registry.setTracked(acpSessionId, state);
    log.info({ acpSessionId, sessionId }, 'acp-bound');
    this.deps.onConfigOptionUpdate(acpSessionId, configOptions, isModelThinkingSupported(provider.agentCapabilities));
    if (request.applyMemoryDefault) await this.pushMemoryDefault(sessionId, acpSessionId);
    return guard.isStale() ? null : state;
  }

  /** A push that takes longer goes on in the background. */
  private async pushMemoryDefault(sessionId: string, acpSessionId: string): Promise<void> {
    const late = 'chat memory default: agent-start deadline exceeded — continuing without waiting';
    await withDeadline(MEMORY_DEFAULT_PUSH_TIMEOUT_MS, this.deps.applyMemoryDefault(sessionId), late).catch(() =>
      log.warn({ acpSessionId, sessionId }, late),
    );
  }
}

export interface DecisionDeps extends Pick<SessionStartDeps, 'localBinding' | 'localTracked' | 'remoteTracked'> {
  sessionStore: Pick<SessionStore, 'get'>;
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
    return this.resolveFromRecord(sessionId);
  }

  /** A session of a remote workspace never starts on this machine: its files are there. */
  private async resolveFromRecord(sessionId: string): Promise<SessionStartDecision> {
    try {
      const session = await this.deps.sessionStore.get(sessionId);
      if (session?.environment?.kind !== 'remote') return { kind: 'local', tracked: null };
    } catch (cause) {
      decisionLog.error({ sessionId }, 'the session record could not be read', cause);
      const message =
        'Could not read the session record or project list to decide its remote environment. ' +
        'Retry — if it keeps failing, check main.log.';
      return { kind: 'refused', refusal: new Error(message, { cause }) };
    }
    return {
      kind: 'refused',
      refusal: new Error('This session runs in a remote workspace and cannot be continued here.'),
    };
  }
}

export class SessionStartWorkflow implements SessionStart {
  constructor(
    private readonly local: LocalSessionCreator,
    private readonly resolver: SessionStartDecisionResolver,
  ) {}

  resolve(request: SessionStartRequest): Promise<SessionStartDecision> {
    return this.resolver.resolve(request);
  }

  async start(request: SessionStartRequest): Promise<SessionStartResult> {
    const decision = await this.resolver.resolve(request);
    if (decision.kind === 'local')
      return { kind: 'local', state: decision.tracked ?? (await this.local.start(request)) };
    if (decision.kind === 'remote-live')
      return { kind: 'remote-attached', state: decision.state, provider: decision.provider };
    if (decision.kind === 'refused') return { kind: 'remote', refusal: decision.refusal };
    throw new Error(`Nothing starts sessions in remote workspaces (${decision.kind}).`);
  }
}
