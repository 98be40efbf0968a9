// The agent's MCP file as the page sees it, the changes that wait to be written to it, and the progress of a save and
// of the agent's restart after it.
import { create } from 'zustand';
import type { Operations } from '@/bridge/operations';
import type {
  HarnessMcpApplyResult,
  HarnessMcpChange,
  HarnessMcpConfigView,
  HarnessMcpRedactedEntry,
  HarnessMcpServerView,
  HarnessReloadResult,
  LegacyMcpConnectorPreview,
  RestartBlocker,
} from '@/shared/mcp/config';
import type { ConnectorOperationResult } from '@/shared/mcp/connectors';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { createUnsupportedConnectorFlipWatch } from './connectorFlipWatch';
import { rebaseOnFile, replacePending, type StagedMcpChange } from './stagedMcpChanges';

export interface HarnessMcpState {
  view: HarnessMcpConfigView | null;
  loading: boolean;
  saving: boolean;
  reloading: boolean;
  error: string | null;
  /** Changes stay in this list if a save fails or finds a conflict. */
  pendingChanges: StagedMcpChange[];
  /** The last save found a file that another program had changed. */
  conflictMode: boolean;
  /** A saved change has not reached the agent yet. */
  restartRequired: boolean;
  /** The main process will restart the agent once it is idle. */
  restartPending: boolean;
  /** What the restart waits for. Only valid while `restartPending` is set. */
  restartWaitsFor: RestartBlocker;
  lastCompletedRestartGeneration: number;
  reloadStatus: 'idle' | HarnessReloadResult['status'];
  legacyMcpPreview: LegacyMcpConnectorPreview[];
  legacyMcpDismissed: boolean;
}

type RunAction = Operations['runHarnessMcpAction'];

/** The actions that save never reject, and return only after the restart has been attempted. */
interface HarnessMcpActions {
  loadConfig(): Promise<void>;
  refreshConfigView(view: HarnessMcpConfigView): void;
  queueAndApply(change: StagedMcpChange): Promise<HarnessMcpApplyResult>;
  discardChanges(): void;
  rebaseAndRetry(): Promise<HarnessMcpApplyResult>;
  applyChanges(): Promise<HarnessMcpApplyResult>;
  revealConfig(): Promise<void>;
  /** Ends running connection tests of MCP servers. `force` also cancels everything else that the agent is doing. */
  retryRestart(options?: { force?: boolean }): Promise<HarnessReloadResult>;
  markRestartComplete(restartGeneration?: number): void;
  markRestartFailed(error: string): void;
  runAction(request: Parameters<RunAction>[0]): Promise<ReturnType<RunAction>>;
  /** Tracks a change that the main process makes to the file by itself. */
  followConnectorOperation(operation: Promise<ConnectorOperationResult>): Promise<ConnectorOperationResult>;
  detectLegacyMcp(): Promise<void>;
  dismissLegacyPreview(): void;
  confirmLegacyImport(): Promise<HarnessMcpApplyResult>;
}

export const INITIAL_HARNESS_MCP_STATE: HarnessMcpState = {
  view: null,
  loading: false,
  saving: false,
  reloading: false,
  error: null,
  pendingChanges: [],
  conflictMode: false,
  restartRequired: false,
  restartPending: false,
  restartWaitsFor: 'task',
  lastCompletedRestartGeneration: 0,
  reloadStatus: 'idle',
  legacyMcpPreview: [],
  legacyMcpDismissed: false,
};

export const isSavingOrReloading = ({ saving, reloading }: HarnessMcpState): boolean => saving || reloading;

/**
 * Returns the servers that can still be imported. The older file is never changed, so it also lists those that were
 * imported before. They have to be left out, because a single name that is already taken makes the whole import fail.
 */
export const importableLegacyMcp = ({ legacyMcpPreview, view }: HarnessMcpState): LegacyMcpConnectorPreview[] =>
  view ? legacyMcpPreview.filter(({ id }) => !view.servers.some((server) => server.id === id)) : [];

export const serverIn = (view: HarnessMcpConfigView | null, serverId: string): HarnessMcpServerView | undefined =>
  view?.servers.find(({ id }) => id === serverId);

const RELOADED = { reloading: false, restartRequired: false, restartPending: false, reloadStatus: 'reloaded' } as const;
const RELOAD_FAILED = { reloading: false, restartPending: false, reloadStatus: 'failed' } as const;
const NO_CONFLICT = { conflictMode: false, error: null } as const;

const failure = (error: string): HarnessMcpApplyResult => ({ status: 'error', error });
export const restartFailedText = (error: string) => `Agent restart failed: ${error || 'unknown error'}`;

function applyReloadResult(state: HarnessMcpState, result: HarnessReloadResult): Partial<HarnessMcpState> {
  if (result.status === 'failed') {
    return { ...RELOAD_FAILED, restartRequired: true, error: restartFailedText(result.error) };
  }
  // The event of a deferred restart can arrive before the reply that announces it.
  if (result.status === 'reloaded' || state.lastCompletedRestartGeneration > result.restartGeneration) return RELOADED;
  return { reloading: false, restartRequired: true, restartPending: true, reloadStatus: 'busy' };
}

const namesOnly = (secrets: HarnessMcpRedactedEntry[] | undefined) =>
  secrets?.length ? secrets.map(({ name }) => ({ name, hasStoredValue: false })) : undefined;

const importChange = ({ id, server, env, headers }: LegacyMcpConnectorPreview): HarnessMcpChange => ({
  op: 'add',
  id,
  server,
  env: namesOnly(env),
  headers: namesOnly(headers),
});

export const useHarnessMcpStore = create<HarnessMcpState & HarnessMcpActions>()((set, get) => {
  const connectorFlipWatch = createUnsupportedConnectorFlipWatch();
  let configLoadGeneration = 0;

  /** A load that is still running has read an older file, so its result is dropped. */
  function adopt(view: HarnessMcpConfigView, others?: Partial<HarnessMcpState>): void {
    configLoadGeneration++;
    const { isLoaded, error } = view;
    // Another program may have changed the file. A malformed file is reported instead.
    const restartRequired = isLoaded === undefined ? get().restartRequired : !isLoaded && !error;
    set({ restartRequired, ...others, view, loading: false });
    connectorFlipWatch.observe(view.servers);
  }

  async function reloadHarness(
    options: { force?: boolean; endProbes?: boolean },
    whenThrown: string,
  ): Promise<HarnessReloadResult> {
    try {
      const result = await ipc.reloadHarnessForMcpChanges(options);
      set((state) => applyReloadResult(state, result));
      return result;
    } catch (thrown) {
      const error = errorMessage(thrown);
      set({ ...RELOAD_FAILED, error: whenThrown + error });
      return { status: 'failed', error };
    }
  }

  function enterConflict(latest: HarnessMcpConfigView): void {
    const error =
      'Configuration changed on disk. Your staged changes are preserved. Click Rebase to apply them against the latest version, or Discard to start fresh.';
    adopt(latest, { conflictMode: true, saving: false, error });
  }

  return {
    ...INITIAL_HARNESS_MCP_STATE,

    async loadConfig() {
      const load = ++configLoadGeneration;
      // If staged changes could not be saved, keep showing why when the screen is opened again.
      set(({ pendingChanges, error }) => ({ loading: true, error: pendingChanges.length > 0 ? error : null }));
      try {
        const view = await ipc.getHarnessMcpConfig();
        if (load === configLoadGeneration) adopt(view);
      } catch (thrown) {
        if (load === configLoadGeneration) set({ loading: false, error: errorMessage(thrown) });
      }
    },

    refreshConfigView: (view) => adopt(view),

    async queueAndApply(change) {
      if (isSavingOrReloading(get())) return failure('Another save is in progress.');
      set({ pendingChanges: replacePending(get().pendingChanges, change) });
      return get().applyChanges();
    },

    discardChanges: () => set({ ...NO_CONFLICT, pendingChanges: [] }),

    async rebaseAndRetry() {
      if (!get().conflictMode) return failure('No conflict to rebase.');
      // The view is already the latest one.
      set(NO_CONFLICT);
      return get().applyChanges();
    },

    async applyChanges() {
      const { conflictMode, view, pendingChanges } = get();
      if (conflictMode) {
        return failure(
          'Configuration conflict detected. Click Rebase to apply your changes against the latest version, or Discard to start fresh.',
        );
      }
      if (!view || pendingChanges.length === 0) return failure('no pending changes to apply');

      set({ saving: true, error: null });
      const changes = pendingChanges.map((change) => rebaseOnFile(change, serverIn(view, change.id)));
      const result = await ipc
        .applyHarnessMcpChanges({ baseRevision: view.revision, changes })
        .catch((thrown: unknown) => failure(errorMessage(thrown)));

      if (result.status === 'error') set({ saving: false, error: result.error });
      else if (result.status === 'conflict') enterConflict(result.view);
      else {
        // A single update, so that there is no moment between saving and reloading in which a waiting probe could
        // start.
        adopt(result.view, {
          pendingChanges: [],
          saving: false,
          reloading: true,
          restartRequired: true,
        });
        await reloadHarness({}, 'config saved but reload failed: ');
      }
      return result;
    },

    revealConfig: () => ipc.revealHarnessMcpConfig(),

    retryRestart(options = {}) {
      set({ reloading: true, error: null });
      return reloadHarness({ endProbes: true, ...options }, 'Restart failed: ');
    },

    markRestartComplete: (restartGeneration = 0) =>
      set((state) => ({
        lastCompletedRestartGeneration: Math.max(state.lastCompletedRestartGeneration, restartGeneration),
        ...((state.restartRequired || state.restartPending) && RELOADED),
      })),

    markRestartFailed: (error) => set({ ...RELOAD_FAILED, error: restartFailedText(error) }),

    runAction: (request) => ipc.runHarnessMcpAction(request),

    async followConnectorOperation(operation) {
      set({ saving: true });
      const result = await operation.catch((thrown: unknown): ConnectorOperationResult => ({
        status: 'error',
        error: errorMessage(thrown),
      }));
      if (result.status === 'error') {
        set({ saving: false });
        // If the file itself is at fault, the view says so and names it.
        await get().loadConfig();
      } else {
        const { view } = result;
        const reloaded = result.status === 'applied' ? applyReloadResult(get(), result.reload) : {};
        adopt(view, { ...reloaded, saving: false });
      }
      return result;
    },

    async detectLegacyMcp() {
      // The import is only an offer. If the older file can't be read, there is nothing to offer.
      set({ legacyMcpPreview: await ipc.detectLegacyMcpConnectors().catch(() => []) });
    },

    dismissLegacyPreview: () => set({ legacyMcpPreview: [], legacyMcpDismissed: true }),

    async confirmLegacyImport() {
      const { legacyMcpPreview, view, pendingChanges } = get();
      if (legacyMcpPreview.length === 0) return failure('no legacy connectors to import');
      if (!view) return failure('config not loaded yet');
      set({ pendingChanges: importableLegacyMcp(get()).map(importChange).reduce(replacePending, pendingChanges) });
      const result = await get().applyChanges();
      if (result.status === 'applied') get().dismissLegacyPreview();
      return result;
    },
  };
});
