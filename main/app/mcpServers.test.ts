// Checks MCP servers with the complete main process: what a connection test sends to the agent, and when the agent is
// restarted.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { registerLogSink } from '@/main/core/logging';
import { flushAcpTrace, setAcpLogDir } from '@/main/sessionProvider/process/acpTrace';
import { EXT_PROBE_MCP_SERVER_METHOD as PROBE } from '@/shared/acp/vendor';
import { resolveHarnessMcpConfigPath } from '@/shared/constants/paths';
import type { StoredMcpServer } from '@/shared/mcp/servers';
import { gateIn } from '@/test/doubles/harness/gate';
import { fakeWindow } from '@/test/support/fakeWindow';
import { useScriptedMain } from '@/test/support/scriptedMain';

const { dir, start, setScript, received } = useScriptedMain();
afterEach(() => setAcpLogDir(undefined));

const connected = { tools: [{ name: 'search' }], needsAuth: false, error: null };
const remote = { url: 'https://mcp.example' };
const saved = {
  ...remote,
  headers: { Authorization: 'Basic secret-of-header', Team: 'secret-of-"team"' },
  bearerToken: 'secret-of-bearer',
  oauth: { clientId: 'id', clientSecret: 'secret-of-client' },
};

function writeServers(mcpServers: object): void {
  fs.mkdirSync(path.join(dir(), 'data', 'harness'), { recursive: true });
  fs.writeFileSync(path.join(dir(), 'data', 'harness', 'mcp.json'), JSON.stringify({ mcpServers }));
}

it("uses the agent's configuration file, which is in the data folder in tests", () => {
  const env = { VEXEL_DESKTOP_CONFIG_DIR: '/data' };
  expect(resolveHarnessMcpConfigPath('/home', env)).toBe('/home/.config/vexel/harness/mcp.json');
  expect(resolveHarnessMcpConfigPath('/home', { ...env, VEXEL_E2E: '1' })).toBe('/data/harness/mcp.json');
});

it('sends the configuration whenever the window receives the focus', async () => {
  const { root, next } = await start();
  const window = fakeWindow({}, {});
  root.reattachHarnessMcpFocus(window);
  window.raise('focus');
  expect((await next('harnessMcpConfigChanged')).view.revision).toBeNull();
  writeServers({ saved });
  window.raise('focus');
  expect((await next('harnessMcpConfigChanged')).view.servers).toMatchObject([{ id: 'saved' }]);
});

it('adds the stored secrets to a probe unless new ones were typed, and passes skipAuth on unchanged', async () => {
  const { ask } = await start({ methods: { [PROBE]: { result: connected } } });
  writeServers({ saved });
  const { server } = (await ask('getHarnessMcpConfig')).servers[0]!;
  const typed = { ...remote, headers: { Team: 'new' }, bearerToken: 'new', oauth: { clientSecret: 'new' } };

  expect(await ask('probeMcpServer', { serverId: 'saved', server, skipAuth: true })).toEqual(connected);
  await ask('probeMcpServer', { serverId: 'saved', server: typed });
  await ask('probeMcpServer', { serverId: '__draft__', server: remote, skipAuth: false });
  expect(await ask('runHarnessMcpAction', { action: 'authenticate', serverId: 'saved' })).toEqual({
    status: 'dispatched',
  });
  expect(received(PROBE).map(({ params }) => params)).toStrictEqual([
    { serverName: 'saved', server: saved, skipAuth: true },
    { serverName: 'saved', server: { ...typed, headers: { ...saved.headers, Team: 'new' } } },
    { serverName: '__draft__', server: remote, skipAuth: false },
    { serverName: 'saved', server: saved, skipAuth: false },
  ]);
});

it('sends the page only the details of a tool that it shows, and limits them', async () => {
  const long = 'a'.repeat(1000);
  const tool = { name: 'search', title: long, description: long, inputSchema: { type: 'object' } };
  const others = Array.from({ length: 5000 }, (_, index) => ({ name: `tool-${index}` }));
  const tools = [{ name: long }, tool, ...others];
  const { ask } = await start({ methods: { [PROBE]: { result: { ...connected, tools, other: 1 } } } });
  const shown = { name: 'search', title: 'a'.repeat(300), description: 'a'.repeat(300) };
  expect(await ask('probeMcpServer', { serverId: 'a', server: remote })).toEqual({
    ...connected,
    tools: [shown, ...others.slice(0, 999)],
  });
});

it('refuses an invalid server before it reaches the agent or the file', async () => {
  const { ask } = await start();
  const both = { ...remote, command: 'run' };
  writeServers({ both });
  await expect(
    ask('applyHarnessMcpChanges', { baseRevision: null, changes: [{ op: 'add', id: 'a', server: both }] }),
  ).rejects.toThrow('change for server "a": server must have either a non-empty `command`');
  await expect(ask('probeMcpServer', { serverId: 'both', server: both })).rejects.toThrow('server must have either');
  await expect(ask('probeMcpServer', { serverId: 'constructor', server: remote })).rejects.toThrow('reserved key');
  await expect(ask('runHarnessMcpAction', { action: 'authenticate', serverId: 'both' })).rejects.toThrow(
    'authenticate: server "both" not found in mcp.json or has an unsupported shape',
  );
  expect(received(PROBE)).toEqual([]);
});

it('removes secrets from the errors in the page, the log and the trace, and shortens long ones', async () => {
  const logged = vi.fn();
  onTestFinished(registerLogSink(logged));
  setAcpLogDir(dir());
  const { ask } = await start();
  writeServers({ saved });
  const quote = `secret-of-header, secret-of-"team" and secret-of-bearer were refused for secret-of-client`;
  const hidden = '***, *** and *** were refused for ***';
  const encoded = [
    encodeURIComponent(saved.headers.Team),
    Buffer.from(saved.bearerToken).toString('base64'),
    'https://mcp.example/secret-of-path',
  ].join(' ');
  const probeAnswered = (answer: object) => {
    setScript({ methods: { [PROBE]: answer } });
    return ask('probeMcpServer', { serverId: 'saved', server: { url: `${remote.url}/secret-of-path`, oauth: {} } });
  };

  expect(await probeAnswered({ result: { ...connected, error: quote } })).toMatchObject({ error: hidden });
  await expect(probeAnswered({ error: { code: -32603, message: quote } })).rejects.toThrow(hidden);
  expect(await probeAnswered({ result: { ...connected, error: encoded } })).toMatchObject({
    error: '*** *** https://mcp.example/secret-of-path',
  });
  await expect(probeAnswered({ result: { quote } })).rejects.toThrow(`unexpected payload: {"quote":"${hidden}"}`);
  const args = [
    '--token=secret-of-option',
    '--header',
    'Key:secret-of-argument',
    'db://me:secret-of-address@host/x',
    '{"keys":["secret-of-json","secret-of-list,secret-of-item"]}',
    '--seed=of/an/+option/==',
  ];
  const env = { DATABASE: 'db://me:secret-of-variable@host/x' };
  const url = 'https://me:secret-of-p%40ssword@mcp.example/v1/secret-of-path/sse?key=1#secret-of-hash';
  const keys = [...JSON.stringify({ args, env }).matchAll(/secret-of-\w+/g), 'of/an/+option/=='].join(' ');
  const refused = async (error: string, server: StoredMcpServer) => {
    setScript({ methods: { [PROBE]: { result: { ...connected, error } } } });
    expect((await ask('probeMcpServer', { serverId: 'local', server })).error).toContain(error.slice(0, 20));
    setScript({ methods: { [PROBE]: { result: { error } } } });
    await expect(ask('probeMcpServer', { serverId: 'local', server })).rejects.toThrow('unexpected payload');
  };
  await refused(`${args.join(' ')}: ${keys} were refused`, { command: 'run', args, env });
  await refused('The server refused secret-of-p@ssword, secret-of-path and secret-of-hash', { url });
  const page = await probeAnswered({ result: { ...connected, error: quote.repeat(10_000) } });
  expect(page).toMatchObject({ error: expect.stringMatching(/^.{1000}…$/) });

  flushAcpTrace();
  const written = JSON.stringify(logged.mock.calls) + fs.readFileSync(path.join(dir(), 'logs', 'acp.jsonl'), 'utf8');
  expect(written).toContain(hidden);
  expect(written).toContain(PROBE);
  expect(written).not.toMatch(/secret-of|p@ss|of\/an/);
  expect(written).toContain('The server refused ***');
});

type Main = Awaited<ReturnType<typeof start>>;

it.each<[string, string, (main: Main) => Promise<unknown>]>([
  ['a turn', 'session/prompt', ({ send }) => send('Hello')],
  ['a probe', PROBE, ({ ask }) => ask('probeMcpServer', { serverId: 'a', server: { command: '/none' } })],
])('restarts the agent once %s has ended, and not before', async (_name, method, begin) => {
  const gate = gateIn(dir());
  const main = await start({ methods: { [method]: { gate: gate.file } } });
  const work = begin(main);
  await expect.poll(() => received(method)).toHaveLength(1);

  expect(await main.ask('reloadHarnessForMcpChanges')).toEqual({ status: 'busy', restartGeneration: 0 });
  expect(await main.ask('getAcpReadiness')).toBe(true);
  gate.open();
  await work;
  expect(await main.next('harnessRestarted')).toMatchObject({ restartGeneration: 1 });
  expect(await main.ask('getAcpReadiness')).toBe(false);
});

it('asks the next agent for the commands in the folder on screen', async () => {
  const { ask, next } = await start();
  const folderPath = path.join(dir(), 'project');
  fs.mkdirSync(folderPath);
  const { id: projectId } = await ask('createProject', { name: 'Project', folderPath });
  const offered = () => next('cwdAvailableCommands', ({ cwd }) => cwd === folderPath);
  await ask('prewarmCommandDiscovery', { scope: 'code', projectId });
  await offered();
  await ask('reloadHarnessForMcpChanges', { force: true });
  await ask('getCapabilities');
  await offered();
});

it('disconnects the subagents before it reports a restart', async () => {
  const main = await start();
  const turn = main.send([{ subagent: 'Search', steps: [{ run: 'true' }] }]);
  await main.next('requestApproval', ({ subagentSessionId }) => subagentSessionId !== undefined);
  await main.ask('reloadHarnessForMcpChanges', { force: true });
  await turn;
  const types = main.events.map(({ type }) => type);
  expect(types.filter((type) => type === 'subagentDisconnected' || type === 'harnessRestarted')).toEqual([
    'subagentDisconnected',
    'harnessRestarted',
  ]);
});

it('does not wait for a server that never answers if the user requests the restart', async () => {
  const gate = gateIn(dir());
  const main = await start({ methods: { [PROBE]: { never: true }, 'session/prompt': { gate: gate.file } } });
  const probed = main.ask('probeMcpServer', { serverId: 'a', server: remote });
  await expect.poll(() => received(PROBE)).toHaveLength(1);
  const turn = main.send('Hello');
  await expect.poll(() => received('session/prompt')).toHaveLength(1);

  expect(await main.ask('reloadHarnessForMcpChanges', { endProbes: true })).toMatchObject({ status: 'busy' });
  expect(await main.next('harnessRestartDeferred')).toMatchObject({ waitsFor: 'task' });
  gate.open();
  expect(await turn).toBe('delivered');
  await main.next('harnessRestartDeferred', ({ waitsFor }) => waitsFor === 'server');
  expect(await main.ask('reloadHarnessForMcpChanges', { endProbes: true })).toMatchObject({ status: 'reloaded' });
  expect(await probed).toMatchObject({ error: 'ACP connection closed' });
});

it('delays a restart for at most five minutes because of a server that never answers', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const main = await start({ methods: { [PROBE]: { never: true } } });
  const probed = main.ask('probeMcpServer', { serverId: 'a', server: remote });
  await expect.poll(() => received(PROBE)).toHaveLength(1);
  expect(await main.ask('reloadHarnessForMcpChanges')).toMatchObject({ status: 'busy' });
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  await main.next('harnessRestarted');
  expect(await probed).toMatchObject({ error: 'ACP connection closed' });
});

it('ends open probes with a result if a restart is forced, and drops the restart that was waiting', async () => {
  const { ask, events } = await start({ methods: { [PROBE]: { never: true } } });
  writeServers({ saved });
  const open = Promise.all([
    ask('probeMcpServer', { serverId: 'saved', server: remote }),
    ask('runHarnessMcpAction', { action: 'authenticate', serverId: 'saved' }),
  ]);
  await expect.poll(() => received(PROBE)).toHaveLength(2);

  expect(await ask('reloadHarnessForMcpChanges', { force: false })).toMatchObject({ status: 'busy' });
  expect(await ask('reloadHarnessForMcpChanges', { force: true })).toEqual({
    status: 'reloaded',
    restartGeneration: 1,
  });
  expect(await open).toEqual([
    { tools: [], needsAuth: false, error: 'ACP connection closed' },
    { status: 'no-session' },
  ]);
  expect(events.filter(({ type }) => type === 'harnessRestarted')).toEqual([
    { type: 'harnessRestarted', restartGeneration: 1 },
  ]);
});
