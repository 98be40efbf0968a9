// Builds every service of the main process once, in order, and hands each its collaborators. The record that
// comes out owns them until the application ends.
import os from 'node:os';
import type { Emit } from '@/bridge/events';
import type { Shell } from '@/shell/contract';
import { AttachmentBlobStore } from './attachmentBlobStore';
import { ConfigManager } from './configManager';
import { repairInvalidHarnessConfig } from './harnessConfigRepair';
import { setDebugLogging } from './logging';
import { makePlatformHost, makePlatformStore, type PlatformHost } from './platformHost';
import { UiStateStore } from './uiStateStore';

export type CompositionRoot = ReturnType<typeof composeApp>;

export interface ComposeOptions {
  shell: Shell;
  emit: Emit;
  /** Where the program's own files lie: icons, the harness of a packaged build. */
  resourcesPath: string;
}

export function composeApp({ shell, emit, resourcesPath }: ComposeOptions) {
  const host = makePlatformHost(makePlatformStore(shell.store), emit, { system: shell.system, dialogs: shell.dialogs }, resourcesPath);
  const configManager = initConfigManager(host);
  wireDebugLogging(configManager);
  const uiStateStore = new UiStateStore(host.paths.uiStateFile());
  const attachmentBlobStore = new AttachmentBlobStore(host.paths.attachmentsDir());
  return {
    host,
    emit,
    configManager,
    uiStateStore,
    attachmentBlobStore,
    getDefaultCwd: () => os.homedir(),
  };
}

function initConfigManager(host: PlatformHost): ConfigManager {
  repairInvalidHarnessConfig(host.paths.harnessConfigDir(), host.paths.cliConfigFile());
  return new ConfigManager(host);
}

/** The first read of the configuration: the file is loaded, and migrated when it is old. */
function wireDebugLogging(configManager: ConfigManager): void {
  setDebugLogging(configManager.getConfig().debug);
  configManager.onConfigChanged(({ debug }) => setDebugLogging(debug));
}

/** The passes over stored data that must end before a page may ask for it. A failing one never ends the start. */
export async function runStartupMaintenance(_root: CompositionRoot): Promise<void> {}
