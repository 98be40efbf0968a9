// Hooks that run for the whole life of the page, on every screen. `App` calls each of them once.
import { useEffect } from 'react';
import type { MainEvent } from '@/bridge/events';
import { resolveDefaultMode } from '@/ui/foundation/configDefaults';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAuthStore } from '@/ui/foundation/stores/authStore';
import { chosenAppMode, useUiStore } from '@/ui/foundation/stores/uiStore';
import { useMainEvents } from '@/ui/foundation/useMainEvents';

function passAuthStatus(event: MainEvent): void {
  if (event.type === 'authStatusChanged') useAuthStore.getState().handleAuthStatusChanged(event.status);
}

/** Follows the sign-in status, even if another program changed it while the window was in the background. */
export function useAuthEvents(): void {
  useMainEvents(passAuthStatus);
  useEffect(() => {
    const refresh = () => void useAuthStore.getState().refreshStatus();
    refresh();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, []);
}

/** Follows the operating system's light or dark appearance. */
export function useAppearanceSync(): void {
  useEffect(() => {
    const { setSystemAppearance } = useUiStore.getState();
    let isOutdated = false;
    const unsubscribe = ipc.onMessage((event) => {
      if (event.type !== 'appearanceChanged') return;
      isOutdated = true;
      setSystemAppearance(event.appearance);
    });
    // An appearance that was pushed in the meantime is newer than this reply.
    ipc.getAppearance().then(
      (appearance) => !isOutdated && setSystemAppearance(appearance),
      () => {},
    );
    return () => {
      isOutdated = true;
      unsubscribe();
    };
  }, []);
}

/** Applies the page's theme to the window buttons that the system draws over the top bar. */
export function useOverlayThemeSync(): void {
  const resolvedTheme = useUiStore((state) => state.resolvedTheme);
  useEffect(() => {
    ipc.setWindowOverlayTheme(resolvedTheme).catch(() => {});
  }, [resolvedTheme]);
}

/** Starts in the user's preferred mode, unless the user chose one before the configuration was loaded. */
export function useDefaultAppMode(): void {
  useEffect(() => {
    let gone = false;
    ipc.getConfig().then(
      (config) => {
        if (!gone && !chosenAppMode()) useUiStore.getState().setActiveAppMode(resolveDefaultMode(config));
      },
      (error: unknown) => console.error('[useDefaultAppMode]', loggableError(error)),
    );
    return () => {
      gone = true;
    };
  }, []);
}
