// The user's settings, stored in a JSON file that the user may edit at any time. This class loads and writes the file,
// notices external edits, finds the agent program that it names, and notifies the page and other services.
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import { CONFIG_SCHEMA_URL } from '@/shared/constants/build';
import { DEFAULT_UPDATE_SETTINGS } from '@/shared/constants/preferences';
import { cloneDefaultConfig, type DesktopConfig, type DesktopConfigPatch, defaultConfig } from '@/shared/types/config';
import { atomicWriteFile } from '../atomicWrite';
import { errorMessage, MainError } from '../errors';
import { KeyedWriteQueue } from '../keyedWriteQueue';
import { createLogger } from '../logging';
import type { PlatformHost } from '../platformHost';
import { makePrivateDir, makePrivateDirSync, PRIVATE_FILE_MODE } from '../privateFiles';
import { ChangeReporter } from '../watch/changeReporter';
import { migrateConfigSync } from './configMigrations';
import { reserveBackupPath } from './harnessConfigRepair';
import { configuredProgram, type HarnessLaunchTarget, type HarnessSearch } from './harnessSearch';
import { keepUnusable, parseConfig } from './parseConfig';

const log = createLogger('config');

type ConfigHost = Pick<PlatformHost, 'paths' | 'notify' | 'editor' | 'runtime' | 'emit'>;

/** A change was rejected, because writing it would have replaced a file that the user must fix first. */
export class ConfigUnreadableError extends MainError {
  readonly code = 'CONFIG_UNREADABLE';
}

class ConfigUnwritableError extends MainError {
  readonly code = 'CONFIG_UNWRITABLE';
}

export class ConfigManager {
  private config: DesktopConfig | undefined;
  /** The text of the file that `config` was read from; undefined if there is no file. */
  private knownText: string | undefined;
  /** Why the file could not be read; undefined if it could. */
  private configError: string | undefined;
  private readonly reporter = new ChangeReporter({ debounceMs: 200, report: () => this.loadConfig() });
  private readonly updates = new KeyedWriteQueue();
  private readonly listeners = new Set<(config: DesktopConfig) => void>();
  private packagingErrorNotified = false;
  private harnessMissing = false;
  private migrationRan = false;

  constructor(
    private readonly host: ConfigHost,
    private readonly resolveLaunchTarget: HarnessSearch,
  ) {}

  get executablePath(): string {
    return this.getConfig().vexel.executablePath;
  }

  /** The last load found no agent program that this build may start. */
  get isHarnessMissing(): boolean {
    return this.harnessMissing;
  }

  /** The file could not be read, and the defaults are used instead. */
  get isUnreadable(): boolean {
    return this.configError !== undefined;
  }

  getConfigPath(): string {
    return this.host.paths.configFile();
  }

  getConfig(): DesktopConfig {
    return this.config ?? this.loadConfig();
  }

  /** Also notices an external edit that was saved a moment ago, or that the watch missed. */
  getFreshConfig(): DesktopConfig {
    return this.config && this.isUpToDate(this.getConfigPath()) ? this.config : this.loadConfig();
  }

  // ---- Loading

  loadConfig(): DesktopConfig {
    const file = this.getConfigPath();
    if (!this.migrationRan) {
      this.migrationRan = true;
      migrateConfigSync(file);
    }
    let config = cloneDefaultConfig();
    this.configError = undefined;
    try {
      this.knownText = readIfPresent(file);
      if (this.knownText !== undefined) config = parseConfig(this.knownText);
    } catch (error) {
      this.configError = errorMessage(error);
      this.host.notify.error(`Failed to parse config file: ${this.configError}`);
    }
    this.config = config;
    this.resolveHarness(config);
    this.ensureAnalyticsDeviceId();
    this.fireConfigChanged();
    return this.config;
  }

  /** Call this when a page has loaded, so that it receives the current status and every notice. */
  announceToPage(): void {
    this.packagingErrorNotified = false;
    this.loadConfig();
  }

  private resolveHarness(config: DesktopConfig): void {
    const { isPackaged, resourcesPath } = this.host.runtime;
    const { platform, arch } = process;
    const { VEXEL_CLI_PATH: named = '' } = process.env;
    const wanted = named || config.vexel.executablePath || defaultConfig.vexel.executablePath;
    const target = this.resolveLaunchTarget({ isPackaged, resourcesPath, platform, arch }, wanted);
    if (target.ok) config.vexel.executablePath = target.command;
    // If VEXEL_CLI_PATH names a program that doesn't exist, the search continues. Tell the user if it finds another
    // agent.
    const program = configuredProgram(named);
    if (program && target.ok && target.source === 'detected' && target.command !== program)
      this.host.notify.error(
        `VEXEL_CLI_PATH: there is no program at ${program}, so ${target.command} is used instead.`,
      );
    this.reportHarness(target, wanted);
  }

  private reportHarness(target: HarnessLaunchTarget, wanted: string): void {
    const status = {
      type: 'configStatus',
      configValid: this.configError === undefined,
      ...(this.configError !== undefined && { configError: this.configError, configFile: this.getConfigPath() }),
    } as const;
    if (target.ok) {
      this.host.emit({ ...status, resolvedCliPath: target.command });
      if (this.harnessMissing) this.host.emit({ type: 'cliStatus', state: 'starting' });
      this.harnessMissing = false;
      return;
    }
    this.harnessMissing = true;
    if (target.reason === 'bundled-harness-missing') {
      const { reason, expectedPath } = target;
      if (!this.packagingErrorNotified) {
        this.packagingErrorNotified = true;
        this.host.notify.error(
          `Bundled Vexel harness is missing or not executable at ${expectedPath}. ` +
            'This Vexel Tavrin installation is broken — please reinstall.',
        );
      }
      this.host.emit({ ...status, launchError: { reason, expectedPath } });
      return;
    }
    const message = `Failed to resolve Vexel binary: ${wanted} does not exist or is not accessible.`;
    this.host.notify.error(message);
    this.host.emit(status);
    this.host.emit({ type: 'cliStatus', state: 'failed', message });
  }

  /** Usage counts need an anonymous id, which is created once and stored with the preferences. */
  private ensureAnalyticsDeviceId(): void {
    if (!this.config || this.config.preferences.analytics?.deviceId) return;
    const deviceId = randomUUID();
    const withId = ({ preferences }: DesktopConfig): DesktopConfig['preferences'] => ({
      ...preferences,
      analytics: { ...preferences.analytics, deviceId: preferences.analytics?.deviceId || deviceId },
    });
    this.config.preferences = withId(this.config);
    if (this.configError !== undefined) return;
    // Create the patch only when the update runs, so that it contains preferences that were saved in the meantime.
    this.enqueue((current) => ({ preferences: withId(current) })).catch((error) =>
      this.host.notify.error(`Failed to persist analytics device id: ${errorMessage(error)}`),
    );
  }

  // ---- Changes by the application

  /** Changes are written one at a time, in the order of the calls. If one fails, only that call rejects. */
  updateConfig(patch: DesktopConfigPatch): Promise<void> {
    return this.enqueue(() => patch);
  }

  private enqueue(makePatch: (current: DesktopConfig) => DesktopConfigPatch): Promise<void> {
    return this.updates.enqueue('', () => this.applyUpdate(makePatch));
  }

  private async applyUpdate(makePatch: (current: DesktopConfig) => DesktopConfigPatch): Promise<void> {
    const file = this.getConfigPath();
    // An external edit that was saved a moment ago must not be overwritten.
    const current = this.getFreshConfig();
    if (this.configError !== undefined) {
      throw new ConfigUnreadableError(
        `The change was not saved because the configuration file can't be read (${this.configError}). ` +
          `Fix or delete ${file}, then try again.`,
      );
    }
    const patch = makePatch(current);
    const env = patch.vexel?.env ?? current.vexel.env;
    const record: DesktopConfig = {
      vexel: { executablePath: patch.vexel?.executablePath ?? current.vexel.executablePath, ...(env && { env }) },
      debug: patch.debug ?? current.debug,
      // Keep the file's version, even if it is old or missing, so that the next startup migrates the file.
      ...(current.configVersion !== undefined && { configVersion: current.configVersion }),
      notifications: patch.notifications ?? current.notifications,
      updates: patch.updates ?? current.updates,
      preferences: keepUnusable(patch.preferences ?? current.preferences, current.preferences, this.knownText ?? '{}'),
      welcomeProbeShown: patch.welcomeProbeShown ?? current.welcomeProbeShown,
    };
    const text = JSON.stringify(record, null, 2);
    try {
      await makePrivateDir(path.dirname(file));
      if (this.knownText?.trimStart().startsWith('[')) keepCopy(file);
      await atomicWriteFile(file, text);
    } catch (error) {
      log.error('the configuration could not be written', error);
      const advice = `Check that the disk isn't full and that ${file} is writable, then try again.`;
      throw new ConfigUnwritableError(`The change was not saved. ${advice}`, error);
    }
    this.knownText = text;
    this.config = parseConfig(text);
    // Find out which program will be used now. This may not be the one at the new path, e.g. because a packaged build
    // always starts its own agent.
    if (record.vexel.executablePath !== current.vexel.executablePath) this.resolveHarness(this.config);
    this.host.emit({ type: 'configChanged' });
  }

  private isUpToDate(file: string): boolean {
    try {
      return readIfPresent(file) === this.knownText;
    } catch {
      return false;
    }
  }

  // ---- External changes

  watchConfig(): void {
    const file = this.getConfigPath();
    void this.reporter.subscribeTo(file, { isOutdated: () => !this.isUpToDate(file) });
  }

  /**
   * Opens the file in the user's editor. If the file doesn't exist, it is created with some initial content. Rejects if
   * no program can open it.
   */
  async openConfigInEditor(): Promise<void> {
    const file = this.getConfigPath();
    if (!fs.existsSync(file)) {
      makePrivateDirSync(path.dirname(file));
      const seed = { $schema: CONFIG_SCHEMA_URL, vexel: {}, updates: { ...DEFAULT_UPDATE_SETTINGS } };
      fs.writeFileSync(file, JSON.stringify(seed, null, 2), { mode: PRIVATE_FILE_MODE });
    }
    await this.host.editor.openFile(file);
  }

  // ---- Listeners in the main process

  /** The listener receives the configuration after every load. Returns a function that removes it. */
  onConfigChanged(listener: (config: DesktopConfig) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private fireConfigChanged(): void {
    for (const listener of [...this.listeners]) {
      try {
        listener(this.config ?? defaultConfig);
      } catch (error) {
        log.warn('config listener failed', error);
      }
    }
  }

  dispose(): void {
    this.reporter.dispose();
    this.listeners.clear();
  }
}

/** A file that contains a list counts as empty, but the user may have written it, so this keeps a copy. */
function keepCopy(file: string): void {
  const timestamp = new Date().toISOString().replaceAll(':', '-');
  fs.copyFileSync(file, reserveBackupPath(path.join(path.dirname(file), 'backups'), path.basename(file), timestamp));
}

function readIfPresent(file: string): string | undefined {
  return fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : undefined;
}
