// What the updater told last, and what is to be remembered of what it told before.
import { create } from 'zustand';
import type { UpdateStatus } from '@/shared/types/updates';
import { ipc } from '../ipc';

export type UpdateFailure = Pick<UpdateStatus, 'reason' | 'version'>;

interface UpdateState {
  state: UpdateStatus;
  /** An update that was downloaded and did not install, for as long as no other one is on its way. */
  installFailure: UpdateFailure | null;
}

interface UpdateActions {
  applyEvent(event: UpdateStatus): void;
  reset(): void;
}

const INITIAL_UPDATE_STATE: UpdateState = {
  state: { status: 'idle', source: 'launch' },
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

/** Fed by `useUpdateEvents` alone. */
export const useUpdateStore = create<UpdateState & UpdateActions>()((set) => ({
  ...INITIAL_UPDATE_STATE,
  applyEvent: (event) =>
    set((before) => ({
      state: event,
      installFailure: resolveInstallFailure(before.installFailure, event),
    })),
  reset: () => set(INITIAL_UPDATE_STATE),
}));

/** In whole percent. */
export const downloadPercent = ({ downloadProgress = 0 }: UpdateStatus): number => Math.round(downloadProgress);

type UpdateOperation = 'checkForUpdates' | 'downloadUpdate' | 'cancelUpdateDownload' | 'installUpdate';

/** Settles when the updater has done it. What fails is told by an event. */
export const askUpdater = (operation: UpdateOperation): Promise<void> => ipc[operation]().catch(() => {});
