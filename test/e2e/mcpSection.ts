// The actions of a user in the settings section "MCP Servers", and access to its file, for tests and measurements.
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { REFERENCE_SERVER } from '@/test/doubles/mcp/facts';

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

export const mcpFile = (dataDir: string): string => path.join(dataDir, 'harness', 'mcp.json');

/** Writes the file as another program would. */
export function writeMcpServers(dataDir: string, mcpServers: object): void {
  mkdirSync(path.dirname(mcpFile(dataDir)), { recursive: true });
  writeFileSync(mcpFile(dataDir), JSON.stringify({ mcpServers }));
}

export async function openMcpSection(page: Page): Promise<void> {
  await press(page, 'Open settings');
  await press(page, 'MCP Servers');
}

/** Fills in the form and leaves it open, ready for "Add server". */
export async function typeReferenceServer(page: Page, name: string): Promise<void> {
  await press(page, 'Add MCP server');
  await page.getByRole('textbox', { name: 'Name' }).fill(name);
  await press(page, 'Local process (stdio)');
  await page.getByRole('textbox', { name: 'Command' }).fill(REFERENCE_SERVER.command);
  await press(page, '+ Add argument');
  await page.getByPlaceholder('argument').fill(REFERENCE_SERVER.args[0]!);
}
