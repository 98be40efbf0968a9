// The skills and MCP servers that the scripted agent finds in other agent applications. Importing them really writes to
// its skills folder and its file of MCP servers.
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ImportApplyResult, ImportDiscovery, ImportSelection } from '@/shared/acp/results';
import { changeJson } from './accountFile';
import { agentDir } from './log';
import { configFile, readServers } from './mcp/servers';
import { readScript } from './script';

type App = ImportDiscovery['apps'][number];
type ItemResult = ImportApplyResult['results'][number];

function app(
  id: string,
  displayName: string,
  skills: Record<string, string>,
  servers: Record<string, { command: string } | { url: string }> = {},
): App {
  const source = { sourceAppId: id, sourceAppName: displayName };
  const skill = ([name, description]: [string, string]) => ({ name, description, path: `/apps/${id}/${name}` });
  return {
    id,
    displayName,
    skills: Object.entries(skills).map((entry) => ({ ...skill(entry), ...source })),
    mcpServers: Object.entries(servers).map(([name, server]) => ({ name, ...server, ...source })),
  };
}

/** "Code Review" and "code-review" would share a folder, and two applications have a server called "weather". */
const APPS: readonly App[] = [
  app(
    'harbor',
    'Harbor Code',
    {
      changelog: 'Writes what has changed since the last release',
      'Code Review': 'Reads a change as a colleague would',
    },
    // The demo runs the second server.
    { weather: { command: 'weather-server' }, library: { url: 'http://127.0.0.1:47615/open' } },
  ),
  app(
    'lantern',
    'Lantern',
    { 'code-review': 'Lists the risks of a change', minutes: 'Turns the notes of a meeting into tasks' },
    { weather: { url: 'https://weather.invalid/mcp' } },
  ),
  app('quill', 'Quill Desktop', { 'plain-words': 'Says it in shorter sentences' }),
];

export const discoverImports = () => ({ apps: APPS });

function writeSkill({ name, description }: App['skills'][number]): boolean {
  // The command is named after the folder.
  const command = name.toLowerCase().replaceAll(' ', '-');
  const folder = join(agentDir(), 'skills', command);
  if (existsSync(folder)) return false;
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, 'SKILL.md'),
    `---\nname: ${command}\ndescription: ${description}\n---\n\n${description}.\n`,
  );
  return true;
}

function writeServer({ name, command, url }: App['mcpServers'][number]): boolean {
  const servers = readServers();
  if (name in servers) return false;
  changeJson(configFile(), { mcpServers: { ...servers, [name]: { command, url } } });
  return true;
}

/** Returns nothing if the script omits the item from the response. */
function takeOver<Item extends { name: string }>(
  address: Omit<ItemResult, 'outcome'>,
  item: Item | undefined,
  write: (item: Item) => boolean,
): ItemResult[] {
  if (!item) return [{ ...address, outcome: 'error', reason: 'not found' }];
  const { name } = item;
  const failure = readScript().importFailures?.[name];
  if (failure === null) return [];
  if (failure !== undefined) return [{ ...address, name, outcome: 'error', reason: failure }];
  if (write(item)) return [{ ...address, name, outcome: 'imported' }];
  const reason = address.kind === 'skill' ? 'already_installed' : 'already_configured';
  return [{ ...address, name, outcome: 'skipped', reason }];
}

export function applyImports({ skills, mcpServers }: ImportSelection): ImportApplyResult {
  const appOf = (id: string) => APPS.find((found) => found.id === id);
  return {
    results: [
      ...skills.flatMap(({ sourceAppId, path }) => {
        const skill = appOf(sourceAppId)?.skills.find((found) => found.path === path);
        return takeOver({ kind: 'skill', sourceAppId, path }, skill, writeSkill);
      }),
      ...mcpServers.flatMap(({ sourceAppId, name }) => {
        const server = appOf(sourceAppId)?.mcpServers.find((found) => found.name === name);
        return takeOver({ kind: 'mcpServer', sourceAppId, name }, server, writeServer);
      }),
    ],
  };
}
