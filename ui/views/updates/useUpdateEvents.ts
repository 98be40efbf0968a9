// Passes the updater's events to the store and to the notices, whose code is loaded with the first event that needs it.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import { useUpdateStore } from '@/ui/foundation/stores/updateStore';
import type { UpdateNotices } from './updateNotices';

/** `App` calls this once. */
export function useUpdateEvents(): void {
  useEffect(() => {
    let notices: Promise<UpdateNotices> | undefined;
    const unsubscribe = ipc.onMessage((event) => {
      if (event.type !== 'updateStatus') return;
      const { state: before, applyEvent } = useUpdateStore.getState();
      applyEvent(event);
      // These statuses only remove notices, and there are none yet.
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
