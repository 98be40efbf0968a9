// Tests connectors in the real window, including those of the user's organization: from the click to the file, the
// sign-in and the server's tools.
import { readFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { connectorId, ORG_GATEWAY_MCP_SERVER_ID } from '@/shared/mcp/servers';
import { bundleDouble } from '@/test/doubles/bundle';
import { provideConnectorResources } from '@/test/doubles/connectors/resources';
import { startMcpServers } from '@/test/doubles/mcp/start';
import type { ServingDouble } from '@/test/doubles/serve';
import type { Application } from './application';
import { button, send, useChats } from './conversation';
import { mcpFile } from './mcpSection';

const chats = useChats();
let services: ServingDouble;
beforeAll(async () => void (services = await startMcpServers()));
afterAll(() => services.stop());

const stored = ({ dataDir }: Application) => Object.keys(JSON.parse(readFileSync(mcpFile(dataDir), 'utf8')).mcpServers);

async function openConnector(page: Page, name: RegExp): Promise<void> {
  await button(page, 'Open settings').click();
  await button(page, 'Connectors').click();
  await button(page, name).click();
}

const shows = (page: Page, status: string) => page.getByRole('status').getByText(status, { exact: true }).waitFor();

async function disconnect(page: Page): Promise<void> {
  await button(page, 'Disconnect').click();
  await page.getByRole('dialog', { name: 'Disconnect connector' }).getByRole('button', { name: 'Disconnect' }).click();
  await shows(page, 'Configured');
}

it('connects with one click, stays connected, and signs out only when the grant is deleted', async () => {
  const app = await chats.start(
    { forgetGrant: { reason: 'denied', error: 'declined' } },
    { env: { VEXEL_TEST_CONNECTOR_ORIGIN: services.url } },
  );
  const { page } = app;
  await openConnector(page, /^Granola/);
  await button(page, 'Connect').click();
  await shows(page, 'Connected');
  await page.getByText('2 tools available').waitFor();
  expect(stored(app)).toEqual([connectorId('granola')]);

  await page.reload();
  await openConnector(page, /^Granola/);
  await shows(page, 'Connected');
  await disconnect(page);
  expect(stored(app)).toEqual([]);
  await page.getByText('Sign-out failed.').waitFor();
  app.setScript({});
  await button(page, 'Retry sign-out').click();
  await page.getByText('Sign-out failed.').waitFor({ state: 'detached' });
});

it('shows the tools of a connector that signs in with its own command, once the command has finished', async () => {
  const resources = provideConnectorResources(path.join(chats.dir(), 'resources'), await bundleDouble('connectors'));
  const app = await chats.start({}, { env: { VEXEL_TEST_CONNECTOR_RESOURCES: resources } });
  const { page } = app;
  await openConnector(page, /^Gmail/);
  await button(page, 'Connect').click();
  await shows(page, 'Authenticating…');
  await page.getByText('gmail_search').waitFor();
  await disconnect(page);
  expect(stored(app)).toEqual([]);
});

it('offers the agent the tools of a connector until the user confirms the disconnection', async () => {
  const app = await chats.start();
  const { page } = app;
  const row = page.getByRole('listitem').filter({ hasText: 'tides.example' });
  const press = (name: string) => row.getByRole('button', { name, exact: true }).click();
  async function openConnectors(): Promise<void> {
    await button(page, 'Open settings').click();
    await button(page, 'Connectors').click();
  }
  await page.evaluate('vexel.authenticate()');
  await openConnectors();
  await press('Connect');
  await row.getByRole('button', { name: 'Disconnect', exact: true }).and(page.locator(':enabled')).waitFor();
  expect(stored(app)).toEqual([ORG_GATEWAY_MCP_SERVER_ID]);

  await button(page, /^Close/).click();
  await send(page, `/script mcp ${ORG_GATEWAY_MCP_SERVER_ID} tides_search`);
  await page.getByText('The tool has answered.').waitFor();
  await openConnectors();
  // The list is still being refreshed, which would cancel the request for confirmation.
  await button(page, 'Refresh connectors').and(page.locator(':enabled')).waitFor();
  await press('Disconnect');
  await press('Confirm disconnect?');
  await row.getByText('Not connected').waitFor();
  expect(stored(app)).toEqual([]);
});
