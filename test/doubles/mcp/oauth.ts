// The double's OAuth provider. It registers every client, and its user consents immediately.
import { randomUUID } from 'node:crypto';
import { InvalidGrantError, InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import type { OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js';
import type { OAuthClientInformationFull } from '@modelcontextprotocol/sdk/shared/auth.js';

/** Tokens are recognised by this prefix, so that a grant remains valid when the double is restarted. */
const GRANTED = 'granted-';
const HOUR_SECONDS = 3600;

export function consentingProvider(): OAuthServerProvider {
  const clients = new Map<string, OAuthClientInformationFull>();
  const challenges = new Map<string, string>();
  return {
    clientsStore: {
      getClient: (id) => clients.get(id),
      registerClient(metadata) {
        const client = { ...metadata, client_id: randomUUID() };
        clients.set(client.client_id, client);
        return client;
      },
    },
    async authorize(_client, { codeChallenge, redirectUri, state }, response) {
      const code = randomUUID();
      challenges.set(code, codeChallenge);
      const answer = new URL(redirectUri);
      answer.searchParams.set('code', code);
      if (state) answer.searchParams.set('state', state);
      response.redirect(answer.href);
    },
    async challengeForAuthorizationCode(_client, code) {
      const challenge = challenges.get(code);
      if (!challenge) throw new InvalidGrantError('unknown code');
      return challenge;
    },
    async exchangeAuthorizationCode(_client, code) {
      challenges.delete(code);
      return { access_token: GRANTED + randomUUID(), token_type: 'bearer', expires_in: HOUR_SECONDS };
    },
    exchangeRefreshToken: () => Promise.reject(new InvalidGrantError('no token is ever refreshed')),
    async verifyAccessToken(token) {
      if (!token.startsWith(GRANTED)) throw new InvalidTokenError('unknown token');
      return { token, clientId: 'any', scopes: [], expiresAt: Date.now() / 1000 + HOUR_SECONDS };
    },
  };
}
