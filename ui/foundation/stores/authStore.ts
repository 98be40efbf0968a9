// Whether the agent is signed in, and every sign-in that the user starts. Sign-ins and status reads are numbered: a
// reply counts only while its number is the current one.
import { create } from 'zustand';
import type { AuthMethodInfo, AuthStatus } from '@/shared/acp/results';
import { AUTH_METHOD_AGENT } from '@/shared/acp/vendor';
import type { Organization } from '@/shared/types/account';
import { errorMessage, isIpcError, loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { forEachSessionStreamStore } from '../session/sessionStores';

interface AuthData {
  /** "unknown" means that the agent could not say. It never counts as signed out. */
  status: AuthStatus;
  authMethods: readonly AuthMethodInfo[];
  ssoSupported: boolean;
  /** Why the agent ended before its status could be read. Signing in may fix that. */
  harnessStartupError?: string;
  /** Stays "pending" while the user chooses an organization. */
  loginPhase: 'idle' | 'pending' | 'error';
  loginError?: string;
  loginAttempt: number;
  statusReadAttempt: number;
  statusReadInFlight: boolean;
  /** Open while something needs the user to sign in. */
  authRequiredGate: boolean;
  /** True during the first seconds after a request to sign in has opened the gate. */
  gateJustOpened: boolean;
  ssoRequest?: { requestId: string };
  ssoOrgSelection?: { requestId: string; organizations: readonly Organization[] };
  ssoPickInFlight: boolean;
}

/** None of these rejects. */
interface AuthActions {
  refreshStatus(): Promise<void>;
  login(): Promise<void>;
  loginWithMethod(methodId: string): Promise<void>;
  cancelLogin(): void;
  ssoLogin(region?: string): Promise<void>;
  cancelSsoLogin(): void;
  ssoSelectOrg(orgId: string): Promise<void>;
  /** Call this after the operation `logout` has succeeded. */
  noteExplicitLogout(): void;
  handleAuthStatusChanged(status: AuthStatus): void;
  requestSignIn(): void;
  noteAuthRequiredFailure(): void;
}

/** Another sign-in is running or this one was cancelled, so there is nothing to tell the user. */
const SILENT_CODES: readonly string[] = ['AUTH_IN_PROGRESS', 'SSO_IN_PROGRESS', 'AUTH_ABORTED'];

const JUST_OPENED_MS = 5000;

const NO_SSO = { ssoRequest: undefined, ssoOrgSelection: undefined, ssoPickInFlight: false } as const;
const IDLE = { loginPhase: 'idle', loginError: undefined } as const;

/** What the status "authenticated" changes. Only a new sign-in resumes queued prompts; a status read never does. */
function settleAuthenticatedGate(previous: AuthStatus, gateOpen: boolean, isReRead: boolean) {
  const isRealLogin = previous !== 'authenticated';
  return { closeGate: gateOpen || isRealLogin, resume: isRealLogin && !isReRead };
}

const openInBrowser = (url: string) =>
  ipc.openUrl(url).catch((cause: unknown) => {
    throw new Error('Your browser could not be opened. Check that a default browser is set, then try again.', {
      cause,
    });
  });

function cancelAbandonedSsoFlow(requestId: string | undefined): void {
  if (!requestId) return;
  ipc
    .ssoCancel(requestId)
    .catch((error: unknown) => console.debug('ssoCancel best-effort failed', loggableError(error)));
}

const SIGN_IN_REFUSED =
  'The agent rejected your sign-in. Send your prompt again, or log out and back in under Settings → Account.';

/**
 * The agent says that it is signed in, but has refused a prompt. There is no sign-in step to explain why the prompt
 * came back, so this shows an error.
 */
function explainRefusals(): void {
  forEachSessionStreamStore((store) => {
    const { sessions, authReReadAuthenticated, applyEvent } = store.getState();
    const refused = Object.values(sessions).filter(({ authRequired }) => authRequired);
    // Must come first, because a session that waits for sign-in shows no errors.
    authReReadAuthenticated();
    for (const { sessionId } of refused)
      applyEvent({ type: 'error', sessionId, kind: 'bad_request', text: SIGN_IN_REFUSED });
  });
}

const resumeSessions = () => forEachSessionStreamStore((store) => store.getState().authLoginSucceeded());

export const useAuthStore = create<AuthData & AuthActions>()((set, get) => {
  let gateTimer: ReturnType<typeof setTimeout> | undefined;
  const voidReads = () => ({ statusReadAttempt: get().statusReadAttempt + 1, statusReadInFlight: false });
  const voidLogin = () => ({ loginAttempt: get().loginAttempt + 1 });

  /** Returns a function that tells whether the current attempt is still the latest. */
  function watchAttempt(): () => boolean {
    const attempt = get().loginAttempt;
    return () => get().loginAttempt === attempt;
  }

  function beginAttempt(): () => boolean {
    set({ ...voidLogin(), ...voidReads(), ...NO_SSO, loginPhase: 'pending', loginError: undefined });
    return watchAttempt();
  }

  function succeed(): void {
    set({
      ...IDLE,
      ...NO_SSO,
      ...voidReads(),
      status: 'authenticated',
      harnessStartupError: undefined,
      authRequiredGate: false,
    });
    // The reply comes as a `globalCapabilities` event. The available models depend on the account.
    ipc.getCapabilities().catch(() => {});
    resumeSessions();
  }

  function fail(error: unknown): void {
    if (isIpcError(error) && SILENT_CODES.includes(error.code)) set({ loginPhase: 'idle' });
    else set({ loginPhase: 'error', loginError: errorMessage(error) });
  }

  /** Ends any running sign-in, in the same update as `changes`. */
  function abandonLogin(changes?: Partial<AuthData>): void {
    const parked = get().ssoRequest;
    set({ ...voidLogin(), ...IDLE, ...NO_SSO, ...changes });
    cancelAbandonedSsoFlow(parked?.requestId);
  }

  return {
    status: 'unknown',
    authMethods: [],
    ssoSupported: false,
    loginPhase: 'idle',
    loginAttempt: 0,
    statusReadAttempt: 0,
    statusReadInFlight: false,
    authRequiredGate: false,
    gateJustOpened: false,
    ssoPickInFlight: false,

    async refreshStatus() {
      const attempt = get().statusReadAttempt + 1;
      set({ statusReadAttempt: attempt, statusReadInFlight: true });
      // If the read fails, the known status stays.
      const reply = await ipc.getAuthStatus().catch(() => undefined);
      if (get().statusReadAttempt !== attempt) return;
      if (!reply) return set({ statusReadInFlight: false });

      const { status, authMethods, ssoSupported, harnessStartupError } = reply;
      const gateOpen = get().authRequiredGate;
      const isUnchanged = get().status === 'authenticated' && get().loginPhase !== 'pending';
      const closeGate = status === 'authenticated' && settleAuthenticatedGate(get().status, gateOpen, true).closeGate;
      set({
        status,
        authMethods,
        ssoSupported,
        harnessStartupError,
        authRequiredGate: harnessStartupError !== undefined || (gateOpen && !closeGate),
        statusReadInFlight: false,
      });
      if (status !== 'authenticated') return;
      if (gateOpen && isUnchanged) explainRefusals();
      else forEachSessionStreamStore((store) => store.getState().authReReadAuthenticated());
    },

    login: () => get().loginWithMethod(AUTH_METHOD_AGENT),

    async loginWithMethod(methodId) {
      const { loginPhase, ssoRequest } = get();
      if (loginPhase === 'pending') return;
      const isCurrent = beginAttempt();
      cancelAbandonedSsoFlow(ssoRequest?.requestId);
      try {
        await ipc.authenticate(methodId);
        if (isCurrent()) succeed();
      } catch (error) {
        if (isCurrent()) fail(error);
      }
    },

    cancelLogin() {
      set({ ...voidLogin(), loginPhase: 'idle' });
      ipc.cancelAuthenticate().catch(() => {});
    },

    async ssoLogin(region) {
      if (get().loginPhase === 'pending') return;
      const isCurrent = beginAttempt();
      try {
        const { requestId, authorizeUrl } = await ipc.ssoBegin(region);
        if (!isCurrent()) return cancelAbandonedSsoFlow(requestId);
        set({ ssoRequest: { requestId } });
        await openInBrowser(authorizeUrl);
        if (!isCurrent()) return;
        const result = await ipc.ssoAwait(requestId);
        if (!isCurrent()) return;
        if (result.status === 'authenticated') succeed();
        else set({ ssoOrgSelection: { requestId, organizations: result.organizations } });
      } catch (error) {
        if (!isCurrent()) return;
        cancelAbandonedSsoFlow(get().ssoRequest?.requestId);
        set({ ssoRequest: undefined });
        fail(error);
      }
    },

    cancelSsoLogin: () => abandonLogin(),

    async ssoSelectOrg(orgId) {
      const { ssoOrgSelection, ssoPickInFlight } = get();
      if (!ssoOrgSelection || ssoPickInFlight) return;
      const isCurrent = watchAttempt();
      set({ ssoPickInFlight: true });
      try {
        await ipc.ssoSelectOrg(ssoOrgSelection.requestId, orgId);
        if (isCurrent()) succeed();
      } catch (error) {
        if (!isCurrent()) return;
        fail(error);
        set({ ssoPickInFlight: false });
      }
    },

    noteExplicitLogout: () => abandonLogin({ ...voidReads(), status: 'unauthenticated' }),

    handleAuthStatusChanged(status) {
      const { loginPhase, ssoRequest, ssoPickInFlight, authRequiredGate, status: previous } = get();
      if (loginPhase === 'pending') {
        // "authenticated" needs no handling here: the reply to the pending sign-in follows, and completes it.
        if (status === 'unauthenticated') get().noteExplicitLogout();
        return;
      }
      const settled =
        status === 'authenticated' ? settleAuthenticatedGate(previous, authRequiredGate, false) : undefined;
      set({
        status,
        ...voidReads(),
        ...(ssoPickInFlight && { ...voidLogin(), ssoPickInFlight: false }),
        ...(ssoRequest && { ...NO_SSO, ...IDLE }),
        ...(settled && { harnessStartupError: undefined }),
        ...(settled?.closeGate && { authRequiredGate: false }),
      });
      // If the user has just chosen an organization, the main process still needs this request to complete the sign-in.
      if (!ssoPickInFlight) cancelAbandonedSsoFlow(ssoRequest?.requestId);
      if (settled?.resume) resumeSessions();
    },

    requestSignIn() {
      if (!get().authRequiredGate) {
        set({ authRequiredGate: true, gateJustOpened: true });
        clearTimeout(gateTimer);
        gateTimer = setTimeout(() => set({ gateJustOpened: false }), JUST_OPENED_MS);
      }
      if (!get().statusReadInFlight) void get().refreshStatus();
    },

    noteAuthRequiredFailure: () => get().requestSignIn(),
  };
});
