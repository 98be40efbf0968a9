/*
 * Runs the startup refresh on real files in a temporary folder that stands for the installation,
 * the user's data and the agent's folder. The configuration service is the real one, while the
 * event sender and the agent's restart only add to a shared list, so that the tests can check
 * their order. Each test passes the servers to `start`, and a second call in the same test acts as
 * the next startup.
 */
import fs from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { setInstallation } from '@/main/sessionProvider/process/harnessLaunch';
import { connectorId } from '@/shared/mcp/servers';
import { useTempDir } from '@/test/support/tempDir';
import { refreshConnectorsOnStartup } from './connectorStartup';
import { createHarnessMcpConfigService, HarnessMcpConfigService } from './mcpConfig/configService';
import { ATLASSIAN_RUNTIME } from './runtimes/connectorRuntimes';

const dir = useTempDir();
const inDir = (...names: string[]) => path.join(dir(), ...names);
const ATLASSIAN = connectorId('atlassian');
const COMPUTER_USE = connectorId('computer-use');
/**
 * Written out instead of imported, so that renaming the variable in the application makes these
 * tests fail.
 */
const DATA_DIR = 'MCP_REMOTE_CONFIG_DIR';

function write(file: string, text: string): void {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, text);
}

beforeEach(() => {
  const version = '1';
  setInstallation({ isPackaged: true, resourcesPath: dir(), appPath: dir(), userDataDir: dir(), version });
  // The marker contains the expected spec, so the runtime counts as installed and the tests
  // download nothing.
  write(inDir('connector-runtime', 'atlassian', '.vexel-connector-version'), ATLASSIAN_RUNTIME.spec);
  // All variants are staged, but only two folders are installed: on Linux, the general one and the
  // one ending in `-linux`.
  for (const name of [COMPUTER_USE, `${COMPUTER_USE}-linux`, `${COMPUTER_USE}-macos`, `${COMPUTER_USE}-windows`])
    write(inDir('connector-skills', 'computer-use', name, 'SKILL.md'), name);
});

/** Returns what happened, in order, and the resulting servers. */
async function start(mcpServers: Record<string, unknown>) {
  const file = inDir('harness', 'mcp.json');
  // Replaces the configuration on each call, whereas the skills folder keeps what an earlier call
  // in the same test has left there.
  write(file, JSON.stringify({ mcpServers }));
  const skillsDir = inDir('harness', 'skills');
  const steps: string[] = [];
  await refreshConnectorsOnStartup({
    emit: ({ type }) => steps.push(type),
    config: createHarnessMcpConfigService({ filePath: file, revealPath: async () => {} }),
    reloadHarness: async () => steps.push('restart'),
    skillsDir,
  });
  const skills = fs.existsSync(skillsDir) ? fs.readdirSync(skillsDir) : [];
  return { steps, skills, servers: JSON.parse(fs.readFileSync(file, 'utf8')).mcpServers };
}

// The second case is recognised by its first argument, with Windows separators on any system. The
// third doesn't mention `mcp-remote` at all: an absolute command that no longer exists is enough.
it.each([
  ['the package runner', { command: '/usr/bin/npx', args: ['-y', 'mcp-remote@latest', 'https://old.example'] }],
  ['its script', { command: 'C:\\node.exe', args: ['C:\\npm\\bin\\npx-cli.js', 'mcp-remote', 'https://old.example'] }],
  ['a program that no longer exists', { command: '/moved/node', args: ['/data/proxy.js', 'https://old.example'] }],
])('rewrites an Atlassian entry that starts %s, and restarts the agent once', async (_name, old) => {
  const { steps, servers } = await start({ [ATLASSIAN]: { ...old, env: { TEAM: 'a' }, note: 'mine' } });
  expect(steps).toEqual(['harnessMcpConfigChanged', 'restart']);
  expect(servers[ATLASSIAN]).toMatchObject({
    args: [expect.stringContaining(inDir('connector-runtime', 'atlassian')), expect.stringContaining('https://')],
    // The sign-in is stored where the sign-out looks for it.
    env: { TEAM: 'a', [DATA_DIR]: expect.stringContaining('atlassian') },
    note: 'mine',
  });
  // A rewritten entry must not count as outdated, or the agent would restart after every startup.
  expect((await start(servers)).steps).toEqual([]);
});

it('keeps every other entry, and a folder that the user has chosen for the sign-in', async () => {
  const old = { command: 'npx', args: ['mcp-remote'] };
  // `mine` has outdated arguments but another id. The Atlassian entry runs npx with a different
  // package, and the number checks that arguments that aren't strings are tolerated.
  const others = { mine: old, [ATLASSIAN]: { ...old, args: ['other', 5] } };
  expect(await start(others)).toMatchObject({ steps: [], servers: others });
  const { servers } = await start({ [ATLASSIAN]: { ...old, env: { [DATA_DIR]: '/mine' } } });
  expect(servers[ATLASSIAN].env).toEqual({ [DATA_DIR]: '/mine' });
});

it('uses the current content of the file after installing the new program', async () => {
  const server = { command: 'npx', args: ['mcp-remote'] };
  const before = { revision: 'old', filePath: '', servers: [{ id: ATLASSIAN, kind: 'stdio' as const, server }] };
  // Only the first read returns this old view. The update must use the revision of a second read,
  // or it would not be applied. The old view also lacks the computer use entry, so the two skills
  // show that the file was read again.
  vi.spyOn(HarnessMcpConfigService.prototype, 'getConfig').mockResolvedValueOnce(before);
  const { steps, skills } = await start({ [ATLASSIAN]: server, [COMPUTER_USE]: { command: '/agent-desktop' } });
  expect(steps).toEqual(['harnessMcpConfigChanged', 'restart']);
  expect(skills).toHaveLength(2);
});

it('keeps the old entry if the new program cannot be installed', async () => {
  fs.rmSync(inDir('connector-runtime'), { recursive: true });
  const servers = { [ATLASSIAN]: { command: 'npx', args: ['mcp-remote'] } };
  // The failed installation is caught inside the migration, so no event is sent and the agent
  // isn't restarted.
  expect(await start(servers)).toMatchObject({ steps: [], servers });
});

it('installs and removes a connector’s skills together with its entry', async () => {
  const { skills } = await start({ [COMPUTER_USE]: { command: '/agent-desktop' } });
  expect(skills).toHaveLength(2);
  expect(skills).toContain(COMPUTER_USE);
  write(inDir('harness', 'skills', 'mine', 'SKILL.md'), '');
  // Only folder names derived from the connector's id are removed, so the user's own skill
  // remains.
  expect((await start({})).skills).toEqual(['mine']);
});
