// Finds the agent's executable, reads its version, and locates the resources that are installed with the application.
import { execFile, spawnSync } from 'node:child_process';
import {
  accessSync,
  constants,
  cpSync,
  existsSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import semver from 'semver';
import { configuredProgram, type HarnessLaunchDeps, type HarnessLaunchTarget } from '@/main/core/config/harnessSearch';
import { getLoginPath } from '@/main/core/pathCapture';
import { endWithApplication } from '@/main/core/processGroup';

/** Where this copy of the application is installed. The functions that locate its resources use this. */
export interface Installation {
  isPackaged: boolean;
  /** The folder of the installed resources; only packaged builds have one. */
  resourcesPath: string;
  /** The application's own folder. */
  appPath: string;
  userDataDir: string;
  version: string;
}

export const BIN_NAMES = ['vexel', 'vexel-code'] as const;
export const COMMON_DIRS: readonly string[] = [
  '/opt/homebrew/bin',
  '/usr/local/bin',
  path.join(homedir(), '.local/bin'),
  path.join(homedir(), '.cargo/bin'),
];
export const MIN_MULTI_MODEL_VERSION = '0.1.96';
/** Set for every agent process, so that the agent doesn't check for its own updates. */
export const HARNESS_NO_UPDATE_CHECK_ENV = { VEXEL_NO_UPDATE_CHECK: '1' } as const;
export const NPM_RUNTIME_MARKER = '.vexel-npm-runtime-version';

const PROBE_TIMEOUT_MS = 5_000;
const isWindows = process.platform === 'win32';

// ---- The launch target

export function resolveHarnessLaunchTarget(deps: HarnessLaunchDeps, configuredPath?: string): HarnessLaunchTarget {
  if (deps.isPackaged) {
    const executable = deps.platform === 'win32' ? 'vexel.exe' : 'vexel';
    const expectedPath = path.join(
      deps.resourcesPath,
      'vexel-harness',
      `${deps.platform}-${deps.arch}`,
      'bin',
      executable,
    );
    return isRunnable(expectedPath, deps.platform)
      ? { ok: true, command: expectedPath, source: 'bundled' }
      : { ok: false, reason: 'bundled-harness-missing', expectedPath };
  }
  const command = resolveVexelExecutable(configuredPath);
  return command ? { ok: true, command, source: 'detected' } : { ok: false, reason: 'not-found' };
}

/** Searches the preferred path, the usual folders, the login shell's PATH and the application's own, in this order. */
export function resolveVexelExecutable(preferredPath?: string): string | undefined {
  const preferred = preferredPath && configuredProgram(preferredPath);
  if (preferred && isRunnable(preferred)) return preferred;
  for (const name of BIN_NAMES) {
    const found = probeCommonDirs(name);
    if (found) return found;
  }
  return (isWindows ? undefined : probeViaLoginShell('vexel')) ?? whichBinary('vexel');
}

export function probeCommonDirs(name: string): string | undefined {
  return COMMON_DIRS.map((dir) => path.join(dir, name)).find((candidate) => existsSync(candidate));
}

/** Searches the PATH that the login shell reported at startup or, if there is none, asks the shell itself. */
export function probeViaLoginShell(name: string): string | undefined {
  const reported = getLoginPath();
  if (reported)
    return reported
      .split(path.delimiter)
      .map((dir) => path.join(dir, name))
      .find((file) => isRunnable(file));
  const shell = process.env.SHELL;
  if (!shell) return undefined;
  return runForOutput(shell, ['-l', '-c', `command -v ${name}`])
    ?.split('\n')
    .map((line) => line.trim())
    .find((line) => line !== '');
}

export function whichBinary(name: string): string | undefined {
  const output = runForOutput(isWindows ? 'where.exe' : 'which', [name]);
  return output?.trim().split('\n')[0]?.trim() || undefined;
}

/** Returns undefined if the command fails or takes too long. */
function runForOutput(command: string, args: string[]): string | undefined {
  const result = spawnSync(command, args, {
    encoding: 'utf8',
    timeout: PROBE_TIMEOUT_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  return result.status === 0 ? result.stdout : undefined;
}

function isRunnable(file: string, platform: NodeJS.Platform = process.platform): boolean {
  try {
    if (!statSync(file).isFile()) return false;
    if (platform !== 'win32') accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

// ---- The agent's version

export type HarnessFeature = 'multi-model-flag';

const versionCache = new Map<string, { version: string | undefined; mtimeMs: number }>();

export async function getVexelCliVersion(executablePath: string): Promise<string | undefined> {
  const cached = await readCachedVersion(executablePath);
  return cached === null ? probeAndCacheVersion(executablePath) : cached;
}

/** Returns null if nothing is cached. Undefined is a cached result too: the executable has no readable version. */
export async function readCachedVersion(executablePath: string): Promise<string | undefined | null> {
  const entry = versionCache.get(executablePath);
  if (!entry) return null;
  const mtimeMs = await readMtime(executablePath);
  return mtimeMs === entry.mtimeMs ? entry.version : null;
}

export async function probeAndCacheVersion(executablePath: string): Promise<string | undefined> {
  const mtimeMs = (await readMtime(executablePath)) ?? 0;
  const line = (await runVersion(executablePath))?.trim().split('\n')[0]?.trim() ?? '';
  const version = semver.valid(line) ?? semver.coerce(line)?.version;
  versionCache.set(executablePath, { version, mtimeMs });
  return version;
}

export async function isSupported(executablePath: string, feature: HarnessFeature): Promise<boolean> {
  const version = await getVexelCliVersion(executablePath);
  return version !== undefined && feature === 'multi-model-flag' && semver.gte(version, MIN_MULTI_MODEL_VERSION);
}

async function readMtime(file: string): Promise<number | undefined> {
  try {
    return (await stat(file)).mtimeMs;
  } catch {
    return undefined;
  }
}

function runVersion(executablePath: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    const options = { timeout: PROBE_TIMEOUT_MS, killSignal: 'SIGKILL', windowsHide: true, encoding: 'utf8' } as const;
    const child = execFile(executablePath, ['--version'], options, (error, stdout) =>
      resolve(error ? undefined : stdout),
    );
    endWithApplication(child);
    child.stdin?.end();
  });
}

// ---- What is installed beside the application

let installation: Installation = {
  isPackaged: false,
  resourcesPath: '',
  appPath: process.cwd(),
  userDataDir: '',
  version: '',
};

/** Called once at startup, before the functions below. The default is a program that runs from its source folder. */
export function setInstallation(facts: Installation): void {
  installation = facts;
}

const platformKey = `${process.platform}-${process.arch}`;
const exe = isWindows ? '.exe' : '';

/**
 * Returns the path in the installed application or, in an unpackaged build, in the source tree. Tests and the demo can
 * name a folder that provides what the source tree lacks.
 */
function locate(packaged: string[], unpackaged: string[]): string {
  const { isPackaged, resourcesPath, appPath } = installation;
  if (isPackaged) return path.join(resourcesPath, ...packaged);
  const own = path.join(appPath, ...unpackaged);
  const { VEXEL_TEST_CONNECTOR_RESOURCES: testResources } = process.env;
  const testPath = testResources && !existsSync(own) && path.join(testResources, ...packaged);
  return testPath && existsSync(testPath) ? testPath : own;
}

/** A path in the application's user-data folder, for programs that the application installs itself. */
export const inUserData = (...names: string[]): string => path.join(installation.userDataDir, ...names);

/** Returns the folder of the installed agent, for the PATH of terminals, or null if it doesn't exist. */
export function resolveHarnessPathDir(): string | null {
  const dir = locate(['vexel-harness', platformKey, 'bin'], ['resources', 'harness', platformKey, 'bin']);
  return existsSync(dir) ? dir : null;
}

/** The Node.js executable that runs connectors and their MCP servers. */
export function resolveNodeExecutable(): { command: string; env: Record<string, string> } {
  const name = `node${exe}`;
  return { command: locate(['node-bin', platformKey, name], ['resources', 'node-bin', platformKey, name]), env: {} };
}

export function resolveNodeBinDir(): string {
  return path.dirname(resolveNodeExecutable().command);
}

export function resolveAgentDesktopExecutable(): { command: string } {
  const name = `agent-desktop${exe}`;
  return { command: locate(['agent-desktop', platformKey, name], ['resources', 'agent-desktop', platformKey, name]) };
}

export function resolveMcpServerPath(name: string): string {
  return locate(['mcp-servers', name], ['packages', 'mcp-servers', name]);
}

export function resolveExtension(name: string): string {
  return locate(['extensions', name], ['packages', 'extensions', name]);
}

export function resolveConnectorSkillsDir(bundle: string): string {
  return locate(['connector-skills', bundle], ['resources', 'connector-skills', bundle]);
}

export function resolveTavrinSkillsDir(): string {
  return locate(['tavrin-skills'], ['resources', 'tavrin-skills']);
}

/** Returns npm's script. Unpackaged builds use the npm that belongs to the running Node.js. */
export function resolveNpmCli(): string {
  if (installation.isPackaged) return path.join(ensureNpxRuntimeMirror(), 'bin', 'npm-cli.js');
  const nodeDir = path.dirname(process.execPath);
  const modules = isWindows ? path.join(nodeDir, 'node_modules') : path.join(nodeDir, '..', 'lib', 'node_modules');
  return path.join(modules, 'npm', 'bin', 'npm-cli.js');
}

/**
 * Copies the installed npm to the user-data folder, and replaces the copy when the version of the application or of npm
 * changes. npm's dependencies are shipped as `npm_deps` and renamed to `node_modules` here.
 */
export function ensureNpxRuntimeMirror(): string {
  const source = path.join(installation.resourcesPath, 'npm-bin');
  const destination = inUserData('npm-runtime');
  const marker = `${installation.version}|${readBundledNpmVersion(source)}`;
  if (readTextOrNothing(path.join(destination, NPM_RUNTIME_MARKER)) === marker) return destination;

  const temporary = `${destination}.tmp-${process.pid}`;
  rmSync(temporary, { recursive: true, force: true });
  cpSync(source, temporary, { recursive: true });
  renameSync(path.join(temporary, 'npm_deps'), path.join(temporary, 'node_modules'));
  writeFileSync(path.join(temporary, NPM_RUNTIME_MARKER), marker);
  rmSync(destination, { recursive: true, force: true });
  renameSync(temporary, destination);
  return destination;
}

export function readBundledNpmVersion(dir: string): string {
  try {
    const parsed: unknown = JSON.parse(readFileSync(path.join(dir, 'package.json'), 'utf8'));
    const version = typeof parsed === 'object' && parsed !== null && 'version' in parsed ? parsed.version : undefined;
    return typeof version === 'string' ? version : 'unknown';
  } catch {
    return 'unknown';
  }
}

function readTextOrNothing(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}
