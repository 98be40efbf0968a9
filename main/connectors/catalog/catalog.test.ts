import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { setInstallation } from '@/main/sessionProvider/process/harnessLaunch';
import { connectorServerId } from '@/shared/mcp/servers';
import { provideConnectorResources } from '@/test/doubles/connectors/resources';
import { useTempDir } from '@/test/support/tempDir';
import type { AuthCommand } from './authCommands';
import { getConnectorCatalog } from './catalog';
import { buildConnectorServer } from './connectorServer';
import { installConnectorSkills, uninstallConnectorSkills } from './connectorSkills';
import { assertDeletableConnectorDataDir } from './dataDirs';

const dir = useTempDir();
const at = (...names: string[]) => path.join(dir(), ...names);
const entryOf = (id: string) => getConnectorCatalog().find((entry) => entry.id === id)!;
const node = () => at('app/resources/node-bin', `${process.platform}-${process.arch}`, 'node');

beforeEach(() => {
  vi.stubEnv('HOME', at('home'));
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', at('data'));
  fs.mkdirSync(path.dirname(node()), { recursive: true });
  fs.symlinkSync(process.execPath, node());
  const places = { resourcesPath: '', appPath: at('app'), userDataDir: at('user-data') };
  setInstallation({ isPackaged: false, version: '1.0.0', ...places });
});
afterEach(() => vi.unstubAllEnvs());

it('offers the Google connectors only in unpackaged builds', () => {
  const ids = (isPackaged: boolean) => getConnectorCatalog(isPackaged).map(({ id }) => id);
  expect(ids(true).at(-1)).toBe('computer-use');
  expect(ids(false)).toEqual([...ids(true), 'google-gmail', 'google-drive', 'google-calendar']);
});

it.each([
  ['slack', 'Slack', 'app/packages/mcp-servers/slack-wrapper/dist/index.js'],
  ['google-gmail', 'Gmail', 'app/packages/mcp-servers/google-workspace-server/dist/index.js'],
  ['computer-use', 'Computer use', `app/resources/agent-desktop/${process.platform}-${process.arch}/agent-desktop`],
])('installs nothing for %s if its program is missing', async (id, name, program) => {
  await expect(buildConnectorServer(entryOf(id))).rejects.toThrow(
    new Error(`${name} needs a program that isn't included in this installation: ${at(program)}`),
  );
  expect(fs.existsSync(at('user-data'))).toBe(false);
});

it('creates a server entry for each type of connector', async () => {
  const resources = provideConnectorResources(at('stand-ins'), '/unused');
  vi.stubEnv('VEXEL_TEST_CONNECTOR_RESOURCES', resources);
  vi.stubEnv('VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR', at('google'));
  for (const [name, spec] of [
    ['atlassian', 'mcp-remote@0.15.1'],
    ['slack', 'slack-mcp-server@1.3.0'],
  ] as const) {
    fs.mkdirSync(at('user-data/connector-runtime', name), { recursive: true });
    fs.writeFileSync(at('user-data/connector-runtime', name, '.vexel-connector-version'), spec);
  }
  const server = (id: string) => buildConnectorServer(entryOf(id));
  const flags = { exposeResources: false, debug: false };
  const program = (args: unknown[], env: object) => ({ command: node(), args, env, ...flags, directTools: false });
  expect(await server('atlassian')).toEqual(
    program(
      [
        at('user-data/connector-runtime/atlassian/node_modules/mcp-remote/dist/proxy.js'),
        expect.stringMatching(/^https:.*\/v2\/mcp\?tools=all$/),
      ],
      { MCP_REMOTE_CONFIG_DIR: at('data/connectors/atlassian') },
    ),
  );
  expect(await server('slack')).toEqual(
    program([path.join(resources, 'mcp-servers/slack-wrapper/dist/index.js')], {
      SLACK_MCP_SERVER_ENTRY: at('user-data/connector-runtime/slack/node_modules/slack-mcp-server/bin/index.js'),
    }),
  );
  expect(await server('google-drive')).toEqual(
    program([path.join(resources, 'mcp-servers/google-workspace-server/dist/index.js')], {
      WORKSPACE_ENABLED_SERVICES: 'drive',
      VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR: at('google/google-drive'),
    }),
  );
  expect(await server('norvex-eu')).toEqual({ url: expect.stringMatching(/\/mcp$/), ...flags });
  expect(['atlassian', 'norvex-eu'].map((id) => connectorServerId(entryOf(id)))).toEqual([
    '__vexel-tavrin-connector__atlassian',
    'norvex-eu',
  ]);
});

it('installs the skills for this operating system, and uninstalls those for all systems', () => {
  const entry = entryOf('computer-use');
  const skills = at('skills');
  expect(() => installConnectorSkills(entry, skills)).toThrow(
    `computer-use skill "__vexel-tavrin-connector__computer-use" is not staged in ${at('app/resources/connector-skills/computer-use')}`,
  );
  vi.stubEnv('VEXEL_TEST_CONNECTOR_RESOURCES', provideConnectorResources(at('stand-ins'), '/unused'));
  const old = path.join(skills, '__vexel-tavrin-connector__computer-use/old.md');
  fs.mkdirSync(path.dirname(old), { recursive: true });
  fs.writeFileSync(old, '');
  const names = installConnectorSkills(entry, skills);
  expect(fs.readdirSync(skills)).toEqual(names);
  expect(names).toHaveLength(2);
  expect(fs.existsSync(old)).toBe(false);

  fs.mkdirSync(path.join(skills, '__vexel-tavrin-connector__computer-use-macos'), { recursive: true });
  fs.mkdirSync(path.join(skills, 'mine'));
  uninstallConnectorSkills(entry, skills);
  expect(fs.readdirSync(skills)).toEqual(['mine']);
});

describe('the credentials of a connector', () => {
  const run = ({ command, args, env }: AuthCommand) =>
    spawnSync(command, args, { env: { ...process.env, ...env }, encoding: 'utf8' });
  const atlassian = () => entryOf('atlassian');
  const store = (file: string, content: unknown) => {
    const target = at('data/connectors/atlassian', file);
    fs.mkdirSync(path.dirname(target), { recursive: true });
    fs.writeFileSync(target, JSON.stringify(content));
  };
  const lasting = (minutes: number) => ({ expires_at: Date.now() + minutes * 60_000 });

  it.each<[string, number, () => void]>([
    ['nothing is stored', 1, () => {}],
    ['one is valid for a while', 0, () => store('mcp-remote-v1/a_tokens.json', lasting(2))],
    ['it is about to expire', 1, () => store('mcp-remote-v1/a_tokens.json', lasting(0.5))],
    ['it has no expiry time', 1, () => store('mcp-remote-v1/a_tokens.json', { access_token: 'a' })],
    ['it is in another folder', 1, () => store('mcp-remote-0.1/a_tokens.json', lasting(2))],
    ['there are two', 1, () => ['a', 'b'].forEach((name) => store(`mcp-remote-v1/${name}_tokens.json`, lasting(2)))],
  ])('are checked without a browser: %s', (_name, status, provide) => {
    provide();
    expect(run(atlassian().checkCommand!()).status).toBe(status);
  });

  it('are deleted by a sign-out, which can be repeated', () => {
    store('mcp-remote-v1/a_tokens.json', lasting(2));
    for (const _time of [1, 2]) expect(run(atlassian().forgetCommand!())).toMatchObject({ status: 0, stderr: '' });
    expect(fs.readdirSync(at('data/connectors'))).toEqual([]);
  });

  it('are neither read nor deleted in a folder that contains other data', () => {
    const refused = ['/', at('home'), dir()];
    const [deletes, reads] = [atlassian().forgetCommand!(), atlassian().checkCommand!()];
    for (const folder of refused) {
      expect(() => assertDeletableConnectorDataDir(folder)).toThrow(
        `refusing to forget "${folder}": not a connector data directory`,
      );
      for (const [verb, { command, args }] of [
        ['delete', deletes],
        ['read', reads],
      ] as const) {
        expect(run({ command, args: [...args.slice(0, 2), folder] })).toMatchObject({
          status: 1,
          stderr: `refusing to ${verb} "${folder}": not a connector data directory\n`,
        });
      }
    }
    expect(run({ ...deletes, args: deletes.args.slice(0, 2) }).status).toBe(1);
    expect(() => assertDeletableConnectorDataDir(at('home/.config/connector'))).not.toThrow();
    vi.stubEnv('VEXEL_DESKTOP_GOOGLE_WORKSPACE_DATA_DIR', at('home'));
    expect(entryOf('google-gmail').forgetCommand).toThrow('refusing to forget');
  });
});
