// The screen of signing in and of the first run: one centred column with the current step.
import { type ReactNode, useEffect } from 'react';
import { useAuthStore } from '@/ui/foundation/stores/authStore';
import { Logo } from '../shell/Logo';
import { type OnboardingStep, useFlowStepId, useOnboardingStore } from './onboardingStore';
import { PreferencesStep } from './PreferencesStep';
import { SignInStep } from './SignInStep';

interface StepCopy {
  title: string;
  description?: string;
}

const STEP_COPY: Record<OnboardingStep, StepCopy> = {
  'sign-in': { title: 'Sign in to Vexel', description: "You'll be redirected to your browser to continue." },
  preferences: { title: 'Make it feel like home' },
};

function resolveSignInCopy(harnessStartupError: string | undefined, orgSelectionRequired: boolean): StepCopy {
  if (harnessStartupError) {
    return {
      title: 'Sign in to recover Vexel',
      description: 'The Vexel engine failed to start. Try signing in again, or restart the app.',
    };
  }
  const copy = STEP_COPY['sign-in'];
  return orgSelectionRequired ? { ...copy, description: 'Select your organization to continue.' } : copy;
}

function FlowHero({ copy: { title, description }, children }: { copy: StepCopy; children: ReactNode }) {
  return (
    <div className="m-auto flex w-full max-w-lg animate-rise-in flex-col items-center">
      <div className="grid size-14 place-items-center rounded-xl border bg-raised shadow-md low:size-11">
        <Logo className="size-7 low:size-6" />
      </div>
      <h1 className="mt-6 text-center text-2xl font-semibold tracking-tight low:mt-4">{title}</h1>
      {description && <p className="mt-2 text-center text-base text-balance text-muted-foreground">{description}</p>}
      {children}
    </div>
  );
}

function SignIn() {
  const harnessStartupError = useAuthStore((state) => state.harnessStartupError);
  const orgSelectionRequired = useAuthStore((state) => state.ssoOrgSelection !== undefined);
  useEffect(() => useOnboardingStore.getState().noteFlowActive(), []);
  return (
    <FlowHero copy={resolveSignInCopy(harnessStartupError, orgSelectionRequired)}>
      {harnessStartupError && (
        <p className="mt-4 max-h-32 max-w-full overflow-y-auto rounded-md bg-code px-3 py-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap text-muted-foreground">
          {harnessStartupError}
        </p>
      )}
      <SignInStep />
    </FlowHero>
  );
}

export function OnboardingFlow() {
  const step = useFlowStepId();
  const markSeen = useOnboardingStore((state) => state.markSeen);
  return (
    <main className="flex h-screen flex-col bg-background bg-radial-[60%_45%_at_50%_0%] from-accent-soft to-transparent text-foreground">
      <div className="app-drag h-12 shrink-0 low:h-8" />
      <div className="flex min-h-0 flex-1 overflow-y-auto px-8 pb-12 low:pb-4">
        {step === 'sign-in' && <SignIn />}
        {step === 'preferences' && (
          <FlowHero copy={STEP_COPY.preferences}>
            <PreferencesStep onDone={markSeen} />
          </FlowHero>
        )}
      </div>
    </main>
  );
}
