// Asks the harness to connect to one MCP server and name its tools. The entry carries secrets, and a failing server
// or HTTP library likes to quote them: they are hidden before a failure's text reaches the log or the caller.
import { errorMessage, isHarnessGone, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { settledWithin } from '@/main/core/withDeadline';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { SECRET_MAP_KEYS, type StoredMcpServer } from '@/shared/mcp/servers';
import { isRecord } from '@/shared/utils/unknownValues';
import type { LocalSessionProvider } from '../types';
import type { RestartGate } from './restartGate';

const log = createLogger('acpHandler');

/** Shorter values are switches and ports, and hiding each "1" or "true" would spoil the text. */
const MIN_SECRET_LENGTH = 6;

/** A gateway answers with a whole page, which would fill the log and cover the window as a tooltip. */
const MAX_REASON_LENGTH = 1000;

/** A server may never answer, and a user never finish a sign-in. After this time a restart ends them. */
const MAX_HOLD_MS = 5 * 60_000;

export interface McpProbeDeps {
  gate: Pick<RestartGate, 'track' | 'isBusy'>;
  /** Never creates one. */
  getProvider(): LocalSessionProvider | null;
  onProvider<T>(step: (provider: LocalSessionProvider) => Promise<T>): Promise<T>;
}

export function probeMcpServer(
  { gate, getProvider, onProvider }: McpProbeDeps,
  server: StoredMcpServer,
  serverName: string,
  skipAuth?: boolean,
): Promise<ProbeMcpServerResult> {
  const named = `serverName="${serverName}"`;
  log.info(
    `[mcp-diag] probeMcpServer starting — ${named}, isBusy=${gate.isBusy()}, providers=${getProvider() ? 1 : 0}`,
  );
  const startedAt = performance.now();
  const elapsed = () => `${Math.round(performance.now() - startedAt)}ms`;

  async function probe(provider: LocalSessionProvider): Promise<ProbeMcpServerResult> {
    try {
      const result = await provider.probeMcpServer(server, serverName, skipAuth);
      const error = result.error && presentReason(result.error, server);
      const found = `tools=${result.tools.length}, needsAuth=${result.needsAuth}, error=${error ?? 'none'}`;
      log.info(`[mcp-diag] probeMcpServer completed in ${elapsed()} — ${named}, ${found}`);
      return { ...result, error };
    } catch (error) {
      const message = presentReason(errorMessage(error), server);
      // A harness that was stopped meanwhile, as the quit does, says nothing about the server.
      log[isHarnessGone(error) ? 'info' : 'error'](
        `[mcp-diag] probeMcpServer failed in ${elapsed()} — ${named}, error=${presentReason(loggedMessage(error), server)}`,
      );
      throw message === errorMessage(error) ? error : new Error(message);
    }
  }
  return onProvider(async (provider) => {
    const probing = probe(provider);
    await gate.track('inFlightProbes', () => settledWithin(MAX_HOLD_MS, probing));
    return probing;
  });
}

function presentReason(text: string, server: StoredMcpServer): string {
  const reason = hideSecrets(text, server);
  return reason.length > MAX_REASON_LENGTH ? `${reason.slice(0, MAX_REASON_LENGTH)}…` : reason;
}

function hideSecrets(text: string, server: StoredMcpServer): string {
  const maps = SECRET_MAP_KEYS.map((key) => server[key]).filter(isRecord);
  const clientSecret = isRecord(server.oauth) ? server.oauth.clientSecret : undefined;
  return (
    [...maps.flatMap((map) => Object.values(map)), server.bearerToken, clientSecret]
      .filter((value) => typeof value === 'string')
      // As it is, as JSON quotes it, and without a scheme such as "Bearer".
      .flatMap((value) => [value.trim(), JSON.stringify(value).slice(1, -1), value.trim().replace(/^\w+ +/, '')])
      .filter((secret) => secret.length >= MIN_SECRET_LENGTH)
      .sort((a, b) => b.length - a.length)
      .reduce((rest, secret) => rest.replaceAll(secret, '***'), text)
  );
}
