// Connects to one MCP server as its entry describes: a local process with standard streams, or a URL.
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { MODEL_PROVIDER_ID } from '@/shared/constants/models';
import { issueToken } from '../accountFile';
import { asParams, type Params } from '../rpc';
import { grantOf, signIn } from './grants';

/** The agent waits for a silent server far longer than the application waits for the agent. */
const TIMEOUT_MS = 600_000;

export const isUnauthorized = (error: unknown): boolean => error instanceof StreamableHTTPError && error.code === 401;

/** The reason why `fetch` failed is only in the error's cause. */
export function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.cause ? `${error.message}: ${describe(error.cause)}` : error.message;
}

const texts = (record: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(asParams(record)).map(([name, value]) => [name, String(value)]));

const usesOAuth = ({ auth, oauth }: Params): boolean => oauth !== false && (auth === undefined || auth === 'oauth');

function transportTo(name: string, server: Params) {
  const { command, args, env, cwd, url, headers, auth, bearerToken, bearerTokenEnv } = server;
  if (typeof command === 'string') {
    return new StdioClientTransport({
      command,
      args: Array.isArray(args) ? args.map(String) : [],
      env: texts(env),
      cwd: typeof cwd === 'string' ? cwd : undefined,
      stderr: 'ignore',
    });
  }
  const isOwnProvider = asParams(auth).provider === MODEL_PROVIDER_ID;
  const given = isOwnProvider
    ? issueToken()
    : auth !== false && auth !== 'oauth' && (bearerToken || process.env[String(bearerTokenEnv)]);
  const token = given || (usesOAuth(server) && grantOf(name));
  const sent = new Headers(texts(headers));
  if (token) sent.set('Authorization', `Bearer ${String(token)}`);
  return new StreamableHTTPClientTransport(new URL(String(url)), { requestInit: { headers: sent } });
}

/** Connects for one task. Signs in first if the server requires and supports that. */
export async function withClient<T>(
  name: string,
  server: Params,
  maySignIn: boolean,
  work: (client: Client) => Promise<T>,
): Promise<T> {
  const client = new Client({ name: 'scripted-agent', version: '1.0.0' });
  try {
    await client.connect(transportTo(name, server), { timeout: TIMEOUT_MS });
    return await work(client);
  } catch (error) {
    const signsIn = maySignIn && isUnauthorized(error) && usesOAuth(server) && !server.bearerToken;
    if (signsIn && (await signIn(name, String(server.url)))) return await withClient(name, server, false, work);
    throw error;
  } finally {
    // Don't wait for this: closing takes a third of a second.
    void client.close();
  }
}
