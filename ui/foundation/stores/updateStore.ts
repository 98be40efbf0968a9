// What the updater told last, and what is to be remembered of what it told before.
import { create } from 'zustand';
import type { UpdateStatus } from '@/shared/types/updates';
import { ipc } from '../ipc';

export type UpdateFailure = Pick<UpdateStatus, 'reason' | 'version'>;

interface UpdateState {
  state: UpdateStatus;
  /** The version whose download the user stopped: it does not begin again by itself. */
  lastCancelledVersion: string | null;
  /** An update that was downloaded and did not install, for as long as no other one is on its way. */
  installFailure: UpdateFailure | null;
}

interface UpdateActions {
  applyEvent(event: UpdateStatus): void;
  reset(): void;
}

const INITIAL_UPDATE_STATE: UpdateState = {
  state: { status: 'idle', source: 'launch' },
  lastCancelledVersion: null,
  installFailure: null,
};

/** The version that is to be installed, or has just been. */
export const resolvePendingVersion = ({ status, version }: UpdateStatus): string | undefined =>
  ['available', 'downloading', 'downloaded', 'updated'].includes(status) ? version : undefined;

function resolveInstallFailure(previous: UpdateFailure | null, event: UpdateStatus): UpdateFailure | null {
  const { status, reason, version } = event;
  if (status === 'error') return reason === 'installFailed' ? { reason, version } : null;
  if (status === 'updated') return null;
  const pending = resolvePendingVersion(event);
  return pending && pending !== previous?.version ? null : previous;
}

function resolveCancelledVersion({ state, lastCancelledVersion }: UpdateState, event: UpdateStatus): string | null {
  if (event.status === 'downloading' || event.status === 'downloaded') return null;
  const wasCancelled = event.status === 'available' && state.status === 'downloading';
  return wasCancelled ? (event.version ?? null) : lastCancelledVersion;
}

/** Fed by `useUpdateEvents` alone. */
export const useUpdateStore = create<UpdateState & UpdateActions>()((set) => ({
  ...INITIAL_UPDATE_STATE,
  applyEvent: (event) =>
    set((before) => ({
      state: event,
      lastCancelledVersion: resolveCancelledVersion(before, event),
      installFailure: resolveInstallFailure(before.installFailure, event),
    })),
  reset: () => set(INITIAL_UPDATE_STATE),
}));

/** In whole percent. */
export const downloadPercent = ({ downloadProgress = 0 }: UpdateStatus): number => Math.round(downloadProgress);

type UpdateOperation = 'checkForUpdates' | 'downloadUpdate' | 'cancelUpdateDownload' | 'installUpdate';

/** Settles when the updater has done it. What fails is told by an event. */
export const askUpdater = (operation: UpdateOperation): Promise<void> => ipc[operation]().catch(() => {});
