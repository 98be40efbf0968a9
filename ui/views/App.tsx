// The root component: runs what every screen needs, and chooses the screen.
import { lazy, Suspense, useDeferredValue, useEffect } from 'react';
import { useRepoEventInvalidation } from '@/ui/components/workspace/invalidateRepoCache';
import { startEventDispatcher } from '@/ui/foundation/eventDispatcher';
import { ipc } from '@/ui/foundation/ipc';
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
import { Topbar } from './shell/Topbar';
import { ViewSession } from './shell/ViewSession';
import { useUpdateEvents } from './updates/useUpdateEvents';

const OnboardingFlow = lazy(() =>
  import('./onboarding/OnboardingFlow').then(({ OnboardingFlow: component }) => ({ default: component })),
);

/** Fills the window with the first that applies: an error that blocks startup, onboarding, or the application. */
function RootScreen() {
  const { configValid, configError, configFile, launchError, resolvedCliPath } = useSessionConfigStore(
    (state) => state.configStatus,
  );
  const cliStatus = useSessionConfigStore((state) => state.cliStatus);
  const onboardingVisible = useFlowStepId() !== undefined;
  // Deferring the change keeps the application on screen while the onboarding's code loads.
  const showsOnboarding = useDeferredValue(onboardingVisible) && onboardingVisible;

  if (launchError?.reason === 'bundled-harness-missing')
    return <HarnessStartupError expectedPath={launchError.expectedPath} />;
  if (!configValid) return <InvalidConfig reason={configError} file={configFile} onRetry={() => location.reload()} />;
  if (cliStatus.state === 'failed') {
    return (
      <CliOnboarding resolvedCliPath={resolvedCliPath} reason={cliStatus.message} onRetry={() => location.reload()} />
    );
  }
  return <Suspense>{showsOnboarding ? <OnboardingFlow /> : <ApplicationScreen />}</Suspense>;
}

/** The minimum height leaves room above the composer for the agent's questions. */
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
  // This effect runs last, when all other parts of the page have subscribed.
  useEffect(() => void ipc.startEvents(), []);
  return (
    <>
      <ErrorBoundary>
        <RootScreen />
      </ErrorBoundary>
      <StatusRegion />
    </>
  );
}
