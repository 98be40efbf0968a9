// Opens, loads and closes the sessions of one local connection. They all share one agent, which must never be sent to a
// folder that doesn't respond, because every session would then have to wait.
import type { LoadSessionResponse, McpServer, NewSessionResponse } from '@agentclientprotocol/sdk';
import { requireResponsive } from '@/main/core/responsiveFolder';
import { createLogger } from '@/main/core/logging';
import { settledWithin } from '@/main/core/withDeadline';
import { VENDOR_KEY } from '@/shared/acp/vendor';
import type { OpenSessionOptions } from '../types';
import type { HarnessConnection } from './harnessConnection';
import type { SubagentRequestLifecycle } from './subagentReplay';

const log = createLogger('acp');

/** An agent that hangs must not prevent the user from deleting its session. */
const CLOSE_TIMEOUT_MS = 5_000;

export class SessionLifecycle {
  constructor(
    private readonly harness: HarnessConnection,
    private readonly subagentReplay: SubagentRequestLifecycle,
  ) {}

  async newSession(cwd: string, options: OpenSessionOptions = {}): Promise<NewSessionResponse> {
    const startedAt = Date.now();
    await requireResponsive(cwd);
    const connection = await this.harness.connect();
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
      await requireResponsive(cwd);
      const connection = await this.harness.connect();
      if (!this.harness.agentCapabilities?.loadSession) throw new Error('Agent does not support session loading');
      const response = await connection.loadSession({ sessionId, cwd, ...this.openingParams(options) });
      log.info({ acpSessionId: sessionId }, `session loaded (${Date.now() - startedAt}ms)`);
      return response;
    };
    return this.subagentReplay.run(sessionId, load, replayAttempt, this.harness.connection?.signal);
  }

  async closeSession(sessionId: string): Promise<void> {
    const { connection } = this.harness;
    if (!connection) {
      log.info('closeSession: no active connection');
      return;
    }
    log.info({ acpSessionId: sessionId }, 'closeSession');
    const closed = connection
      .closeSession({ sessionId })
      // An error does no harm: the agent may not have the session open, and closes all open ones when it exits.
      .catch((error: unknown) => log.info('closeSession error', error));
    await settledWithin(CLOSE_TIMEOUT_MS, closed);
  }

  private openingParams({ mcpServers, appendSystemPrompt }: OpenSessionOptions) {
    const httpSupported = this.harness.agentCapabilities?.mcpCapabilities?.http === true;
    const _meta = buildSessionMeta(appendSystemPrompt);
    return { mcpServers: filterMcpServers(mcpServers, httpSupported), ...(_meta && { _meta }) };
  }
}

export function buildSessionMeta(appendSystemPrompt: string | undefined): Record<string, unknown> | undefined {
  return appendSystemPrompt ? { [VENDOR_KEY]: { appendSystemPrompt } } : undefined;
}

/** An agent that doesn't support MCP servers over HTTP would refuse the whole session because of one. */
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
