// Takes what the updater tells into its store, and to the notices, which are loaded with the first that is due.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import { useUpdateStore } from '@/ui/foundation/stores/updateStore';
import type { UpdateNotices } from './updateNotices';

/** `App` calls it once. */
export function useUpdateEvents(): void {
  useEffect(() => {
    let notices: Promise<UpdateNotices> | undefined;
    const unsubscribe = ipc.onMessage((event) => {
      if (event.type !== 'updateStatus') return;
      const { state: before, applyEvent } = useUpdateStore.getState();
      applyEvent(event);
      // These only take notices away.
      if (!notices && (event.status === 'idle' || event.status === 'checking')) return;
      notices ??= import('./updateNotices').then(({ startUpdateNotices }) => startUpdateNotices());
      notices.then(
        ({ follow }) => follow(event, before.status),
        (error: unknown) => console.error('[useUpdateEvents]', error),
      );
    });
    return () => {
      unsubscribe();
      notices?.then(({ stop }) => stop()).catch(() => {});
    };
  }, []);
}
