// Startup after the window was opened: composes the services, prepares the stored data and then loads the page.
import path from 'node:path';
import type { Emit } from '@/bridge/events';
import { removeBrokenWrites } from '@/main/core/atomicWrite';
import { registerAttachmentProtocolHandler } from '@/main/core/attachmentBlobStore';
import { reportPageFailures } from '@/main/core/diagnostics/crashReporting';
import { installHeapSnapshotMenu } from '@/main/core/diagnostics/heapSnapshots';
import { traceFirstLoad } from '@/main/core/diagnostics/startTrace';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { desktopPaths } from '@/main/core/paths';
import { isAppQuitting } from '@/main/core/quitting';
import { extractOrgConnectorCallbackUrl, queueOrgConnectorCallbackUrl } from '@/main/core/schemes/callbackUrls';
import { registerVexelFileProtocolHandler } from '@/main/core/schemes/sessionFileScheme';
import { createAppearanceTracker } from '@/main/core/window/appearanceTracker';
import {
  createWindow,
  getCurrentWindow,
  installApplicationMenu,
  installWindowInputGuard,
  isAppUrl,
  loadMainWindow,
  type MainWindowDeps,
} from '@/main/core/window/mainWindow';
import { registerIpcHandlers } from '@/main/ipc/registerIpcHandlers';
import { setAcpLogDir } from '@/main/sessionProvider/process/acpTrace';
import { setInstallation } from '@/main/sessionProvider/process/harnessLaunch';
import { attachContextMenu } from '@/main/workspace/contextMenu';
import { APP_VERSION, IS_PACKAGED } from '@/shared/constants/build';
import type { AppWindow, Shell } from '@/shell/contract';
import { composeApp, type CompositionRoot } from './composition';
import { runStartupMaintenance, sweepBlobs } from './startupMaintenance';

const log = createLogger('startup');

/** `appPath` is the folder of this version of the program. */
export function composeServices({ shell, emit }: MainWindowDeps, appPath: string): CompositionRoot {
  const resourcesPath = path.join(appPath, 'resources');
  const userDataDir = shell.app.getUserDataDir();
  setInstallation({ isPackaged: IS_PACKAGED, resourcesPath, appPath, userDataDir, version: APP_VERSION });
  setAcpLogDir(desktopPaths.dataDir());
  return composeApp({ shell, emit, resourcesPath });
}

interface FirstWindow extends MainWindowDeps {
  /** The page of this window isn't loaded yet. */
  window: AppWindow;
  /** Sends the notices that were held back until a page can show them. */
  releaseNotices(): void;
}

export async function startServices(root: CompositionRoot, firstWindow: FirstWindow): Promise<void> {
  const { shell, emit, stateStore, window, releaseNotices } = firstWindow;
  const appearanceTracker = createAppearanceTracker(emit, shell.appearance);
  appearanceTracker.start();
  registerAttachmentProtocolHandler(shell.schemes, root.attachmentBlobStore);
  registerVexelFileProtocolHandler(shell.schemes, root.resolveSessionRoot);
  const callbackUrl = extractOrgConnectorCallbackUrl(process.argv);
  if (callbackUrl) queueOrgConnectorCallbackUrl(callbackUrl);
  registerIpcHandlers({ ...root, channels: shell.channels, clipboard: shell.clipboard, appearanceTracker });
  prewarmCapabilities(root).catch((error: unknown) => log.warn('capabilities pre-warm failed', error));

  // The page must not request a file that maintenance is still rewriting.
  await runStartupMaintenance(root, shell.dialogs);
  await root.sessionManager.restoreTabState();
  if (isAppQuitting()) return;
  attachServices(window, shell, emit, root);
  const loaded = new Promise<void>((resolve) => window.page.once('loaded', () => resolve()));
  void loaded.then(releaseNotices);
  void sweepBlobs(root, loaded);
  traceFirstLoad(window.page);
  loadMainWindow(window);
  root.configManager.watchConfig();
  root.startScheduledRuns();
  void root.refreshConnectors();
  installApplicationMenu(shell);
  installHeapSnapshotMenu(shell);
  root.notificationWelcome.fire();
  const { dataDir, sessionsDir, attachmentsDir, heapSnapshotsDir } = root.host.paths;
  void removeBrokenWrites([dataDir(), sessionsDir(), attachmentsDir(), heapSnapshotsDir()]);

  shell.app.on('activate', () => {
    if (!getCurrentWindow()) attachServices(createWindow({ shell, emit, stateStore }), shell, emit, root);
  });
}

/** Starts the agent before the first prompt needs it. */
async function prewarmCapabilities({ capabilityReader, getDefaultCwd }: CompositionRoot): Promise<void> {
  const startedAt = performance.now();
  const { error } = await capabilityReader.read(getDefaultCwd());
  const elapsed = `${Math.round(performance.now() - startedAt)}ms`;
  if (error) log.info(`capabilities pre-warm finished in ${elapsed} without a catalog (${loggedMessage(error)})`);
  else log.info(`capabilities pre-warmed in ${elapsed}`);
}

/** Connects the services to a main window. */
function attachServices(window: AppWindow, shell: Shell, emit: Emit, root: CompositionRoot): void {
  attachContextMenu(window, shell, emit);
  root.reattachHarnessMcpFocus(window);
  root.browserViewManager.attach(window);
  reportPageFailures(window.page);
  installWindowInputGuard(window, () => root.browserViewManager.active()?.openDevTools());
  window.on('focus', () => root.nativeNotifications?.clearBadge());
  updateEachPage(window, root);
}

/** Tells the page the current state each time it loads, reloads or comes back after a crash. */
function updateEachPage(window: AppWindow, root: CompositionRoot): void {
  window.page.on('navigated', () => {
    root.sessionSwitch.pageReplaced();
    root.terminalOutput.pageGone();
    // The previous page could not unsubscribe from these.
    root.repoStateWatcher.stopAll();
    root.fileWatcher.stopAll();
    root.artifactWatches.stop();
    // Nobody could finish a sign-in that the previous page began, and it would block the next one and every restart.
    root.acpHandler.signIn.cancelAuthenticate();
  });
  window.page.on('gone', () => root.terminalOutput.pageGone());
  window.page.on('loaded', ({ url }) => {
    // The crash page receives no events.
    if (!isAppUrl(url)) return;
    log.info('renderer loaded');
    root.configManager.announceToPage();
    root.acpHandler.announceToPage();
    root.connectorAuth.announceToPage();
    root.connectorForget.announceToPage();
    replayStartupState(root);
    void root.autoUpdater().then((updater) => updater.announceToPage());
    // Reading many skills would delay the page, so it waits until there is a page that can receive them.
    root.skillsWatcher.start(root.host.paths.harnessSkillsDir());
  });
}

/** Sends the commands that the agent announced before this page could receive them. */
function replayStartupState({ pageMessenger }: CompositionRoot): void {
  try {
    for (const [cwd, commands] of pageMessenger.getLastAvailableCommands()) {
      pageMessenger.cwdAvailableCommands(cwd, commands);
    }
  } catch (error) {
    createLogger('startupReplay').warn('startup replay failed', error);
  }
}
