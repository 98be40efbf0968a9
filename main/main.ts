// The main process's entry. Start and stop read here from top to bottom; what the steps do stands elsewhere.
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { APP_NAME } from '@/shared/constants/app';
import { APP_VERSION, devServerUrl, IS_PACKAGED, UPDATE_PUBLIC_KEY } from '@/shared/constants/build';
import { createChromiumShell } from '@/shell/chromium/shell';
import type { AppWindow, Shell } from '@/shell/contract';
import type { CompositionRoot } from './app/composition';
import { runGracefulShutdown, shutdownSteps } from './app/shutdown';
import { runStartupMaintenance, sweepBlobs } from './app/startupMaintenance';
import { removeBrokenWrites } from './core/atomicWrite';
import { registerAttachmentProtocolHandler } from './core/attachmentBlobStore';
import { installHeapSnapshotMenu } from './core/diagnostics/heapSnapshots';
import { startMemoryMonitor } from './core/diagnostics/memory/memoryMonitor';
import {
  handleUncaughtException,
  handleUnhandledRejection,
  initSentry,
  reportPageTrouble,
} from './core/diagnostics/crashReporting';
import { captureException, flushCrashReports } from './core/diagnostics/crashReports';
import { traceFirstLoad } from './core/diagnostics/startTrace';
import { loggedMessage, plainString } from './core/errors';
import { createLogger, setLogDir } from './core/logging';
import { initPath } from './core/loginPath';
import { applyUserDataOverride, desktopPaths } from './core/paths';
import { isAppQuitting } from './core/quitting';
import { applyCsp, registerAppProtocolHandler, SCHEME_DECLARATIONS } from './core/schemes/appScheme';
import {
  extractOrgConnectorCallbackUrl,
  isOrgConnectorCallbackUrl,
  queueOrgConnectorCallbackUrl,
} from './core/schemes/callbackUrls';
import { registerVexelFileProtocolHandler } from './core/schemes/sessionFileScheme';
import { createAppearanceTracker } from './core/window/appearanceTracker';
import {
  createWindow,
  getCurrentWindow,
  installApplicationMenu,
  installWindowInputGuard,
  isAppUrl,
  loadMainWindow,
  showCurrentWindow,
} from './core/window/mainWindow';
import { createEmitter, holdNotices } from './ipc/emitter';
import { setAcpLogDir } from './sessionProvider/process/acpTrace';
import { setInstallation } from './sessionProvider/process/harnessLaunch';
import { attachContextMenu } from './workspace/contextMenu';

const builtFiles = fileURLToPath(new URL('..', import.meta.url));
/**
 * Other programs' files name what lies here, and must find it after an update too. So a packaged build takes the path by
 * which it was started, through the link to the current version; in everything else Node.js has resolved that link.
 */
const appPath = IS_PACKAGED ? path.resolve(process.argv[1]!, '../../..') : path.join(builtFiles, '..');
const resourcesPath = path.join(appPath, 'resources');
const startupLog = createLogger('startup');
const shellLog = createLogger('shell');

let compositionRoot: CompositionRoot | null = null;

function handleUncaughtFailures(): void {
  const log = createLogger('bootstrap.lifecycle');
  process.on('uncaughtException', (error) => handleUncaughtException(error, log));
  process.on('unhandledRejection', (reason) => handleUnhandledRejection(reason, log));
}

/** A closed terminal must not end the application; any other trouble with the streams is told. */
function installStdoutPipeGuard(streams: NodeJS.WriteStream[]): void {
  for (const stream of streams) {
    stream.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EPIPE') throw error;
    });
  }
}

function listenToTheDesktop(shell: Shell): void {
  shell.app.on('window-all-closed', () => {
    if (process.platform !== 'darwin') shell.app.quit();
  });
  shell.app.on('before-quit', (quit) => {
    quit.preventDefault();
    const steps = compositionRoot ? shutdownSteps(compositionRoot, { isRepeated: isAppQuitting() }) : [];
    void runGracefulShutdown(steps, (code) => shell.app.exit(code));
  });
  shell.app.on('second-instance', ({ argv }) => {
    const callbackUrl = extractOrgConnectorCallbackUrl(argv);
    if (callbackUrl) queueOrgConnectorCallbackUrl(callbackUrl);
    showCurrentWindow(shell);
  });
  shell.app.on('open-url', (request) => {
    if (!isOrgConnectorCallbackUrl(request.url)) return;
    request.preventDefault();
    queueOrgConnectorCallbackUrl(request.url);
  });
}

/** What the services do for each main window. */
function attachServices(window: AppWindow, root: CompositionRoot): void {
  root.reattachHarnessMcpFocus(window);
  root.browserViewManager.attach(window);
  reportPageTrouble(window.page);
  installWindowInputGuard(window, () => root.browserViewManager.active()?.openDevTools());
  window.on('focus', () => root.nativeNotifications?.clearBadge());
  greetEveryPage(window, root);
}

/** What a page needs to be told each time it loads, reloads or comes back after a crash. */
function greetEveryPage(window: AppWindow, root: CompositionRoot): void {
  window.page.on('navigated', () => {
    root.sessionSwitch.pageReplaced();
    root.terminalOutput.pageGone();
    // The page before could not say that it needs them no more.
    root.repoStateWatcher.stopAll();
    root.fileWatcher.stopAll();
    root.artifactWatches.stop();
    // Nobody could end a sign-in that the page before began, and it would keep the next one and every restart away.
    root.acpHandler.cancelAuthenticate();
  });
  window.page.on('gone', () => root.terminalOutput.pageGone());
  window.page.on('loaded', ({ url }) => {
    // The crash page hears nothing.
    if (!isAppUrl(url)) return;
    startupLog.info('renderer loaded');
    root.configManager.announceToPage();
    root.acpHandler.announceToPage();
    root.connectorAuth.announceToPage();
    root.connectorForget.announceToPage();
    replayStartupState(root);
    void root.autoUpdater().then((updater) => updater.announceToPage());
    // Not before: reading many skills would hold up the page, which has nobody to hear of them yet.
    root.skillsWatcher.start(root.host.paths.harnessSkillsDir());
  });
}

/** The harness may have announced its commands before this page was there to hear it. */
function replayStartupState({ webviewMessenger }: CompositionRoot): void {
  try {
    for (const [cwd, commands] of webviewMessenger.getLastAvailableCommands()) {
      webviewMessenger.cwdAvailableCommands(cwd, commands);
    }
  } catch (error) {
    createLogger('startupReplay').warn('startup replay failed', error);
  }
}

/** Starts the harness before the first prompt needs it. */
async function prewarmCapabilities({ capabilityReader, getDefaultCwd }: CompositionRoot): Promise<void> {
  const startedAt = performance.now();
  const { error } = await capabilityReader.read(getDefaultCwd());
  const elapsed = `${Math.round(performance.now() - startedAt)}ms`;
  if (error)
    startupLog.info(`capabilities pre-warm finished in ${elapsed} without a catalog (${loggedMessage(error)})`);
  else startupLog.info(`capabilities pre-warmed in ${elapsed}`);
}

async function startApplication(shell: Shell, pathRepaired: Promise<void>): Promise<void> {
  applyCsp(shell.schemes);
  registerAppProtocolHandler(shell.schemes);
  const windowStateStore = {
    get: () => shell.store.get('windowState'),
    set: (state: unknown) => shell.store.set('windowState', state),
  };
  const { emit, release: releaseNotices } = holdNotices(createEmitter(() => getCurrentWindow()?.page));
  const windowDeps = { shell, emit, stateStore: windowStateStore, attachContextMenu };
  const window = createWindow(windowDeps, { deferLoad: true });
  const appearanceTracker = createAppearanceTracker(emit, shell.appearance);
  appearanceTracker.start();

  // Most of the program is loaded while the window comes up.
  const [{ composeApp }, { registerIpcHandlers }] = await Promise.all([
    import('./app/composition'),
    import('./ipc/registerIpcHandlers'),
  ]);
  // From here on other programs are started, which inherit the PATH.
  await pathRepaired;
  // The shutdown has begun without a root, and would stop nothing that is started now.
  if (isAppQuitting()) return;
  const root = composeApp({ shell, emit, resourcesPath });
  compositionRoot = root;
  registerAttachmentProtocolHandler(shell.schemes, root.attachmentBlobStore);
  registerVexelFileProtocolHandler(shell.schemes, root.resolveSessionRoot);
  const callbackUrl = extractOrgConnectorCallbackUrl(process.argv);
  if (callbackUrl) queueOrgConnectorCallbackUrl(callbackUrl);
  registerIpcHandlers({ ...root, channels: shell.channels, clipboard: shell.clipboard, appearanceTracker });
  prewarmCapabilities(root).catch((error: unknown) => startupLog.warn('capabilities pre-warm failed', error));

  // No page may ask for a file that maintenance is still rewriting.
  await runStartupMaintenance(root, shell.dialogs);
  await root.sessionManager.restoreTabState();
  if (isAppQuitting()) return;
  attachServices(window, root);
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
    if (getCurrentWindow()) return;
    attachServices(createWindow(windowDeps), root);
  });
}

const BOOT_REPORT_TIMEOUT_MS = 2_000;

/** A failed start says why and ends at once, without the shutdown of what never started. */
async function handleBootFailure(error: unknown, shell: Shell): Promise<void> {
  // It may have failed before the reports began.
  void initSentry();
  captureException(error);
  const reported = flushCrashReports(BOOT_REPORT_TIMEOUT_MS);
  const text = error instanceof Error && error.stack ? error.stack : plainString(error);
  await shell.dialogs.showErrorBox(`${APP_NAME} failed to start`, text).catch(() => {});
  await reported;
  await shell.app.exit(1);
}

async function main(): Promise<void> {
  const shell = createChromiumShell({
    appName: APP_NAME,
    isPackaged: IS_PACKAGED,
    bridgeScriptPath: path.join(builtFiles, 'bridge', 'bridge.js'),
    insideScriptPath: path.join(builtFiles, 'inside', 'inside.js'),
    devServerUrl: devServerUrl(process.env),
    // A packaged build lies in its installation's `versions/<version>/`.
    updates: IS_PACKAGED
      ? {
          version: APP_VERSION,
          publicKey: UPDATE_PUBLIC_KEY,
          installDir: path.join(builtFiles, '../../..'),
          program: fileURLToPath(import.meta.url),
        }
      : undefined,
    log: (level, message, properties = {}) => shellLog[level](properties, message),
  });
  try {
    const movedUserData = applyUserDataOverride();
    if (movedUserData) shell.app.setUserDataDir(movedUserData);
    if (!(await shell.app.requestSingleInstanceLock())) return await shell.app.exit(0);
    void initSentry();
    handleUncaughtFailures();
    listenToTheDesktop(shell);
    installStdoutPipeGuard([process.stdout, process.stderr]);
    setLogDir(desktopPaths.dataDir());
    setAcpLogDir(desktopPaths.dataDir());
    startMemoryMonitor(shell.metrics);
    const userDataDir = shell.app.getUserDataDir();
    setInstallation({ isPackaged: IS_PACKAGED, resourcesPath, appPath, userDataDir, version: APP_VERSION });
    const pathRepaired = initPath();
    shell.schemes.declare(SCHEME_DECLARATIONS);
    await shell.app.whenReady();
    await startApplication(shell, pathRepaired);
  } catch (error) {
    await handleBootFailure(error, shell);
  }
}

// Not awaited here: what is imported later waits for this module.
void main();
