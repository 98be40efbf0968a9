// Whether the onboarding has been seen, and from that and the sign-in, whether it fills the window and at which step.
import { create } from 'zustand';
import { withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAuthStore } from '@/ui/foundation/stores/authStore';

export type OnboardingStep = 'sign-in' | 'import' | 'preferences';

interface OnboardingState {
  flagStatus: 'loading' | 'ready';
  /** Never goes back to false. */
  seen: boolean;
  /** The sign-in step was shown: the flow stays until the flag is known, so that the application doesn't flash by. */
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
    // A flag that can't be read counts as not seen.
    const flag = await ipc.getOnboardingFlag().catch(() => undefined);
    set({ ...SETTLED, seen: get().seen || typeof flag?.seenAt === 'string' });
  },
  noteFlowActive: () => set({ activeFlow: true }),
  markSeen() {
    if (get().seen) return;
    set({ ...SETTLED, seen: true });
    ipc.setOnboardingFlag().catch((error: unknown) => console.error('[onboardingStore]', withoutWords(error)));
  },
}));

type AuthState = ReturnType<typeof useAuthStore.getState>;

const requiresSignIn = ({ status, authRequiredGate, harnessStartupError }: AuthState): boolean =>
  status === 'unauthenticated' || authRequiredGate || harnessStartupError !== undefined;

/** A read may find a sign-in from outside while the user's own still waits, and only this step can cancel that one. */
const isSigningIn = ({ loginPhase, ssoRequest }: AuthState): boolean => loginPhase === 'pending' || !!ssoRequest;

/** Where the flow begins. Nothing while the application is to be shown, as it is while the status is "unknown". */
export function useFlowStepId(): Exclude<OnboardingStep, 'preferences'> | undefined {
  const needsSignIn = useAuthStore((state) => requiresSignIn(state) || isSigningIn(state));
  const isSignedIn = useAuthStore(({ status }) => status === 'authenticated');
  const isDue = useOnboardingStore(({ flagStatus, seen, activeFlow }) => (flagStatus === 'ready' ? !seen : activeFlow));
  if (needsSignIn) return 'sign-in';
  return isSignedIn && isDue ? 'import' : undefined;
}
