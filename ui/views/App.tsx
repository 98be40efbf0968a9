// The root of the page: what runs on every screen, and the choice of the screen.
import { useEffect } from 'react';
import { startEventDispatcher } from '@/ui/foundation/eventDispatcher';
import { Snackbar } from '@/ui/foundation/kit/Snackbar';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useAppearanceSync, useAuthEvents, useDefaultAppMode, useOverlayThemeSync } from './shell/appHooks';
import { CliOnboarding } from './shell/CliOnboarding';
import { ErrorBoundary } from './shell/ErrorBoundary';
import { HarnessStartupError } from './shell/HarnessStartupError';
import { InvalidConfig } from './shell/InvalidConfig';
import { reloadPage } from './shell/reloadPage';
import { Topbar } from './shell/Topbar';
import { ViewSession } from './shell/ViewSession';

/** The screen that fills the window: first what is broken, then the application. */
function RootScreen() {
  const { configValid, configError, launchError, resolvedCliPath } = useSessionConfigStore(
    (state) => state.configStatus,
  );
  const cliStatus = useSessionConfigStore((state) => state.cliStatus);

  if (launchError?.reason === 'bundled-harness-missing')
    return <HarnessStartupError expectedPath={launchError.expectedPath} />;
  if (!configValid) return <InvalidConfig reason={configError} onRetry={reloadPage} />;
  if (cliStatus.state === 'failed') {
    return <CliOnboarding resolvedCliPath={resolvedCliPath} reason={cliStatus.message} onRetry={reloadPage} />;
  }
  return <ApplicationScreen />;
}

function ApplicationScreen() {
  return (
    <div className="flex h-screen flex-col bg-background text-foreground">
      <Topbar />
      <ViewSession />
      <Snackbar />
    </div>
  );
}

export function App() {
  useAuthEvents();
  useEffect(() => startEventDispatcher(), []);
  useAppearanceSync();
  useOverlayThemeSync();
  useDefaultAppMode();
  return (
    <ErrorBoundary>
      <RootScreen />
    </ErrorBoundary>
  );
}
