// The screen for signing in and for the onboarding: a centred column with the current step.
import { ArrowRight, Files } from 'lucide-react';
import { lazy, type ReactNode, useDeferredValue, useEffect, useRef, useState } from 'react';
import { useAuthStore } from '@/ui/foundation/stores/authStore';
import type { ImportPhase } from '@/ui/settings/import/useImportFlow';
import { Logo } from '../shell/Logo';
import { type OnboardingStep, useFlowStepId, useOnboardingStore } from './onboardingStore';
import { PreferencesStep } from './PreferencesStep';
import { SignInStep } from './SignInStep';

const ImportStep = lazy(() => import('@/ui/settings/import/ImportStep').then((all) => ({ default: all.ImportStep })));

interface StepCopy {
  title: string;
  description?: string;
}

const STEP_COPY: Record<OnboardingStep, StepCopy> = {
  'sign-in': { title: 'Sign in to Vexel', description: "You'll be redirected to your browser to continue." },
  import: { title: 'Import data from other AI apps', description: 'Bring over your skills and MCP servers' },
  preferences: { title: 'Make it feel like home' },
};

const IMPORT_COPY: Partial<Record<ImportPhase, StepCopy>> = {
  discovering: {
    title: 'Import data from other AI apps',
    description: 'Checking your computer for setups from your other AI coding tools…',
  },
  selecting: { title: 'Select items to import' },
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

interface FlowHeroProps {
  copy: StepCopy;
  /** Shown before the badge. It is purely decorative, so screen readers skip it. */
  decoration?: ReactNode;
  children: ReactNode;
}

function FlowHero({ copy: { title, description }, decoration, children }: FlowHeroProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  // If the button that led here has disappeared, the focus is lost. Focus the heading, so that screen readers read it.
  useEffect(() => {
    if (document.activeElement === document.body) heading.current?.focus();
  }, [title]);
  return (
    <div className="m-auto flex w-full max-w-lg animate-rise-in flex-col items-center">
      <div aria-hidden={decoration !== undefined} className="flex items-center gap-3 text-muted-foreground">
        {decoration}
        <div className="grid size-14 place-items-center rounded-xl border bg-raised shadow-md low:size-11">
          <Logo className="size-7 low:size-6" />
        </div>
      </div>
      <h1
        ref={heading}
        tabIndex={-1}
        className="mt-6 text-center text-2xl font-semibold tracking-tight outline-none low:mt-4"
      >
        {title}
      </h1>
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

function Import({ onDone }: { onDone: () => void }) {
  const [phase, setPhase] = useState<ImportPhase>('discovering');
  const decoration = (
    <>
      <Files className="size-8 stroke-[1.5] low:size-6" />
      <ArrowRight />
    </>
  );
  return (
    <FlowHero copy={IMPORT_COPY[phase] ?? STEP_COPY.import} decoration={decoration}>
      <div className="mt-8 w-full low:mt-4">
        <ImportStep onComplete={onDone} onPhaseChange={setPhase} />
      </div>
    </FlowHero>
  );
}

export function OnboardingFlow() {
  const entryStep = useFlowStepId();
  // If the user has to sign in again in the meantime, the import isn't offered a second time.
  const [hasImported, setHasImported] = useState(false);
  // Deferring the change keeps a step on screen until the next one's code is loaded.
  const step = useDeferredValue(entryStep === 'import' && hasImported ? 'preferences' : entryStep);
  const markSeen = useOnboardingStore((state) => state.markSeen);
  return (
    <main className="flex h-screen flex-col bg-background bg-radial-[60%_45%_at_50%_0%] from-accent-soft to-transparent text-foreground">
      <div className="app-drag h-12 shrink-0 low:h-8" />
      <div className="flex min-h-0 flex-1 overflow-y-auto px-8 pb-12 low:pb-4">
        {step === 'sign-in' && <SignIn />}
        {step === 'import' && <Import onDone={() => setHasImported(true)} />}
        {step === 'preferences' && (
          <FlowHero copy={STEP_COPY.preferences}>
            <PreferencesStep onDone={markSeen} />
          </FlowHero>
        )}
      </div>
    </main>
  );
}
