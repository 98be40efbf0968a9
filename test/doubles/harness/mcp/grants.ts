// Signs in to an MCP server with OAuth and stores the grant under the server's name. It also does the browser's part.
import { join } from 'node:path';
import { auth, type OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed } from '@modelcontextprotocol/sdk/shared/auth.js';
import { changeJson, readJson } from '../accountFile';
import { agentDir } from '../log';

/** Nothing listens at this address: the redirect is read, but not followed. */
const REDIRECT_URL = 'http://127.0.0.1/callback';

const grantsFile = () => join(agentDir(), 'scripted-agent-grants.json');

export const grantOf = (name: string): unknown => new Map(Object.entries(readJson(grantsFile()))).get(name);

export const dropGrant = (name: string): void => changeJson(grantsFile(), { [name]: undefined });

/** Returns false if the server doesn't support OAuth or refuses. */
export async function signIn(name: string, serverUrl: string): Promise<boolean> {
  let client: OAuthClientInformationMixed | undefined;
  let verifier = '';
  let authorizationCode = '';
  const provider: OAuthClientProvider = {
    redirectUrl: REDIRECT_URL,
    clientMetadata: {
      client_name: 'Scripted agent',
      redirect_uris: [REDIRECT_URL],
      token_endpoint_auth_method: 'none',
    },
    clientInformation: () => client,
    saveClientInformation: (registered) => void (client = registered),
    codeVerifier: () => verifier,
    saveCodeVerifier: (made) => void (verifier = made),
    tokens: () => undefined,
    saveTokens: ({ access_token }) => changeJson(grantsFile(), { [name]: access_token }),
    async redirectToAuthorization(page) {
      const { headers } = await fetch(page, { redirect: 'manual' });
      authorizationCode = new URL(headers.get('location') ?? '').searchParams.get('code') ?? '';
    },
  };
  try {
    await auth(provider, { serverUrl });
    return (await auth(provider, { serverUrl, authorizationCode })) === 'AUTHORIZED';
  } catch {
    return false;
  }
}
