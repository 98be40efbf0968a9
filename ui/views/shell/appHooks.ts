// What runs as long as the page, whatever screen it shows. `App` calls each of these once.
import { useEffect } from 'react';
import type { MainEvent } from '@/bridge/events';
import { isAppMode } from '@/shared/types/session';
import { withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAuthStore } from '@/ui/foundation/stores/authStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { useMainEvents } from '@/ui/foundation/useMainEvents';
import { VISIBLE_APP_MODES } from './appModes';

function passAuthStatus(event: MainEvent): void {
  if (event.type === 'authStatusChanged') useAuthStore.getState().handleAuthStatusChanged(event.status);
}

/** Follows the sign-in, also one that was changed outside while the window was in the background. */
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
    let told = false;
    const unsubscribe = ipc.onMessage((event) => {
      if (event.type !== 'appearanceChanged') return;
      told = true;
      setSystemAppearance(event.appearance);
    });
    // What was pushed meanwhile is newer than the reply.
    ipc.getAppearance().then(
      (appearance) => !told && setSystemAppearance(appearance),
      () => {},
    );
    return () => {
      told = true;
      unsubscribe();
    };
  }, []);
}

/** The buttons that the system draws over the top bar take the page's theme. */
export function useOverlayThemeSync(): void {
  const resolvedTheme = useUiStore((state) => state.resolvedTheme);
  useEffect(() => {
    ipc.setWindowOverlayTheme(resolvedTheme).catch(() => {});
  }, [resolvedTheme]);
}

/** Starts in the mode that the user prefers, unless one was picked before the configuration came. */
export function useDefaultAppMode(): void {
  useEffect(() => {
    let gone = false;
    ipc.getConfig().then(
      ({ preferences }) => {
        const mode = preferences?.general?.defaultMode;
        const { activeAppMode, setActiveAppMode } = useUiStore.getState();
        if (!gone && isAppMode(mode) && VISIBLE_APP_MODES.includes(mode) && activeAppMode === 'chat')
          setActiveAppMode(mode);
      },
      (error: unknown) => console.error('[useDefaultAppMode]', withoutWords(error)),
    );
    return () => {
      gone = true;
    };
  }, []);
}
