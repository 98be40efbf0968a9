// Tests MCP servers in the real window, including the file, the agent's process and real servers.
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { MCP_DOUBLE_TOKEN, REFERENCE_SERVER } from '@/test/doubles/mcp/facts';
import { startMcpServers } from '@/test/doubles/mcp/start';
import type { ServingDouble } from '@/test/doubles/serve';
import type { SharedApplication } from './sharedApplication';
import { beginChats, button, replyTo, send, turnEnded, useChats } from './conversation';
import { activate, hasFocus } from './keyboard';
import { mcpFile, openMcpSection, typeReferenceServer, writeMcpServers } from './mcpSection';

const chats = useChats();
let servers: ServingDouble;
beforeAll(async () => void (servers = await startMcpServers()));
afterAll(() => servers.stop());

const SECRET = 'secret-4f1c9a';

const stored = ({ dataDir }: SharedApplication) => JSON.parse(readFileSync(mcpFile(dataDir), 'utf8')).mcpServers;
const card = (page: Page, name: string) => page.getByTestId('settings').getByLabel(name, { exact: true });
const shows = (page: Page, name: string, text: string) => card(page, name).getByText(text, { exact: true }).waitFor();

/** Records all events that the page receives from now on. Call the returned function for the events so far. */
async function listen(page: Page): Promise<() => Promise<{ type: string }[]>> {
  await page.evaluate('globalThis.events = []; void vexel.onMessage((event) => events.push(event))');
  return () => page.evaluate('events');
}

async function typeUrlServer(page: Page, name: string): Promise<void> {
  await button(page, 'Add MCP server').click();
  await page.getByRole('textbox', { name: 'Name' }).fill(name);
  await page.getByRole('textbox', { name: 'URL' }).fill(`${servers.url}/open`);
}

async function closeSettings(page: Page): Promise<void> {
  await page.getByTestId('mcp-server-form').waitFor({ state: 'detached' });
  await page
    .getByTestId('settings')
    .getByRole('button', { name: /^Close/ })
    .click();
  await page.getByTestId('settings').waitFor({ state: 'detached' });
}

it("offers the tools of a new server in an existing chat, and keeps the server's secret in the file", async () => {
  const app = await chats.start();
  const { page } = app;
  await beginChats(page, 'Before');
  const events = await listen(page);
  await openMcpSection(page);
  await typeReferenceServer(page, 'everything');
  await button(page, 'Advanced').click();
  await button(page, '+ Add env var').click();
  await page.getByLabel('Environment variable 1 name').fill('TOKEN');
  await page.getByLabel('Environment variable 1 value').fill(SECRET);
  await button(page, 'Add server').click();

  await shows(page, 'everything', '13 tools');
  expect(stored(app)).toMatchObject({ everything: { ...REFERENCE_SERVER, env: { TOKEN: SECRET } } });
  expect(statSync(mcpFile(app.dataDir)).mode & 0o777).toBe(0o600);
  expect(app.received().filter(({ event }) => event === 'start')).toHaveLength(2);
  expect(app.output()).not.toContain('restart deferred');
  expect(JSON.stringify([await events(), await page.evaluate('vexel.getHarnessMcpConfig()')])).not.toContain(SECRET);

  await closeSettings(page);
  await send(page, '/script mcp everything get-env');
  await page.getByText('The tool has answered.').waitFor();
  expect(JSON.stringify(await events())).toContain(SECRET);
  await app.quit();
  const logs = ['main.log', 'acp.jsonl'].map((name) => readFileSync(path.join(app.dataDir, 'logs', name), 'utf8'));
  expect([...logs, app.output()].join()).not.toContain(SECRET);
});

it('finishes a running turn before the agent is restarted, unless the user insists', async () => {
  const { page } = await chats.startShared();
  const events = await listen(page);
  const restarts = async () => (await events()).filter(({ type }) => type === 'harnessRestarted').length;
  const banner = page.getByText('MCP settings changed');
  async function saveDuringTurn(name: string) {
    const gate = gateIn(chats.dir());
    await send(
      page,
      `/script ${JSON.stringify([{ say: 'Begun ' }, { say: name }, { gate: gate.file }, { say: ' whole' }])}`,
    );
    await page.getByText(`Begun ${name}`).waitFor();
    await openMcpSection(page);
    await typeUrlServer(page, name);
    await button(page, 'Add server').click();
    await page.getByText('Restart pending').waitFor();
    await closeSettings(page);
    await banner.waitFor();
    return gate;
  }

  const gate = await saveDuringTurn('patient');
  expect(await restarts()).toBe(0);
  gate.open();
  await page.getByText('Begun patient whole').waitFor();
  await banner.waitFor({ state: 'detached' });
  await turnEnded(page);
  expect(await restarts()).toBe(1);

  await saveDuringTurn('hasty');
  await button(page, 'Restart now').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restart now' }).click();
  await banner.waitFor({ state: 'detached' });
  await turnEnded(page);
  expect(await page.getByText('Request failed').count()).toBe(0);
  await send(page, 'Go on');
  await replyTo(page, 'Go on').waitFor();
  expect(await page.getByText('Begun hasty', { exact: true }).count()).toBe(1);
  expect(await restarts()).toBe(2);
});

it('connects after a new token or a sign-in, and says why other servers are not connected', async () => {
  const { page, dataDir } = await chats.startShared();
  writeMcpServers(dataDir, {
    missing: { command: '/no/such/program' },
    token: { url: `${servers.url}/bearer`, auth: 'bearer', bearerToken: 'wrong' },
    account: { url: `${servers.url}/oauth` },
  });
  await openMcpSection(page);
  await card(page, 'missing').getByText('ENOENT. There is no such program').waitFor();
  await shows(page, 'token', 'Auth required');
  await button(page, 'Sign in account').click();
  await shows(page, 'account', 'Connected');

  await button(page, 'Actions for token').click();
  await page.getByRole('menuitem', { name: 'Edit' }).click();
  await page.getByPlaceholder('••••• stored').fill(MCP_DOUBLE_TOKEN);
  await page.keyboard.press('Enter');
  await shows(page, 'token', 'Connected');
});

it('keeps the focus in the settings after the first server was added and after the last one was removed', async () => {
  const { page } = await chats.startShared();
  const section = button(page, 'MCP Servers');
  await openMcpSection(page);
  await typeUrlServer(page, 'only');
  await activate(button(page, 'Add server'));
  await shows(page, 'only', 'Connected');
  await expect.poll(() => hasFocus(section)).toBe(true);

  await activate(button(page, 'Actions for only'));
  await page.getByRole('menuitem', { name: 'Remove' }).press('Enter');
  await activate(button(page, 'OK'));
  await page.getByText('No MCP servers configured').waitFor();
  await expect.poll(() => hasFocus(section)).toBe(true);
});

it('says that the agent has not read what another program has written, until it is restarted', async () => {
  const { page, dataDir } = await chats.startShared();
  await beginChats(page, 'Hello');
  writeMcpServers(dataDir, { everything: REFERENCE_SERVER });
  await openMcpSection(page);
  await page.getByText('Needs reload', { exact: true }).waitFor();
  await closeSettings(page);
  await button(page, 'Restart now').click();
  await page.getByText('MCP settings changed').waitFor({ state: 'detached' });
  await send(page, '/script mcp everything get-env');
  await page.getByText('The tool has answered.').waitFor();
  await openMcpSection(page);
  await shows(page, 'everything', '13 tools');
  expect(await page.getByText('Needs reload', { exact: true }).count()).toBe(0);
});

it('preserves everything that another program writes, whether valid or broken', async () => {
  const app = await chats.startShared();
  const { page, dataDir } = app;
  await openMcpSection(page);
  await typeUrlServer(page, 'mine');
  const theirs = { url: `${servers.url}/open`, headers: { Key: SECRET }, note: 'by hand' };
  writeMcpServers(dataDir, { theirs });
  await button(page, 'Add server').click();
  await button(page, 'Rebase & retry').click();
  await shows(page, 'mine', 'Connected');
  expect(stored(app)).toMatchObject({ theirs, mine: { url: theirs.url } });

  const valid = readFileSync(mcpFile(dataDir), 'utf8');
  const broken = valid.replace(`"${SECRET}"`, SECRET);
  writeFileSync(mcpFile(dataDir), broken);
  await typeUrlServer(page, 'late');
  await button(page, 'Add server').click();
  const refusal = page.getByTestId('mcp-server-form').getByRole('alert');
  expect(await refusal.textContent()).toBe('malformed JSON: Unexpected character at line 6, column 16');
  expect(readFileSync(mcpFile(dataDir), 'utf8')).toBe(broken);

  writeFileSync(mcpFile(dataDir), valid);
  await button(page, 'Add server').click();
  await shows(page, 'late', 'Connected');
});
