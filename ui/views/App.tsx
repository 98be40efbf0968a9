// The root of the page: what runs on every screen, and the choice of the screen.
import { lazy, Suspense, useDeferredValue, useEffect } from 'react';
import { useRepoEventInvalidation } from '@/ui/components/workspace/invalidateRepoCache';
import { startEventDispatcher } from '@/ui/foundation/eventDispatcher';
import { Snackbar } from '@/ui/foundation/kit/Snackbar';
import { StatusRegion } from '@/ui/foundation/kit/StatusRegion';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useAppAnalyticsAutoCapturing } from '@/ui/foundation/telemetry/capture/appCapture';
import { Lightbox } from './lightbox/Lightbox';
import { useFlowStepId, useOnboardingStore } from './onboarding/onboardingStore';
import { SessionSearchOverlay } from './search/SessionSearchOverlay';
import { useAppearanceSync, useAuthEvents, useDefaultAppMode, useOverlayThemeSync } from './shell/appHooks';
import { CliOnboarding } from './shell/CliOnboarding';
import { ErrorBoundary } from './shell/ErrorBoundary';
import { ExternalFileOpenDialog } from './shell/ExternalFileOpenDialog';
import { HarnessStartupError } from './shell/HarnessStartupError';
import { InvalidConfig } from './shell/InvalidConfig';
import { reloadPage } from './shell/reloadPage';
import { Topbar } from './shell/Topbar';
import { ViewSession } from './shell/ViewSession';
import { useUpdateEvents } from './updates/useUpdateEvents';

const OnboardingFlow = lazy(() =>
  import('./onboarding/OnboardingFlow').then(({ OnboardingFlow: component }) => ({ default: component })),
);

/** The screen that fills the window: first what is broken, then signing in and the first run, then the application. */
function RootScreen() {
  const { configValid, configError, configFile, launchError, resolvedCliPath } = useSessionConfigStore(
    (state) => state.configStatus,
  );
  const cliStatus = useSessionConfigStore((state) => state.cliStatus);
  const onboardingVisible = useFlowStepId() !== undefined;
  // Deferred, the application stays on the screen while the onboarding's code is loaded.
  const showsOnboarding = useDeferredValue(onboardingVisible) && onboardingVisible;

  if (launchError?.reason === 'bundled-harness-missing')
    return <HarnessStartupError expectedPath={launchError.expectedPath} />;
  if (!configValid) return <InvalidConfig reason={configError} file={configFile} onRetry={reloadPage} />;
  if (cliStatus.state === 'failed') {
    return <CliOnboarding resolvedCliPath={resolvedCliPath} reason={cliStatus.message} onRetry={reloadPage} />;
  }
  return <Suspense>{showsOnboarding ? <OnboardingFlow /> : <ApplicationScreen />}</Suspense>;
}

/** With less height, the agent's questions would have no room above the composer. */
function ApplicationScreen() {
  useAppAnalyticsAutoCapturing();
  return (
    <div className="relative flex h-full min-h-95 flex-col overflow-clip bg-background text-foreground">
      <Topbar />
      <ViewSession />
      <Snackbar />
      <ExternalFileOpenDialog />
      <Lightbox />
      <SessionSearchOverlay />
    </div>
  );
}

export function App() {
  useAuthEvents();
  useUpdateEvents();
  useEffect(() => startEventDispatcher(), []);
  useAppearanceSync();
  useOverlayThemeSync();
  useRepoEventInvalidation();
  useDefaultAppMode();
  useEffect(() => void useOnboardingStore.getState().refreshFlag(), []);
  return (
    <>
      <ErrorBoundary>
        <RootScreen />
      </ErrorBoundary>
      <StatusRegion />
    </>
  );
}
