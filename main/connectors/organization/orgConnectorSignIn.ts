// Signs the user in to a connector through the browser. Afterwards, either the operating system passes a callback URL
// to the application, or the vendor's console receives the callback and the application polls the gateway.
import { setTimeout as delay } from 'node:timers/promises';
import { createLogger } from '@/main/core/logging';
import {
  ORG_CONNECTOR_CALLBACK_URL,
  parseFailedCallbackUrl,
  parseOrgConnectorCallbackUrl,
} from '@/main/core/schemes/callbackUrls';
import { isNorvexApiError, isOutage, NorvexApiError } from '@/main/remote/api/norvexApiError';
import { CONSOLE_OAUTH_REDIRECT_URI } from '@/shared/constants/build';
import type { OrgConnectorActionResult, OrgConnectorSummary } from '@/shared/mcp/connectors';
import type { OrgGatewayClient } from './orgGatewayClient';

const log = createLogger('orgConnectors');

/** How long the gateway remembers a sign-in that has been started. */
const LOGIN_STATE_TTL_MS = 10 * 60_000;
const CALLBACK_WAIT_MS = LOGIN_STATE_TTL_MS;
const POLL_INTERVAL_MS = 5000;

export interface OrgConnectorSignInDeps {
  client: Pick<OrgGatewayClient, 'startOAuthLogin' | 'completeOAuthLogin' | 'listOAuthApps'>;
  /** Opens a URL in the user's browser. */
  openExternal(url: string): Promise<void>;
  /** Whether the operating system opens the application's URLs with this program. */
  callbackRouteAvailable(): Promise<boolean>;
  now?(): number;
  /** Resolves after the delay. Rejects if the signal is aborted. */
  sleep?(ms: number, signal?: AbortSignal): Promise<unknown>;
}

type OAuthCallback = NonNullable<ReturnType<typeof parseOrgConnectorCallbackUrl>>;

const loginExpired = (message: string): OrgConnectorActionResult => ({
  status: 'error',
  kind: 'login-expired',
  message,
});

export function createOrgConnectorSignIn({
  client,
  openExternal,
  callbackRouteAvailable,
  now = Date.now,
  sleep = (ms, signal) => delay(ms, undefined, { signal }),
}: OrgConnectorSignInDeps) {
  /**
   * The waiting sign-ins, by the `state` that their callback will contain. Each function receives the callback, or an
   * error if there won't be one.
   */
  const pending = new Map<string, (outcome: OAuthCallback | Error) => void>();
  /** Ends the sign-ins that poll the gateway. */
  let polling = new AbortController();

  async function openBrowser(authorizeUri: string): Promise<void> {
    if (!URL.canParse(authorizeUri) || new URL(authorizeUri).protocol !== 'https:') {
      const message = `login:start returned a non-https authorize URI: ${authorizeUri}`;
      throw new NorvexApiError('invalid-response', message);
    }
    await openExternal(authorizeUri);
  }

  async function awaitCallback(state: string, authorizeUri: string): Promise<OAuthCallback | undefined> {
    const timer = new AbortController();
    // Register before opening the browser, because the callback can arrive before `openBrowser` has finished.
    const arrived = new Promise<OAuthCallback | Error>((resolve) => pending.set(state, resolve));
    try {
      await openBrowser(authorizeUri);
      const outcome = await Promise.race([arrived, sleep(CALLBACK_WAIT_MS, timer.signal).then(() => undefined)]);
      if (outcome instanceof Error) throw outcome;
      return outcome;
    } finally {
      pending.delete(state);
      timer.abort();
    }
  }

  /**
   * Returns "blocked" if the gateway rejects the callback URL or no callback arrives. The caller then tries the sign-in
   * with polling.
   */
  async function runCallbackSignIn(
    organizationId: string,
    oauthAppId: string,
  ): Promise<OrgConnectorActionResult | 'blocked'> {
    let login;
    try {
      login = await client.startOAuthLogin(organizationId, oauthAppId, ORG_CONNECTOR_CALLBACK_URL);
    } catch (error) {
      if (!isNorvexApiError(error) || error.kind !== 'http') throw error;
      const status = error.status ?? '?';
      log.info(`login:start rejected the callback route (HTTP ${status}); falling back to callerState polling`);
      return 'blocked';
    }
    const callback = await awaitCallback(login.state, login.authorizeUri);
    if (!callback) {
      log.info('no oauth callback within the login state lifetime; falling back to callerState polling');
      return 'blocked';
    }
    try {
      await client.completeOAuthLogin(callback.code, callback.state);
    } catch (error) {
      const isRefused = isNorvexApiError(error) && error.kind === 'http' && (error.status ?? 0) < 500;
      if (isRefused) return loginExpired('the sign-in expired before it completed; connect again');
      throw error;
    }
    return { status: 'ok' };
  }

  async function runPollingSignIn(organizationId: string, oauthAppId: string): Promise<OrgConnectorActionResult> {
    const { signal } = polling;
    const login = await client.startOAuthLogin(organizationId, oauthAppId, CONSOLE_OAUTH_REDIRECT_URI);
    await openBrowser(login.authorizeUri);
    const deadline = now() + LOGIN_STATE_TTL_MS;
    for (;;) {
      await sleep(POLL_INTERVAL_MS, signal).catch(() => {});
      signal.throwIfAborted();
      const apps = await client.listOAuthApps(organizationId).catch((error: unknown) => {
        // The user may be signing in meanwhile, so ask again later.
        if (isNorvexApiError(error) && isOutage(error)) return [];
        throw error;
      });
      signal.throwIfAborted();
      const app = apps.find(({ id }) => id === oauthAppId);
      if (app?.callerState === 'CONNECTION_STATE_CONNECTED') return { status: 'ok' };
      if (now() >= deadline) return loginExpired('the browser sign-in did not complete before the login expired');
    }
  }

  return {
    async run(organizationId: string, { oauthAppId }: OrgConnectorSummary): Promise<OrgConnectorActionResult> {
      if (await callbackRouteAvailable()) {
        const outcome = await runCallbackSignIn(organizationId, oauthAppId);
        if (outcome !== 'blocked') return outcome;
      } else {
        log.info('vexel scheme is not registered here; using the polling sign-in route');
      }
      return runPollingSignIn(organizationId, oauthAppId);
    },

    /**
     * Returns true if a sign-in was waiting for this callback. Others are ignored, as any program can open such a URL.
     */
    handleCallbackUrl(url: string): boolean {
      const callback = parseOrgConnectorCallbackUrl(url);
      if (!callback) {
        const failure = new Error('the sign-in was declined or failed in the browser');
        pending.get(parseFailedCallbackUrl(url) ?? '')?.(failure);
        return false;
      }
      const wake = pending.get(callback.state);
      if (!wake) log.info('oauth callback ignored: no pending sign-in matches its state');
      wake?.(callback);
      return wake !== undefined;
    },

    /** Cancels all sign-ins. A late one would otherwise connect the user who is signed in by that time. */
    abandon(): void {
      const reason = new Error('you signed in or out in the meantime; connect again');
      for (const wake of pending.values()) wake(reason);
      polling.abort(reason);
      polling = new AbortController();
    },
  };
}
