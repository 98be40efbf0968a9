import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { createPathTable } from '@/shared/constants/paths';
import { useTempDir } from '@/test/support/tempDir';
import { PlatformHost } from '../platformHost';
import { ConfigManager } from './configManager';
import type { HarnessLaunchTarget } from './harnessSearch';

const dir = useTempDir();
const harness = '/opt/vexel';
let file: string;
let events: MainEvent[];
let target: HarnessLaunchTarget;
let managers: ConfigManager[];

beforeEach(() => {
  file = path.join(dir(), 'data', 'config.json');
  fs.mkdirSync(path.dirname(file));
  events = [];
  managers = [];
  target = { ok: true, command: harness, source: 'detected' };
});
afterEach(async () => {
  vi.unstubAllEnvs();
  managers.forEach((manager) => manager.dispose());
  // Lets running writes finish before the folder is removed.
  await Promise.allSettled(managers.map((manager) => manager.updateConfig({})));
});

function start(): ConfigManager {
  const home = dir();
  const host = new PlatformHost({
    store: { get: () => undefined, set: async () => {} },
    emit: (event) => events.push(event),
    shell: { openPath: async () => {}, openUrl: async () => {}, revealItem: async () => {} },
    dialog: { showOpenDialog: async () => [] },
    paths: createPathTable(() => ({ dataDir: path.join(home, 'data'), cliConfigFile: '', harnessConfigDir: '' })),
  });
  const manager = new ConfigManager(host, () => target);
  managers.push(manager);
  return manager;
}

const write = (value: unknown) => fs.writeFileSync(file, typeof value === 'string' ? value : JSON.stringify(value));
const stored = () => JSON.parse(fs.readFileSync(file, 'utf8')) as Record<string, unknown>;
const analytics = { deviceId: 'known' };
const takeEvents = () => events.splice(0);
const lastStatus = () => events.findLast((event) => event.type === 'configStatus');

describe('loading', () => {
  it('starts without a file, and the first write creates one', async () => {
    const manager = start();
    expect(manager.getConfig()).toMatchObject({ vexel: { executablePath: harness }, configVersion: 6, debug: false });
    const { deviceId } = manager.getConfig().preferences.analytics!;
    await manager.updateConfig({});
    expect(stored()).toMatchObject({ configVersion: 6, preferences: { analytics: { deviceId } } });
    expect(takeEvents().map((event) => event.type)).toEqual(['configStatus', 'configChanged', 'configChanged']);
  });

  it('treats fields of the wrong type as missing', () => {
    write({
      configVersion: 6,
      vexel: { executablePath: 5 },
      updates: { channel: 'beta', autoDownload: false },
      notifications: { onError: false },
      preferences: null,
    });
    const config = start().getConfig();
    expect(config.updates).toEqual({ autoDownload: false, channel: 'latest' });
    expect(config.notifications).toMatchObject({ onError: false, enabled: true });
    expect(config.preferences).toEqual({ analytics: { deviceId: expect.any(String) } });
  });

  it('drops only the preferences that would make every save fail', () => {
    const chat = { defaultModel: 'm', own: 1 };
    const wrong = { code: 'x', remoteWorkspace: { workspaceId: 1 }, general: { defaultMode: 'nope' } };
    write({ configVersion: 6, preferences: { ...wrong, analytics, own: 1, chat: { ...chat, defaultAutoMemory: 0 } } });
    expect(start().getConfig().preferences).toEqual({ analytics, own: 1, chat, general: {} });
  });

  it('reads the agent settings of the first versions', () => {
    const agentServers = [
      { command: 'other', env: { A: '1' } },
      { command: 'vexel --acp', env: { B: '2' } },
    ];
    write({ configVersion: 6, agentServers, preferences: { analytics } });
    expect(start().getConfig().vexel.env).toEqual({ B: '2' });
  });

  it('notifies the page if no agent is found and when one is found again, even if the page loads later', () => {
    write({ configVersion: 6, preferences: { analytics } });
    target = { ok: false, reason: 'not-found' };
    const manager = start();
    manager.loadConfig();
    takeEvents();
    manager.announceToPage();
    const message = 'Failed to resolve Vexel binary: vexel does not exist or is not accessible.';
    expect(takeEvents()).toEqual([
      { type: 'notify', level: 'error', message },
      { type: 'configStatus', configValid: true },
      { type: 'cliStatus', state: 'failed', message },
    ]);
    target = { ok: true, command: harness, source: 'detected' };
    manager.announceToPage();
    expect(takeEvents()).toEqual([
      { type: 'configStatus', configValid: true, resolvedCliPath: harness },
      { type: 'cliStatus', state: 'starting' },
    ]);
    target = { ok: false, reason: 'bundled-harness-missing', expectedPath: '/app/vexel' };
    manager.loadConfig();
    manager.loadConfig();
    expect(takeEvents().map((event) => event.type)).toEqual(['notify', 'configStatus', 'configStatus']);
  });

  it('reports which program is used instead if there is none at VEXEL_CLI_PATH', () => {
    write({ configVersion: 6, preferences: { analytics } });
    const notices = (named: string) => {
      vi.stubEnv('VEXEL_CLI_PATH', named);
      start().loadConfig();
      return takeEvents().flatMap((event) => (event.type === 'notify' ? event.message : []));
    };
    expect(notices('/lost/vexel')).toEqual([
      `VEXEL_CLI_PATH: there is no program at /lost/vexel, so ${harness} is used instead.`,
    ]);
    expect([...notices(harness), ...notices('vexel')]).toEqual([]);
    target = { ok: true, command: harness, source: 'bundled' };
    expect(notices('/lost/vexel')).toEqual([]);
  });
});

describe('a file that does not parse', () => {
  it('is reported with the reason and never overwritten', async () => {
    const broken = '{ "debug": tru }';
    write(broken);
    const manager = start();
    expect(manager.getConfig().debug).toBe(false);
    expect(lastStatus()).toMatchObject({
      configValid: false,
      configError: expect.stringMatching(/JSON/),
      configFile: file,
    });
    await expect(manager.updateConfig({ debug: true })).rejects.toMatchObject({ code: 'CONFIG_UNREADABLE' });
    expect(fs.readFileSync(file, 'utf8')).toBe(broken);

    write({ configVersion: 6, preferences: { analytics } });
    await manager.updateConfig({ debug: true });
    expect(stored()).toMatchObject({ debug: true, preferences: { analytics } });
  });

  it.each(['null', '5', '"text"'])('is also reported if it contains only %s', (text) => {
    write(text);
    start().loadConfig();
    expect(lastStatus()).toMatchObject({ configValid: false });
  });
});

describe('changes by the application', () => {
  it('merge the agent settings and replace everything else completely', async () => {
    write({
      configVersion: 6,
      vexel: { env: { A: '1' } },
      preferences: { analytics, general: { defaultMode: 'code' } },
    });
    const manager = start();
    await manager.updateConfig({
      vexel: { executablePath: 'mine' },
      preferences: { analytics, chat: { defaultModel: 'm' } },
    });
    expect(stored()).toMatchObject({ vexel: { executablePath: 'mine', env: { A: '1' } } });
    expect(stored().preferences).toEqual({ analytics, chat: { defaultModel: 'm' } });
    await manager.updateConfig({ debug: true });
    expect(stored()).toMatchObject({ debug: true, updates: { autoDownload: true, channel: 'latest' } });
  });

  it('keep values that only a newer version knows, and a copy of a file that contained a list', async () => {
    const newer = { general: { defaultMode: 'newer' }, remoteWorkspace: 'newer', chat: { defaultModel: 'm' } };
    write(`\uFEFF${JSON.stringify({ configVersion: 6, preferences: { analytics, ...newer } })}`);
    const manager = start();
    const { preferences } = manager.getConfig();
    expect(preferences).toEqual({ analytics, general: {}, chat: { defaultModel: 'm' } });
    await manager.updateConfig({ preferences: { ...preferences, chat: {} } });
    expect(stored().preferences).toEqual({ analytics, ...newer, chat: {} });
    await manager.updateConfig({ preferences: { ...preferences, general: { defaultMode: 'code' } } });
    expect(stored().preferences).toMatchObject({ general: { defaultMode: 'code' }, remoteWorkspace: 'newer' });

    write('[{ "debug": true }]');
    await manager.updateConfig({ debug: true });
    const backups = path.join(path.dirname(file), 'backups');
    const copies = fs.readdirSync(backups).map((name) => fs.readFileSync(path.join(backups, name), 'utf8'));
    expect(copies).toEqual(['[{ "debug": true }]']);
  });

  it('keep their order, and a failed one only affects its caller', async () => {
    write({ configVersion: 6, preferences: { analytics } });
    const manager = start();
    manager.getConfig();
    const impossible = { preferences: { analytics, loop: 1n } } as never;
    const results = await Promise.allSettled([
      manager.updateConfig({ debug: true }),
      manager.updateConfig(impossible),
      manager.updateConfig({ welcomeProbeShown: true }),
    ]);
    expect(results.map((result) => result.status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
    expect(stored()).toMatchObject({ debug: true, welcomeProbeShown: true });
  });

  it('keep an external edit that was just saved, and preferences that are saved while the device id is created', async () => {
    write({ configVersion: 6, preferences: { analytics } });
    const manager = start();
    manager.getConfig();
    write({ configVersion: 6, debug: true, preferences: {} });
    await manager.updateConfig({ preferences: { chat: { defaultModel: 'm' } } });
    await manager.updateConfig({});
    expect(stored()).toMatchObject({
      debug: true,
      preferences: { chat: { defaultModel: 'm' }, analytics: { deviceId: expect.any(String) } },
    });
  });
});

describe('external changes', () => {
  const replace = (value: unknown) => {
    fs.writeFileSync(`${file}.new`, JSON.stringify(value));
    fs.renameSync(`${file}.new`, file);
  };

  it('are noticed when an editor writes, replaces or creates the file, and when its folder exists again', async () => {
    const manager = start();
    manager.getConfig();
    await manager.updateConfig({});
    const seen = vi.fn();
    manager.onConfigChanged(() => {
      throw new Error('broken listener');
    });
    manager.onConfigChanged((config) => seen(config.preferences.chat?.defaultModel));
    manager.watchConfig();
    const content = (model: string) => ({
      configVersion: 6,
      preferences: { analytics, chat: { defaultModel: model } },
    });
    replace(content('replaced'));
    await expect.poll(() => seen).toHaveBeenLastCalledWith('replaced');
    replace(content('again'));
    await expect.poll(() => seen).toHaveBeenLastCalledWith('again');
    write(content('written'));
    await expect.poll(() => seen).toHaveBeenLastCalledWith('written');

    fs.renameSync(path.dirname(file), path.join(dir(), 'away'));
    fs.mkdirSync(path.dirname(file));
    write(content('moved'));
    await expect.poll(() => seen).toHaveBeenLastCalledWith('moved');
    write(content('watched again'));
    await expect.poll(() => seen).toHaveBeenLastCalledWith('watched again');
  });

  it('are also noticed in a file that the application has created for the editor', async () => {
    const manager = start();
    const seen = vi.fn();
    manager.onConfigChanged(seen);
    manager.watchConfig();
    await manager.openConfigInEditor();
    expect(Object.keys(stored())).toEqual(['$schema', 'vexel', 'updates']);
    await expect.poll(() => seen).toHaveBeenCalled();
  });
});
