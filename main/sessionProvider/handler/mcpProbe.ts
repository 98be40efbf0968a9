// Asks the agent to connect to one MCP server and list its tools. The server's entry contains secrets, which failing
// servers and HTTP libraries often quote. They are removed from error texts before those are logged or returned.
import { unescape } from 'node:querystring';
import { errorMessage, isHarnessGone, loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { settledWithin } from '@/main/core/withDeadline';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { SECRET_MAP_KEYS, type StoredMcpServer } from '@/shared/mcp/servers';
import { beginningOf, truncate } from '@/shared/utils/truncate';
import { isRecord } from '@/shared/utils/unknownValues';
import type { LocalSessionProvider } from '../types';
import type { RestartGate } from './restartGate';

const log = createLogger('acpHandler');

/** Shorter values are flags and ports. Hiding every "1" or "true" would make the text unreadable. */
const MIN_SECRET_LENGTH = 6;

/** Some gateways answer with a whole page, which would fill the log and, as a tooltip, cover the window. */
const MAX_REASON_LENGTH = 1000;
/** Texts are cut to this length before secrets are hidden. Hiding shortens them, so this is far more than is shown. */
const MAX_SEARCHED_LENGTH = 100 * MAX_REASON_LENGTH;

/** How long restarts wait for a probe. A server may never answer, and the user may never finish signing in. */
const MAX_HOLD_MS = 5 * 60_000;

const MAX_TOOLS = 1000;
const MAX_TOOL_TEXT_LENGTH = 300;

type ProbedTool = ProbeMcpServerResult['tools'][number];

export interface McpProbeDeps {
  gate: Pick<RestartGate, 'track' | 'isBusy'>;
  /** Returns null if there is no agent; never creates one. */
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

  const secrets = secretsOf(server);
  const shown = (text: string) => truncate(hideSecrets(text, secrets), MAX_REASON_LENGTH);
  const logged = (text: string) => truncate(hideSecrets(text, loggedSecretsOf(server, secrets)), MAX_REASON_LENGTH);

  async function probe(provider: LocalSessionProvider): Promise<ProbeMcpServerResult> {
    try {
      const result = await provider.probeMcpServer(server, serverName, skipAuth);
      const error = result.error && shown(result.error) + adviceFor(result.error, server);
      const found = `tools=${result.tools.length}, needsAuth=${result.needsAuth}, error=${result.error ? logged(result.error) : 'none'}`;
      log.info(`[mcp-diag] probeMcpServer completed in ${elapsed()} — ${named}, ${found}`);
      const { needsAuth, keychainDenied } = result;
      return { tools: presentTools(result.tools), needsAuth, error, ...(keychainDenied && { keychainDenied }) };
    } catch (error) {
      const message = shown(errorMessage(error));
      // If the agent was stopped during the probe, for example on exit, the error isn't the server's fault.
      log[isHarnessGone(error) ? 'info' : 'error'](
        `[mcp-diag] probeMcpServer failed in ${elapsed()} — ${named}, error=${logged(loggedMessage(error))}`,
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

/** Returns what to do about the most common failures of local servers, because the agent only names them. */
function adviceFor(error: string, { command }: StoredMcpServer): string {
  if (/^spawn .+ ENOENT$/s.test(error)) {
    return '. There is no such program or working directory. Install the program, or enter its complete path, without arguments.';
  }
  const hasExited = typeof command === 'string' && error.endsWith('Connection closed');
  return hasExited ? '. The server has ended. Run its command in a terminal to see why.' : '';
}

/**
 * Limits what the page receives: a result of many megabytes would freeze the window. Tools with very long names are left
 * out, because the configuration has to contain a tool's complete name.
 */
const presentTools = (tools: ProbedTool[]): ProbedTool[] =>
  tools
    .filter(({ name }) => name.length <= MAX_TOOL_TEXT_LENGTH)
    .slice(0, MAX_TOOLS)
    .map(({ name, title, description }) => ({
      name,
      ...(typeof title === 'string' && { title: beginningOf(title, MAX_TOOL_TEXT_LENGTH) }),
      ...(typeof description === 'string' && { description: beginningOf(description, MAX_TOOL_TEXT_LENGTH) }),
    }));

const textsIn = (values: unknown[]): string[] => values.filter((value) => typeof value === 'string');

function secretsOf(server: StoredMcpServer): string[] {
  const maps = SECRET_MAP_KEYS.map((key) => server[key]).filter(isRecord);
  const clientSecret = isRecord(server.oauth) ? server.oauth.clientSecret : undefined;
  return textsIn([...maps.flatMap((map) => Object.values(map)), server.bearerToken, clientSecret])
    .map((value) => value.trim())
    .flatMap((value) => [value, withoutScheme(value)]);
}

const withoutScheme = (value: string): string => value.replace(/^\w+ +/, '');

const SEPARATORS = /[\s=:/?&@#,;|"'(){}[\]]+/;

/**
 * The page shows the address and the command unchanged, but keys in them must not reach the log. Messages often quote
 * only a part of a value, such as the key in "--token=key" or the password in the address of a database.
 */
function loggedSecretsOf({ url, command, args }: StoredMcpServer, secrets: readonly string[]): string[] {
  const values = [...secrets, ...textsIn([command, args].flat()), ...addressSecretsOf(url)];
  return values.flatMap((value) => [value, withoutName(value), ...value.split(SEPARATORS)]);
}

/** The key itself may contain separators. */
const withoutName = (value: string): string => value.replace(/^[\w-]+[\s=:]+/, '');

function addressSecretsOf(url: unknown): string[] {
  if (typeof url !== 'string' || !URL.canParse(url)) return [];
  const { username, password, pathname, search, hash } = new URL(url);
  const parts = [username, password, pathname.replace(/\/$/, ''), search, hash];
  return parts.flatMap((part) => [part, unescape(part)]);
}

function hideSecrets(text: string, secrets: readonly string[]): string {
  return secrets
    .filter((secret) => secret.length >= MIN_SECRET_LENGTH)
    .flatMap(quotedForms)
    .sort((a, b) => b.length - a.length)
    .reduce((rest, form) => rest.replaceAll(form, '***'), text.slice(0, MAX_SEARCHED_LENGTH));
}

/** The secret as plain text, and as it appears in JSON, URLs, form data and basic authentication headers. */
function quotedForms(secret: string): string[] {
  const bytes = Buffer.from(secret);
  const base64 = bytes.toString('base64');
  return [
    secret,
    JSON.stringify(secret).slice(1, -1),
    encodeURIComponent(String(bytes)),
    String(new URLSearchParams([['', secret]])).slice(1),
    base64,
    base64.replace(/=+$/, ''),
    bytes.toString('base64url'),
  ];
}
