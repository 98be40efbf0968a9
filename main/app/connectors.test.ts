// Checks which events the page receives while connectors are connected, signed in and signed out, with the complete
// main process.
import fs from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { EXT_PROBE_MCP_SERVER_METHOD as PROBE } from '@/shared/acp/vendor';
import { connectorId } from '@/shared/mcp/servers';
import { gateIn } from '@/test/doubles/harness/gate';
import { useScriptedMain } from '@/test/support/scriptedMain';

const { dir, start, setScript, received } = useScriptedMain();
type Main = Awaited<ReturnType<typeof start>>;

const GRANOLA = connectorId('granola');
const signedIn = { methods: { [PROBE]: { result: { tools: [], needsAuth: false, error: null } } } };

const states = ({ events }: Main) =>
  events.flatMap((event) =>
    event.type === 'connectorAuthStateChanged' || event.type === 'connectorForgetStateChanged' ? [event.status] : [],
  );
const configFile = () => path.join(dir(), 'data', 'harness', 'mcp.json');

it('connects, signs in, and also informs a page that loads later; disconnecting undoes all of it', async () => {
  const main = await start(signedIn);
  const asked = [main.ask('connectConnector', 'granola'), main.ask('connectConnector', 'granola')];
  const applied = { status: 'applied', reload: { status: 'reloaded' }, view: { servers: [{ id: GRANOLA }] } };
  expect(await Promise.all(asked)).toMatchObject([applied, applied]);
  await main.next('connectorAuthStateChanged', ({ status }) => status === 'authenticated');
  main.root.connectorAuth.announceToPage();
  expect(await main.next('connectorAuthStateChanged')).toMatchObject({
    connectorId: 'granola',
    status: 'authenticated',
  });
  expect(await main.ask('connectConnector', 'granola')).toEqual({
    status: 'error',
    error: `server id already exists: ${GRANOLA}`,
  });

  expect(await main.ask('disconnectConnector', 'granola')).toMatchObject({ status: 'applied', view: { servers: [] } });
  await main.next('connectorForgetStateChanged');
  expect(states(main)).toEqual(['authenticating', 'authenticated', 'authenticated', 'forgotten']);
});

it('signs out between two sign-ins, however fast the user is', async () => {
  const gate = gateIn(dir());
  const main = await start({ methods: { [PROBE]: { ...signedIn.methods[PROBE], gate: gate.file } } });
  await main.ask('connectConnector', 'granola');
  await expect.poll(() => received(PROBE)).toHaveLength(1);
  expect(await main.ask('disconnectConnector', 'granola')).toMatchObject({ reload: { status: 'busy' } });
  await main.ask('connectConnector', 'granola');
  // The page offers no second sign-in, even while this one is waiting.
  expect(states(main)).toEqual(['authenticating', 'cancelled', 'authenticating']);
  gate.open();
  await main.next('connectorAuthStateChanged', ({ status }) => status === 'authenticated');
  expect(states(main).slice(3)).toEqual(['forgotten', 'authenticated']);
});

it('keeps the sign-in of a server until the agent no longer uses it', async () => {
  const gate = gateIn(dir());
  const main = await start({ methods: { [PROBE]: { ...signedIn.methods[PROBE], gate: gate.file } } });
  const probe = main.ask('probeMcpServer', { serverId: GRANOLA, server: { url: 'https://mcp.example' } });
  await expect.poll(() => received(PROBE)).toHaveLength(1);
  await main.ask('disconnectConnector', 'granola');
  gate.open();
  await probe;
  await main.next('connectorForgetStateChanged');
  const order = main.events.map(({ type }) => type).filter((type) => /^harnessRestarted|Forget/.test(type));
  expect(order).toEqual(['harnessRestarted', 'connectorForgetStateChanged']);
});

it('does not sign in for a connector that was disconnected again while its sign-out ran', async () => {
  const gate = gateIn(dir());
  const main = await start({ ...signedIn, forgetGrant: { gate: gate.file } });
  await main.ask('disconnectConnector', 'granola');
  await main.ask('connectConnector', 'granola');
  await main.ask('disconnectConnector', 'granola');
  gate.open();
  await main.next('connectorForgetStateChanged');
  await main.ask('getHarnessMcpConfig');
  expect(states(main)).toEqual(['authenticating', 'forgotten']);
});

it('repeats a failed sign-out before the next sign-in', async () => {
  const main = await start({ ...signedIn, forgetGrant: { reason: 'denied' } });
  await main.ask('disconnectConnector', 'granola');
  expect(await main.next('connectorForgetStateChanged')).toMatchObject({ status: 'failed' });
  await main.ask('retryConnectorForget', 'granola');
  expect(await main.next('connectorForgetStateChanged')).toMatchObject({ status: 'failed' });
  setScript(signedIn);
  await main.ask('connectConnector', 'granola');
  await main.next('connectorAuthStateChanged', ({ status }) => status === 'authenticated');
  expect(states(main)).toEqual(['failed', 'failed', 'authenticating', 'forgotten', 'authenticated']);
});

it('checks once per run which connectors are signed in', async () => {
  fs.mkdirSync(path.dirname(configFile()), { recursive: true });
  fs.writeFileSync(configFile(), JSON.stringify({ mcpServers: { [GRANOLA]: { url: 'https://mcp.example' } } }));
  const main = await start(signedIn);
  await main.ask('getHarnessMcpConfig');
  await main.ask('getHarnessMcpConfig');
  await main.next('connectorAuthStateChanged');
  await main.ask('getHarnessMcpConfig');
  expect(received(PROBE).map(({ params }) => params)).toMatchObject([{ serverName: GRANOLA, skipAuth: true }]);
  expect(states(main)).toEqual(['authenticated']);
});

it('changes nothing if a connector is unknown or cannot run, or if the file is damaged', async () => {
  const main = await start(signedIn);
  const refused = (text: string) => new RegExp(`^Invalid IPC payload for channel "\\w+": ${text}`);
  await expect(main.ask('connectConnector', 'other')).rejects.toThrow(refused('unknown connector id: other$'));
  await expect(main.ask('connectConnector', 'slack')).rejects.toThrow(/^Slack needs a program/);
  await expect(main.ask('runConnectorAuth', 'computer-use')).rejects.toThrow(refused('.* has no auth command'));
  await expect(main.ask('retryConnectorForget', 'computer-use')).rejects.toThrow(refused('.* has no forget command'));
  expect(fs.existsSync(configFile())).toBe(false);

  await main.ask('connectConnector', 'granola');
  await main.next('connectorAuthStateChanged', ({ status }) => status === 'authenticated');
  fs.writeFileSync(configFile(), fs.readFileSync(configFile(), 'utf8').slice(1));
  expect(await main.ask('disconnectConnector', 'granola')).toMatchObject({ status: 'error' });
  expect(states(main)).toEqual(['authenticating', 'authenticated']);
});
