// Decides which notice about an update to show. A new notice replaces the previous one. While the settings show their
// section about updates, there are no notices, because the section has the same information.
import type { ReactElement } from 'react';
import { toast } from 'sonner';
import { resolveUpdateSettings } from '@/shared/constants/preferences';
import type { UpdateStatus } from '@/shared/types/updates';
import { ipc } from '@/ui/foundation/ipc';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { useUpdateStore } from '@/ui/foundation/stores/updateStore';
import { moveApplication, type MoveState } from '@/ui/settings/updates/moveApplication';
import { UpdateToastCard } from './UpdateToastCard';

/**
 * Each place shows one notice. A failed installation has its own place, so that the next check doesn't remove the
 * notice about it.
 */
const PLACES = ['lifecycle', 'updated', 'installFailed'] as const;
type Place = (typeof PLACES)[number];

const UPDATED_DURATION = 8000;

export interface UpdateNotices {
  /** Handles a new status. `before` is the previous one. */
  follow(event: UpdateStatus, before: UpdateStatus['status']): void;
  stop(): void;
}

function updatesSectionVisible(): boolean {
  const { open, section } = useSettingsStore.getState();
  return open && section === 'updates';
}

/**
 * The id of the card in each place. A new status updates that card. Once the card has been dismissed, the next one
 * needs a new id, because it would otherwise disappear with the old one.
 */
const shown = new Map<Place, string | number>();

function dismiss(...places: readonly Place[]): void {
  for (const place of places) {
    const id = shown.get(place);
    if (id === undefined) continue;
    shown.delete(place);
    toast.dismiss(id);
  }
}

function showUpdateToast(card: ReactElement, place: Place, { duration = Infinity, dismissible = true } = {}): void {
  if (place === 'lifecycle') dismiss('installFailed');
  if (place === 'installFailed') dismiss('lifecycle');
  const onDismiss = () => shown.delete(place);
  shown.set(
    place,
    toast.custom(() => card, { id: shown.get(place), duration, dismissible, onDismiss }),
  );
}

function showFailure(event: UpdateStatus, moveState: MoveState = 'idle'): void {
  const place = event.reason === 'installFailed' ? 'installFailed' : 'lifecycle';
  async function move(): Promise<void> {
    showFailure(event, 'moving');
    const outcome = await moveApplication();
    if (!updatesSectionVisible()) showFailure(event, outcome);
  }
  showUpdateToast(
    <UpdateToastCard event={event} moveState={moveState} onMove={() => void move()} onClose={() => dismiss(place)} />,
    place,
  );
}

/** Resolves once it is known whether updates are downloaded automatically. If so, no notice asks for a download. */
export async function startUpdateNotices(): Promise<UpdateNotices> {
  let autoDownload = false;
  let offeredVersion: string | undefined;
  let progressClosed = false;

  async function readAutoDownload(): Promise<void> {
    try {
      ({ autoDownload } = resolveUpdateSettings(await ipc.getConfig()));
    } catch (error) {
      console.error('[useUpdateEvents]', error);
    }
    const { status } = useUpdateStore.getState().state;
    if (autoDownload && (status === 'available' || status === 'downloading')) dismiss('lifecycle');
  }

  function follow(event: UpdateStatus, before: UpdateStatus['status']): void {
    if (event.status !== 'downloading') progressClosed = false;
    if (updatesSectionVisible()) return;
    const show = (place: Place, options?: { duration?: number; dismissible?: boolean }, onClose = () => {}) =>
      showUpdateToast(<UpdateToastCard event={event} onClose={() => (onClose(), dismiss(place))} />, place, options);

    switch (event.status) {
      case 'idle':
      case 'checking':
        if (event.source !== 'periodic') dismiss('lifecycle');
        return;
      case 'available':
        // Offer each version once, and again if the user has stopped its download.
        if (autoDownload || (event.version === offeredVersion && before !== 'downloading')) return;
        offeredVersion = event.version;
        return show('lifecycle');
      case 'downloading':
        if (autoDownload || progressClosed) return;
        return show('lifecycle', { dismissible: false }, () => (progressClosed = true));
      case 'downloaded':
        return show('lifecycle');
      case 'updated':
        return show('updated', { duration: UPDATED_DURATION });
      case 'error':
        if (event.source !== 'periodic') showFailure(event);
    }
  }

  const unsubscribes = [
    ipc.onMessage((event) => {
      if (event.type === 'configChanged') void readAutoDownload();
    }),
    useSettingsStore.subscribe(() => {
      if (updatesSectionVisible()) dismiss(...PLACES);
    }),
    useUpdateStore.subscribe((now, before) => {
      if (before.installFailure && !now.installFailure) dismiss('installFailed');
    }),
  ];
  await readAutoDownload();
  return { follow, stop: () => unsubscribes.forEach((unsubscribe) => unsubscribe()) };
}
