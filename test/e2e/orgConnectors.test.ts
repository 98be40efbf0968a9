// The connectors of the user's organization, from the button in the settings to a tool in the agent's hands.
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { ORG_GATEWAY_MCP_SERVER_ID } from '@/shared/mcp/servers';
import { button, send, useChats } from './conversation';
import { mcpFile } from './mcpSection';

const { start } = useChats();

it('gives the agent the tools of a connector, until it is disconnected with a second click', async () => {
  const { page, dataDir } = await start();
  const servers = () => Object.keys(JSON.parse(readFileSync(mcpFile(dataDir), 'utf8')).mcpServers);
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
  expect(servers()).toEqual([ORG_GATEWAY_MCP_SERVER_ID]);

  await button(page, /^Close/).click();
  await send(page, `/script mcp ${ORG_GATEWAY_MCP_SERVER_ID} tides_search`);
  await page.getByText('The tool has answered.').waitFor();
  await openConnectors();
  await press('Disconnect');
  await press('Confirm disconnect?');
  await row.getByText('Not connected').waitFor();
  expect(servers()).toEqual([]);
});
