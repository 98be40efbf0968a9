// Follows the sign-in status that the agent reports while the "Account" section is shown, and logs out.
import { useCallback, useEffect, useRef, useState } from 'react';
import type { AuthStatus } from '@/shared/acp/results';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useAuthStore } from '@/ui/foundation/stores/authStore';

export function useAuthStatus() {
  const [status, setStatus] = useState<AuthStatus>();
  const [loggingOut, setLoggingOut] = useState(false);
  const [logoutError, setLogoutError] = useState<string>();
  const reads = useRef({ running: false, wanted: false, logoutConfirmed: false });

  /** Sends one request at a time. All calls in the meantime are combined into a single further request. */
  const refresh = useCallback(async () => {
    const own = reads.current;
    own.wanted = true;
    if (own.running) return;
    own.running = true;
    while (own.wanted) {
      own.wanted = false;
      try {
        setStatus((await ipc.getAuthStatus()).status);
        own.logoutConfirmed = false;
      } catch (error) {
        console.error('[useAuthStatus] failed to load auth status', loggableError(error));
        if (!own.logoutConfirmed) setStatus('unknown');
      }
    }
    own.running = false;
  }, []);

  useEffect(() => {
    const read = () => void refresh();
    const unsubscribe = ipc.onMessage(({ type }) => {
      if (type === 'authStatusChanged') read();
    });
    window.addEventListener('focus', read);
    read();
    return () => {
      unsubscribe();
      window.removeEventListener('focus', read);
    };
  }, [refresh]);

  /** Returns whether the logout succeeded. */
  async function logout(): Promise<boolean> {
    setLoggingOut(true);
    setLogoutError(undefined);
    try {
      await ipc.logout();
      reads.current.logoutConfirmed = true;
      setStatus('unauthenticated');
      useAuthStore.getState().noteExplicitLogout();
      void refresh();
      return true;
    } catch (error) {
      console.error('[useAuthStatus] logout failed', loggableError(error));
      setLogoutError((error instanceof Error && error.message) || 'Log out failed.');
      return false;
    } finally {
      setLoggingOut(false);
    }
  }

  const clearLogoutError = () => setLogoutError(undefined);

  return {
    status: status ?? 'unknown',
    answered: status !== undefined,
    refresh,
    loggingOut,
    logoutError,
    clearLogoutError,
    logout,
  };
}
