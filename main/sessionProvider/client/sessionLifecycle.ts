// Opens, loads, cancels and closes the sessions of one local connection and sets their configuration options.
import type {
  LoadSessionResponse,
  McpServer,
  NewSessionResponse,
  SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { VENDOR_KEY } from '@/shared/acp/vendor';
import { settledWithin } from '../settledWithin';
import type { OpenSessionOptions, SetConfigOptionParams } from '../types';
import type { HarnessConnection } from './harnessConnection';
import { type AcpClientDeps, cancelElicitations } from './pendingRequests';
import type { TurnCompleteTracker } from './turnCompleteTracker';

const log = createLogger('acp');

/** A harness that hangs must not keep the user from deleting its session. */
const CLOSE_TIMEOUT_MS = 5_000;

export interface SessionLifecycleDeps extends AcpClientDeps {
  harness: HarnessConnection;
  trackersBySession: Map<string, TurnCompleteTracker>;
}

export class SessionLifecycle {
  constructor(private readonly deps: SessionLifecycleDeps) {}

  async newSession(cwd: string, options: OpenSessionOptions = {}): Promise<NewSessionResponse> {
    const startedAt = Date.now();
    const connection = await this.deps.harness.connect();
    const response = await connection.newSession({ cwd, ...this.openingParams(options) });
    log.info({ acpSessionId: response.sessionId }, `session created (${Date.now() - startedAt}ms)`);
    return response;
  }

  async loadSession(
    sessionId: string,
    cwd: string,
    options: OpenSessionOptions = {},
    replayAttempt?: number,
  ): Promise<LoadSessionResponse> {
    const startedAt = Date.now();
    const load = async (): Promise<LoadSessionResponse> => {
      const connection = await this.deps.harness.connect();
      if (!this.deps.harness.agentCapabilities?.loadSession) throw new Error('Agent does not support session loading');
      const response = await connection.loadSession({ sessionId, cwd, ...this.openingParams(options) });
      log.info({ acpSessionId: sessionId }, `session loaded (${Date.now() - startedAt}ms)`);
      return response;
    };
    return this.deps.subagentReplay.run(sessionId, load, replayAttempt, this.deps.harness.connection?.signal);
  }

  async cancel(sessionId: string): Promise<void> {
    const { connection } = this.deps.harness;
    if (!connection) {
      log.warn('cancel: no active connection');
      return;
    }
    log.info({ acpSessionId: sessionId }, 'cancel');
    try {
      await connection.cancel({ sessionId });
    } catch (error) {
      log.error('cancel error', error);
    }
    // Nobody can answer the questions of a stopped turn, and the harness may wait for that before it ends the turn.
    cancelElicitations(this.deps, sessionId);
    // The entry stays: it tells the waiting turn that it was cancelled, not that its connection was lost.
    this.deps.trackersBySession.get(sessionId)?.dispose();
    if (!this.deps.subagents.hasParentSession(sessionId)) this.deps.requestHandlersBySession.delete(sessionId);
  }

  async closeSession(sessionId: string): Promise<void> {
    const { connection } = this.deps.harness;
    if (!connection) {
      log.warn('closeSession: no active connection');
      return;
    }
    log.info({ acpSessionId: sessionId }, 'closeSession');
    const closed = connection
      .closeSession({ sessionId })
      .catch((error: unknown) => log.warn('closeSession error', error));
    await settledWithin(CLOSE_TIMEOUT_MS, closed);
    this.deps.trackersBySession.get(sessionId)?.close();
    this.deps.trackersBySession.delete(sessionId);
    this.deps.streamRouter.drop(sessionId);
    this.deps.requestHandlersBySession.delete(sessionId);
  }

  /** Nothing without a connection; fails when the harness refuses. */
  async setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse | undefined> {
    return this.deps.harness.connection?.setSessionConfigOption(params);
  }

  private openingParams({ mcpServers, appendSystemPrompt }: OpenSessionOptions) {
    const httpSupported = this.deps.harness.agentCapabilities?.mcpCapabilities?.http === true;
    const _meta = buildSessionMeta(appendSystemPrompt);
    return { mcpServers: filterMcpServers(mcpServers, httpSupported), ...(_meta && { _meta }) };
  }
}

export function buildSessionMeta(appendSystemPrompt: string | undefined): Record<string, unknown> | undefined {
  return appendSystemPrompt ? { [VENDOR_KEY]: { appendSystemPrompt } } : undefined;
}

/** A harness that can't reach MCP servers over HTTP would refuse the whole session for one of them. */
export function filterMcpServers(mcpServers: McpServer[] | undefined, httpSupported: boolean): McpServer[] {
  const servers = mcpServers ?? [];
  const kept = httpSupported ? servers : servers.filter((server) => !('type' in server && server.type === 'http'));
  const dropped = servers.length - kept.length;
  if (dropped > 0) {
    log.warn(
      `dropped ${dropped} http mcpServers ${dropped === 1 ? 'entry' : 'entries'}: agent lacks mcpCapabilities.http`,
    );
  }
  return kept;
}
