// The updater's latest report, and what has to be remembered from earlier ones.
import { create } from 'zustand';
import type { UpdateStatus } from '@/shared/types/updates';
import { ipc } from '../ipc';
import { useChatStore, useCodeSessionStore, useDesignSessionStore } from '../session/sessionStore';
import { useSessionDataStore } from './sessionDataStore';

export type UpdateFailure = Pick<UpdateStatus, 'reason' | 'version'>;

interface UpdateState {
  state: UpdateStatus;
  /**
   * An update that was downloaded but failed to install. It is kept until another update is on its way, or until
   * the updater reports a different failure.
   */
  installFailure: UpdateFailure | null;
  /** The agent is working, so the user has to confirm the restart. */
  isRestartAsked: boolean;
}

interface UpdateActions {
  applyEvent(event: UpdateStatus): void;
  reset(): void;
}

const INITIAL_UPDATE_STATE: UpdateState = {
  state: { status: 'idle', source: 'launch' },
  installFailure: null,
  isRestartAsked: false,
};

/** The version that will be installed or has just been installed. */
export const resolvePendingVersion = ({ status, version }: UpdateStatus): string | undefined =>
  ['available', 'downloading', 'downloaded', 'updated'].includes(status) ? version : undefined;

function resolveInstallFailure(previous: UpdateFailure | null, event: UpdateStatus): UpdateFailure | null {
  const { status, reason, version } = event;
  if (status === 'error') return reason === 'installFailed' ? { reason, version } : null;
  if (status === 'updated') return null;
  const pending = resolvePendingVersion(event);
  return pending && pending !== previous?.version ? null : previous;
}

/** Only `useUpdateEvents` updates this store. */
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

/** Resolves when the updater has finished. Failures are reported by an event. */
export const runUpdateOperation = (operation: UpdateOperation): Promise<void> => ipc[operation]().catch(() => {});

/** Restarts the application, but asks first if that would cancel the agent's work. */
export async function installUpdate(): Promise<void> {
  const stores = [useChatStore, useCodeSessionStore, useDesignSessionStore];
  const isWorking =
    stores.some((store) => store.getState().streamingSessionIds.length > 0) ||
    // Between turns, the agent may be running commands in the background.
    useSessionDataStore.getState().sessions.some(({ status, archived }) => status === 'in-progress' && !archived);
  if (isWorking) useUpdateStore.setState({ isRestartAsked: true });
  else await runUpdateOperation('installUpdate');
}
