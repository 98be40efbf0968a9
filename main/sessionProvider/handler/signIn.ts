// Signs the user in and out through the agent, which stores the credential. An agent keeps the identity that it was
// started with, so a change of identity needs a restart. Restarts are delayed while a sign-in is in progress.
import { InvalidResultError, SsoError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { withDeadline } from '@/main/core/withDeadline';
import type {
  AuthStatusInfo,
  SsoAwaitResult,
  SsoBeginResult,
  SsoCredential,
  SsoSelectOrgResult,
} from '@/shared/acp/results';
import type { LocalSessionProvider } from '../types';
import type { RestartGate } from './restartGate';
import { SsoFlow } from './ssoFlow';

const log = createLogger('acpHandler.lifecycle');

const NOTHING_TO_RELOAD = 'no provider connection established, nothing to reload';
const RELOAD_SCHEDULED = 'provider reload scheduled (deferred while busy)';

/** For calls that the user can't cancel. If a logout succeeds after this time, the next status read finds it. */
const ANSWER_TIMEOUT_MS = 20_000;
const BEGIN_UNANSWERED = 'The agent did not start the sign-in. Try again, or restart the app.';
const LOGOUT_UNANSWERED = 'The agent did not respond, so you may still be logged in. Try again, or restart the app.';

const NO_SAFE_ADDRESS = "The agent's sign-in link isn't valid or secure, so it was not opened. Try again.";
const NO_OUTCOME = "The agent's response to the sign-in could not be read. Try again.";

/** The log gets the details of an invalid response, and the user gets this message. */
const explainInvalid =
  (message: string) =>
  (error: unknown): never => {
    if (!(error instanceof InvalidResultError)) throw error;
    log.warn(error.message);
    throw new Error(message, { cause: error });
  };

type SettledAuthStatus = 'authenticated' | 'unauthenticated';
export type AuthStatusListener = (status: SettledAuthStatus) => void;

export interface SignInDeps {
  gate: Pick<RestartGate, 'track' | 'count' | 'setPendingRestart' | 'maybeFirePendingRestart'>;
  /** Returns null if there is no agent; never creates one. */
  getProvider(): LocalSessionProvider | null;
  /** Creates the provider if there is none. */
  onProvider<T>(step: (provider: LocalSessionProvider) => Promise<T>): Promise<T>;
  invalidateDiscoverySessions(): void;
  onAuthenticationChanged?(): void;
}

export class SignIn {
  readonly ssoFlow = new SsoFlow(() => void this.deps.gate.maybeFirePendingRestart());
  private observedAuthStatus: AuthStatusInfo['status'] = 'unknown';
  /** Incremented by each read and by each sign-in or sign-out, so that the result of an outdated read is ignored. */
  private statusReadAttempt = 0;
  private readonly authStatusListeners: AuthStatusListener[] = [];

  constructor(private readonly deps: SignInDeps) {}

  /** The listener is called for every change. Changes made outside the application are found by the next read. */
  onAuthStatusChanged(listener: AuthStatusListener): void {
    this.authStatusListeners.push(listener);
  }

  /** Resolves to "unknown" if the agent doesn't answer. */
  async getAuthStatus(): Promise<AuthStatusInfo> {
    const attempt = ++this.statusReadAttempt;
    const info = await this.readAuthStatus();
    if (attempt === this.statusReadAttempt && info.status !== 'unknown') this.onAuthStatusObserved(info.status);
    return info;
  }

  private readAuthStatus(): Promise<AuthStatusInfo> {
    return this.deps.onProvider(async (provider) => {
      const info = await provider.getAuthStatus();
      // If a restart has interrupted the request, the next agent can answer it. On exit, there is no next agent.
      const wasStopped = this.deps.getProvider() !== provider;
      return info.status === 'unknown' && wasStopped && !isAppQuitting() ? this.readAuthStatus() : info;
    });
  }

  authenticate(methodId?: string): Promise<void> {
    return this.changeIdentity('authenticated', (provider) => provider.authenticate(methodId));
  }

  logout(): Promise<void> {
    return this.changeIdentity('unauthenticated', (provider) =>
      withDeadline(ANSWER_TIMEOUT_MS, provider.logout(), LOGOUT_UNANSWERED),
    );
  }

  /** Cancels a pending login or single sign-on. */
  cancelAuthenticate(): void {
    this.deps.getProvider()?.cancelAuthenticate();
    this.cancelTrackedFlow();
    void this.deps.gate.maybeFirePendingRestart();
  }

  // ---- Single sign-on

  ssoBegin(region?: string): Promise<SsoBeginResult> {
    return this.withAuthOp(async (provider) => {
      const beginning = provider.ssoBegin(region).catch(explainInvalid(NO_SAFE_ADDRESS));
      const begun = await withDeadline(ANSWER_TIMEOUT_MS, beginning, BEGIN_UNANSWERED);
      this.cancelTrackedFlow();
      this.ssoFlow.track(begun.requestId, begun.expiresAt);
      return begun;
    });
  }

  /** Resolves only when the user has finished in the browser. */
  ssoAwait(requestId: string): Promise<SsoAwaitResult> {
    return this.withAuthOp(async (provider) => {
      this.ssoFlow.advance(requestId, 'awaited');
      const result = await provider.ssoAwait(requestId).catch(explainInvalid(NO_OUTCOME));
      if (result.status === 'authenticated') this.ssoSettleAuthenticated(requestId);
      else this.ssoFlow.advance(requestId, 'parked');
      return result;
    });
  }

  ssoSelectOrg(requestId: string, orgId: string): Promise<SsoSelectOrgResult> {
    return this.withAuthOp(async (provider) => {
      const result = await provider.ssoSelectOrg(requestId, orgId).catch((error: unknown) => {
        // After any other error the user can still choose again.
        if (error instanceof SsoError && error.code === 'SSO_REQUEST_NOT_FOUND') this.ssoFlow.clear(requestId);
        return explainInvalid(NO_OUTCOME)(error);
      });
      this.ssoSettleAuthenticated(requestId);
      return result;
    });
  }

  /** Never rejects. */
  async ssoCancel(requestId: string): Promise<void> {
    this.ssoFlow.clear(requestId);
    await this.deps.getProvider()?.ssoCancel(requestId);
    await this.deps.gate.maybeFirePendingRestart();
  }

  getSsoCredential(): Promise<SsoCredential> {
    return this.deps.onProvider((provider) => provider.getSsoCredential());
  }

  private cancelTrackedFlow(): void {
    const { requestId } = this.ssoFlow;
    if (requestId === undefined) return;
    this.ssoFlow.clear();
    void this.deps.getProvider()?.ssoCancel(requestId);
  }

  private ssoSettleAuthenticated(requestId: string): void {
    this.ssoFlow.clear(requestId);
    this.settle('authenticated');
  }

  // ---- Effects of a changed identity

  /**
   * `step` must record its outcome before it returns, because a deferred restart may run immediately afterwards. The
   * outcome decides whether a restart is necessary, and whether it must still wait.
   */
  private withAuthOp<T>(step: (provider: LocalSessionProvider) => Promise<T>): Promise<T> {
    return this.deps.onProvider((provider) => this.deps.gate.track('inFlightAuthOps', () => step(provider)));
  }

  private changeIdentity(
    status: SettledAuthStatus,
    step: (provider: LocalSessionProvider) => Promise<void>,
  ): Promise<void> {
    this.statusReadAttempt += 1;
    return this.withAuthOp(async (provider) => {
      await step(provider);
      this.settle(status);
    });
  }

  private settle(status: SettledAuthStatus): void {
    this.statusReadAttempt += 1;
    this.deps.invalidateDiscoverySessions();
    this.onAuthTransition(status);
    this.deps.onAuthenticationChanged?.();
  }

  private onAuthTransition(status: SettledAuthStatus): void {
    const previous = this.observedAuthStatus;
    if (status === previous) return log.info(`[acpHandler] auth transition ignored — status already ${status}`);
    if (this.deps.getProvider()) {
      log.info(`[acpHandler] auth transition ${previous} -> ${status} — ${RELOAD_SCHEDULED}`);
      this.deps.gate.setPendingRestart();
    } else {
      log.info(`[acpHandler] auth transition to ${status} — ${NOTHING_TO_RELOAD}`);
    }
    this.changeStatus(status);
  }

  private onAuthStatusObserved(status: SettledAuthStatus): void {
    const { gate } = this.deps;
    const previous = this.observedAuthStatus;
    if (status === previous) return;
    // A status read may notice a completed sign-in before the sign-in call returns. That call then sees no change and
    // schedules no restart, so the restart is scheduled here.
    const isSigningIn = status === 'authenticated' && gate.count('inFlightAuthOps') > 0;
    if (previous === 'unknown' && !isSigningIn) {
      log.info(`[acpHandler] auth status observed as ${status} — characterizes the existing connection`);
    } else if (!this.deps.getProvider()) {
      log.info(`[acpHandler] auth status observed as ${status} — ${NOTHING_TO_RELOAD}`);
    } else {
      log.info(`[acpHandler] auth status observed ${previous} -> ${status} — ${RELOAD_SCHEDULED}`);
      gate.setPendingRestart();
      if (status === 'authenticated') void gate.maybeFirePendingRestart();
    }
    this.changeStatus(status);
  }

  private changeStatus(status: SettledAuthStatus): void {
    this.observedAuthStatus = status;
    for (const listener of this.authStatusListeners) listener(status);
  }
}
