// Whether the user has seen the onboarding, and which step of it to show, if any.
import { create } from 'zustand';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAuthStore } from '@/ui/foundation/stores/authStore';

export type OnboardingStep = 'sign-in' | 'import' | 'preferences';

interface OnboardingState {
  flagStatus: 'loading' | 'ready';
  /** Never changes back to false. */
  seen: boolean;
  /**
   * True once the sign-in step was shown. The flow then stays on screen until it is known whether the user has seen the
   * onboarding, so that the application doesn't appear for a moment.
   */
  activeFlow: boolean;
  refreshFlag(): Promise<void>;
  noteFlowActive(): void;
  markSeen(): void;
}

const SETTLED = { flagStatus: 'ready', activeFlow: false } as const;

export const useOnboardingStore = create<OnboardingState>()((set, get) => ({
  flagStatus: 'loading',
  seen: false,
  activeFlow: false,

  async refreshFlag() {
    // If the flag can't be read, assume that the user hasn't seen the onboarding.
    const flag = await ipc.getOnboardingFlag().catch(() => undefined);
    set({ ...SETTLED, seen: get().seen || typeof flag?.seenAt === 'string' });
  },
  noteFlowActive: () => set({ activeFlow: true }),
  markSeen() {
    if (get().seen) return;
    set({ ...SETTLED, seen: true });
    ipc.setOnboardingFlag().catch((error: unknown) => console.error('[onboardingStore]', loggableError(error)));
  },
}));

type AuthState = ReturnType<typeof useAuthStore.getState>;

/**
 * The agent may have refused only one prompt, which must not interrupt what the user is doing elsewhere. So if the user
 * counts as signed in, the gate has no effect until the status has been read again. The agent may never answer, so this
 * takes a few seconds at most.
 */
function requiresSignIn(state: AuthState): boolean {
  const { status, authRequiredGate, gateJustOpened, statusReadInFlight, harnessStartupError } = state;
  const isBeingChecked = status === 'authenticated' && statusReadInFlight && gateJustOpened;
  return status === 'unauthenticated' || (authRequiredGate && !isBeingChecked) || harnessStartupError !== undefined;
}

/** If the user signs in elsewhere while a sign-in is running here, only this step can cancel the running one. */
const isSigningIn = ({ loginPhase, ssoRequest }: AuthState): boolean => loginPhase === 'pending' || !!ssoRequest;

/** Returns the flow's first step, or undefined if the application is shown, as it is while the status is "unknown". */
export function useFlowStepId(): Exclude<OnboardingStep, 'preferences'> | undefined {
  const needsSignIn = useAuthStore((state) => requiresSignIn(state) || isSigningIn(state));
  const isSignedIn = useAuthStore(({ status }) => status === 'authenticated');
  const isDue = useOnboardingStore(({ flagStatus, seen, activeFlow }) => (flagStatus === 'ready' ? !seen : activeFlow));
  if (needsSignIn) return 'sign-in';
  return isSignedIn && isDue ? 'import' : undefined;
}
