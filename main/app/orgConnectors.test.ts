// Checks the organization's connectors with the complete main process: the requests to the gateway, the entry in the
// agent's configuration file, and when the agent is restarted.
import fs from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { queueOrgConnectorCallbackUrl } from '@/main/core/schemes/callbackUrls';
import { ORGANIZATION_HEADER } from '@/shared/constants/build';
import { ORG_GATEWAY_MCP_SERVER_ID } from '@/shared/mcp/servers';
import { ORGANIZATIONS, readAccount } from '@/test/doubles/harness/accountFile';
import { useScriptedMain } from '@/test/support/scriptedMain';

const { dir, start } = useScriptedMain();
type Main = Awaited<ReturnType<typeof start>>;

const mcpFile = () => path.join(dir(), 'data', 'harness', 'mcp.json');
const gatewayEntry = () => JSON.parse(fs.readFileSync(mcpFile(), 'utf8')).mcpServers[ORG_GATEWAY_MCP_SERVER_ID];
const entryHeaders = () => (fs.existsSync(mcpFile()) ? gatewayEntry()?.headers : undefined);
const restarts = ({ events }: Main) => events.filter(({ type }) => type === 'harnessRestarted').length;

const keyHeaders = () => ({ Authorization: `Bearer ${readAccount().apiKey}` });

const TIDES_CONNECTED = { 'tide-service': 'CONNECTION_STATE_CONNECTED' } as const;

async function startSignedIn(): Promise<Main> {
  vi.stubEnv('VEXEL_TEST_CALLBACK_ROUTE', '1');
  const main = await start({ signedIn: false });
  await main.ask('getAuthStatus');
  await main.ask('authenticate');
  return main;
}

/** Acts as the browser: the user gives consent at the address that was opened last. */
async function consent({ opened }: Main, count: number): Promise<void> {
  await expect.poll(() => opened).toHaveLength(count);
  const state = new URL(opened.at(-1)!).searchParams.get('state');
  queueOrgConnectorCallbackUrl('vexel://oauth/callback?code=any&state=foreign');
  queueOrgConnectorCallbackUrl(`vexel://oauth/callback?code=any&state=${state}`);
}

async function connect(main: Main, id: string): Promise<void> {
  const count = main.opened.length + 1;
  const connected = main.ask('connectOrgConnector', id);
  await consent(main, count);
  expect(await connected).toEqual({ status: 'ok' });
}

it('gives the agent the tools of a connector, and removes them with the last connector', async () => {
  const main = await startSignedIn();
  expect(await main.ask('getOrgConnectors')).toMatchObject({
    status: 'ok',
    connectors: [{ id: 'berths', callerState: 'CONNECTION_STATE_UNSPECIFIED' }, { id: 'dues' }, { id: 'tides' }],
  });
  await connect(main, 'dues');
  // Without this event, the MCP settings would show the new entry as a change by another program.
  expect(main.events).toContainEqual({ type: 'harnessMcpConfigChanged', view: await main.ask('getHarnessMcpConfig') });
  expect(gatewayEntry()).toEqual({
    type: 'http',
    url: `${main.api.url}/mcp`,
    headers: keyHeaders(),
  });
  await main.send(`/script mcp ${ORG_GATEWAY_MCP_SERVER_ID} berths_search`);
  expect(JSON.stringify(main.events)).toContain('Berth Register: all quiet in the harbour.');
  // The agent caches the list of tools of each server.
  const listTools = () => main.send(`/script mcp list ${ORG_GATEWAY_MCP_SERVER_ID}`);
  await listTools();
  expect(JSON.stringify(main.events)).not.toContain('tides_search');

  const before = [fs.readFileSync(mcpFile(), 'utf8'), restarts(main)];
  await main.ask('getOrgConnectors');
  await main.ask('getOrgConnectors');
  expect([fs.readFileSync(mcpFile(), 'utf8'), restarts(main)]).toEqual(before);

  await connect(main, 'tides');
  await listTools();
  expect(JSON.stringify(main.events)).toContain('tides_search');
  expect(await main.ask('disconnectOrgConnector', 'tides')).toEqual({ status: 'ok' });
  expect(gatewayEntry()).toBeDefined();
  expect(await main.ask('disconnectOrgConnector', 'berths')).toEqual({ status: 'ok' });
  expect(gatewayEntry()).toBeUndefined();
});

it('follows connections that were made elsewhere', async () => {
  const main = await startSignedIn();
  await main.ask('getOrgConnectors');
  main.api.setScript({ callerStates: TIDES_CONNECTED });
  const before = restarts(main);
  await Promise.all([main.ask('getOrgConnectors'), main.ask('getOrgConnectors')]);
  // Poll here, because only the latest list updates the agent, and that may be the one that is loaded automatically
  // after the sign-in.
  await expect.poll(() => [entryHeaders(), restarts(main)]).toEqual([keyHeaders(), before + 1]);
});

it('gives the agent the tools of the signed-in user, and removes the key when the user signs out', async () => {
  const main = await start({ signedIn: false, sso: 'organizations' });
  main.api.setScript({ callerStates: TIDES_CONNECTED });
  const chooseOrganization = async (id: string) => {
    const { requestId } = await main.ask('ssoBegin');
    await main.ask('ssoAwait', requestId);
    await main.ask('ssoSelectOrg', requestId, id);
  };
  for (const { id } of ORGANIZATIONS) {
    await chooseOrganization(id);
    await expect.poll(entryHeaders).toEqual({ [ORGANIZATION_HEADER]: id });
  }
  await main.ask('logout');
  for (let time = 0; time < 2; time += 1) {
    await main.ask('authenticate');
    await expect.poll(entryHeaders).toEqual(keyHeaders());
  }
  await main.ask('logout');
  await expect.poll(entryHeaders).toBeUndefined();

  await main.ask('authenticate');
  const listedTools = async () => {
    await main.send(`/script mcp list ${ORG_GATEWAY_MCP_SERVER_ID}`);
    return JSON.stringify(main.events);
  };
  await expect.poll(listedTools).toContain('tides_search');
});

it('does not change the file during a sign-in', async () => {
  const main = await startSignedIn();
  const connected = main.ask('connectOrgConnector', 'dues');
  await expect.poll(() => main.opened).toHaveLength(1);
  main.api.setScript({ callerStates: TIDES_CONNECTED });
  expect(await main.ask('getOrgConnectors')).toMatchObject({ status: 'ok' });
  expect(fs.existsSync(mcpFile())).toBe(false);
  expect(await main.ask('disconnectOrgConnector', 'dues')).toMatchObject({ kind: 'flow-in-progress' });
  await consent(main, 1);
  expect(await connected).toEqual({ status: 'ok' });
});

it('cancels the sign-in to a connector when the user signs out', async () => {
  const main = await startSignedIn();
  const abandoned = main.ask('connectOrgConnector', 'tides');
  await expect.poll(() => main.opened).toHaveLength(1);
  await main.ask('logout');
  expect(await abandoned).toMatchObject({ kind: 'unknown', message: expect.stringContaining('connect again') });
});
