// Creates the updater, and the service that moves the application to a folder where it can be updated.
import os from 'node:os';
import type { Emit } from '@/bridge/events';
import type { ConfigManager } from '@/main/core/config/configManager';
import type { PlatformHost } from '@/main/core/platformHost';
import type { IntervalUpdater } from '@/main/core/updates/intervalUpdater';
import { copyBundle, createRelocationService, isBundleDirWritable } from '@/main/core/updates/relocation';
import { APP_VERSION, FEED_URL } from '@/shared/constants/build';
import { resolveUpdateSettings } from '@/shared/constants/preferences';
import type { Shell } from '@/shell/contract';

interface UpdateDeps {
  shell: Shell;
  emit: Emit;
  host: PlatformHost;
  configManager: ConfigManager;
}

export function wireUpdates(deps: UpdateDeps) {
  const { app } = deps.shell;
  let updater: Promise<IntervalUpdater> | undefined;
  return {
    /** Loaded on first use, i.e. by the first page, so that it doesn't slow down startup. */
    autoUpdater: () => (updater ??= startUpdater(deps)),
    appRelocation: createRelocationService({
      isPackaged: deps.host.runtime.isPackaged,
      platform: process.platform,
      exePath: () => app.getExecutablePath(),
      homePath: os.homedir,
      copyDir: copyBundle,
      relaunch: (executable) => app.relaunch(executable),
      quit: () => app.quit(),
    }),
  };
}

async function startUpdater({ shell, emit, host, configManager }: UpdateDeps): Promise<IntervalUpdater> {
  const [{ IntervalUpdater }, { UpdateRecords }] = await Promise.all([
    import('@/main/core/updates/intervalUpdater'),
    import('@/main/core/updates/updateRecords'),
  ]);
  const updater = new IntervalUpdater({
    updater: shell.updater,
    records: new UpdateRecords(host.state),
    emit: (status) => emit({ type: 'updateStatus', ...status }),
    getSettings: () => resolveUpdateSettings(configManager.getConfig()),
    isPackaged: host.runtime.isPackaged,
    version: APP_VERSION,
    feedUrl: FEED_URL,
    isBundleDirWritable: () => isBundleDirWritable(shell.app.getExecutablePath()),
  });
  void updater.start();
  return updater;
}
