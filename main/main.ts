// The entry point of the main process. It opens the window first, and the browser starts while the rest of the program
// is still loading. Each import in this file delays the window, so everything that the window doesn't need is in
// app/startup.ts.
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { APP_NAME } from '@/shared/constants/app';
import { APP_VERSION, devServerUrl, IS_PACKAGED, UPDATE_PUBLIC_KEY } from '@/shared/constants/build';
import { createChromiumShell } from '@/shell/chromium/shell';
import type { Shell } from '@/shell/contract';
import type { CompositionRoot } from './app/composition';
import { runGracefulShutdown, shutdownSteps } from './app/shutdown';
import { handleUncaughtException, handleUnhandledRejection, initSentry } from './core/diagnostics/crashReporting';
import { captureException, flushCrashReports } from './core/diagnostics/crashReports';
import { startMemoryMonitor } from './core/diagnostics/memory/memoryMonitor';
import { plainString } from './core/errors';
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
import { leaveStartFolder } from './core/startFolder';
import { createWindow, getCurrentWindow, showCurrentWindow } from './core/window/mainWindow';
import { createEmitter, holdNotices } from './ipc/emitter';

const builtFiles = fileURLToPath(new URL('..', import.meta.url));
/**
 * The folder of the running version. Other programs store paths into this folder, which must still be valid after an
 * update. So a packaged build uses the path that it was started with, which contains the link to the current version.
 * Node.js has already resolved this link in `import.meta.url`.
 */
const appPath = IS_PACKAGED ? path.resolve(process.argv[1]!, '../../..') : path.join(builtFiles, '..');
const shellLog = createLogger('shell');

let compositionRoot: CompositionRoot | undefined;

function handleUncaughtFailures(): void {
  const log = createLogger('bootstrap.lifecycle');
  process.on('uncaughtException', (error) => handleUncaughtException(error, log));
  process.on('unhandledRejection', (reason) => handleUnhandledRejection(reason, log));
}

/**
 * Printing fails once the terminal in which the application was started has been closed, or when the output goes to a
 * full disk. An error about that would be printed too, and so on without end. So these errors are ignored.
 */
function installStdoutPipeGuard(streams: NodeJS.WriteStream[]): void {
  for (const stream of streams) stream.on('error', () => {});
}

function handleDesktopEvents(shell: Shell): void {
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

async function startApplication(shell: Shell): Promise<void> {
  applyCsp(shell.schemes);
  registerAppProtocolHandler(shell.schemes);
  const windowStateStore = {
    get: () => shell.store.get('windowState'),
    set: (state: unknown) => shell.store.set('windowState', state),
  };
  const { emit, release: releaseNotices } = holdNotices(createEmitter(() => getCurrentWindow()?.page));
  const windowDeps = { shell, emit, stateStore: windowStateStore };
  const window = createWindow(windowDeps, { deferLoad: true });

  // The login shell reports the PATH. It takes a while to start, so this runs while the browser starts.
  const pathRepaired = initPath();
  const startup = await import('./app/startup');
  // Child processes inherit the PATH, and composing the services starts the first of them.
  await pathRepaired;
  // If the application is already quitting, the shutdown would not stop services that are created now.
  if (isAppQuitting()) return;
  compositionRoot = startup.composeServices(windowDeps, appPath);
  await startup.startServices(compositionRoot, { ...windowDeps, window, releaseNotices });
}

const BOOT_REPORT_TIMEOUT_MS = 5_000;

/** Shows why startup failed and exits immediately, because there is nothing to shut down yet. */
async function handleBootFailure(error: unknown, shell: Shell): Promise<void> {
  // Startup may have failed before crash reporting was started.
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
    // A packaged build is in `versions/<version>/` of its installation.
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
    // If this is set, bash ends each "read" after that many seconds. The scripts that wait for the end of this process
    // would then kill the browser and the agent.
    delete process.env.TMOUT;
    leaveStartFolder();
    const movedUserData = applyUserDataOverride();
    if (movedUserData) shell.app.setUserDataDir(movedUserData);
    if (!(await shell.app.requestSingleInstanceLock())) return await shell.app.exit(0);
    void initSentry();
    handleUncaughtFailures();
    handleDesktopEvents(shell);
    installStdoutPipeGuard([process.stdout, process.stderr]);
    setLogDir(desktopPaths.dataDir());
    startMemoryMonitor(shell.metrics);
    shell.schemes.declare(SCHEME_DECLARATIONS);
    await shell.app.whenReady();
    await startApplication(shell);
  } catch (error) {
    await handleBootFailure(error, shell);
  }
}

// Don't use `await` here: modules that are imported later would wait until this one has finished.
void main();
