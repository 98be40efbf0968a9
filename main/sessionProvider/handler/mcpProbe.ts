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
/** Secrets are looked for in so much of it, which is much more than is shown, since they shrink. */
const MAX_SEARCHED_LENGTH = 100 * MAX_REASON_LENGTH;

/** A server may never answer, and a user never finish a sign-in. After this time a restart ends them. */
const MAX_HOLD_MS = 5 * 60_000;

const MAX_DESCRIPTION_LENGTH = 300;

type ProbedTool = ProbeMcpServerResult['tools'][number];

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

  const secrets = secretsOf(server);
  const shown = (text: string) => shorten(hideSecrets(text, secrets));
  const logged = (text: string) => shorten(hideSecrets(text, [...secrets, ...addressSecretsOf(server)]));

  async function probe(provider: LocalSessionProvider): Promise<ProbeMcpServerResult> {
    try {
      const result = await provider.probeMcpServer(server, serverName, skipAuth);
      const error = result.error && shown(result.error);
      const found = `tools=${result.tools.length}, needsAuth=${result.needsAuth}, error=${error ? logged(error) : 'none'}`;
      log.info(`[mcp-diag] probeMcpServer completed in ${elapsed()} — ${named}, ${found}`);
      const { needsAuth, keychainDenied } = result;
      return { tools: result.tools.map(presentTool), needsAuth, error, ...(keychainDenied && { keychainDenied }) };
    } catch (error) {
      const message = shown(errorMessage(error));
      // A harness that was stopped meanwhile, as the quit does, says nothing about the server.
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

const shorten = (text: string): string =>
  text.length > MAX_REASON_LENGTH ? `${text.slice(0, MAX_REASON_LENGTH)}…` : text;

/** Without its schema, and with the beginning of its description: an answer of many megabytes would freeze the window. */
const presentTool = ({ name, title, description }: ProbedTool): ProbedTool => ({
  name,
  ...(typeof title === 'string' && { title }),
  ...(typeof description === 'string' && { description: description.slice(0, MAX_DESCRIPTION_LENGTH) }),
});

function secretsOf(server: StoredMcpServer): string[] {
  const maps = SECRET_MAP_KEYS.map((key) => server[key]).filter(isRecord);
  const clientSecret = isRecord(server.oauth) ? server.oauth.clientSecret : undefined;
  return [...maps.flatMap((map) => Object.values(map)), server.bearerToken, clientSecret]
    .filter((value) => typeof value === 'string')
    .map((value) => value.trim())
    .flatMap((value) => [value, withoutScheme(value)]);
}

const withoutScheme = (value: string): string => value.replace(/^\w+ +/, '');

/** The page shows the address as it is; in the log, keys that stand in it are out of place. */
function addressSecretsOf({ url }: StoredMcpServer): string[] {
  if (typeof url !== 'string' || !URL.canParse(url)) return [];
  const { username, password, pathname, search, searchParams } = new URL(url);
  return [username, password, pathname.replace(/\/$/, ''), search, ...searchParams.values()];
}

function hideSecrets(text: string, secrets: readonly string[]): string {
  return secrets
    .filter((secret) => secret.length >= MIN_SECRET_LENGTH)
    .flatMap(quotedForms)
    .sort((a, b) => b.length - a.length)
    .reduce((rest, form) => rest.replaceAll(form, '***'), text.slice(0, MAX_SEARCHED_LENGTH));
}

/** As it is, and as JSON, an address, a form and a header with a password write it. */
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
