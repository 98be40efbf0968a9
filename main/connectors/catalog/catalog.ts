// The connectors that are part of the application, with their descriptions, servers and sign-in commands.
import { resolveAgentDesktopExecutable, resolveNodeExecutable } from '@/main/sessionProvider/process/harnessLaunch';
import { IS_PACKAGED } from '@/shared/constants/build';
import type { ConnectorCatalogView } from '@/shared/mcp/connectors';
import type { HarnessMcpServer } from '@/shared/mcp/servers';
import { ATLASSIAN_RUNTIME, installedEntryPath, runtimeMcpConfig, SLACK_RUNTIME } from '../runtimes/connectorRuntimes';
import {
  atlassianAuthCommand,
  atlassianCheckCommand,
  atlassianForgetCommand,
  type AuthCommand,
  googleAuthCommand,
  googleCheckCommand,
  googleForgetCommand,
  slackAuthCommand,
  slackCheckCommand,
  slackForgetCommand,
} from './authCommands';
import { atlassianEnv, GOOGLE_DATA_DIR_ENV, googleDataDir } from './dataDirs';
import {
  ATLASSIAN_MCP_URL,
  type Endpoint,
  GRANOLA_MCP_URL,
  NORVEX_EU_MCP_URL,
  NORVEX_INDIA_MCP_URL,
  NORVEX_MCP_URL,
  PYLON_MCP_URL,
} from './endpoints';
import { GOOGLE_SERVER, googleServerPath, slackWrapperPath } from './programs';

/** Everything that depends on the machine is a function, which is called when it is needed. */
export interface ConnectorCatalogEntry extends Omit<ConnectorCatalogView, 'hasAuthCommand'> {
  /** Every entry has either this or `mcpServerRef`. */
  mcpConfig?: HarnessMcpServer | (() => HarnessMcpServer);
  /** Folder name of an MCP server that is installed with the application. */
  mcpServerRef?: string;
  /** The script in that folder, if it isn't the default one. */
  serverEntryPath?: string;
  /**
   * Used only for entries built from `mcpServerRef`, where it is merged over the environment of
   * the Node.js runtime and wins for equal names. An entry with `mcpConfig` must put its variables
   * into that configuration, because `baseServer` returns it before it reads this field.
   */
  env?: () => Record<string, string>;
  /** The program that must be installed with the application for this connector to work. */
  programPath?: () => string;
  /**
   * In this catalog, an entry that sets this also sets `checkCommand` and `forgetCommand`. Entries
   * whose `authMode` is `harness-managed` or `none` set none of the three.
   */
  authCommand?: () => AuthCommand;
  /** Checks whether the user is signed in. Must not open a browser. */
  checkCommand?: () => AuthCommand;
  forgetCommand?: () => AuthCommand;
  /** Overrides fields of the generated server entry. */
  mcpOptions?: Partial<HarnessMcpServer>;
  /** Skills that the agent has while the connector is connected. */
  skillsBundle?: string;
}

/**
 * The names of the skill folders are derived from this id. If it changes, the installation looks
 * for bundle folders with the new name, and a disconnect no longer finds the skills that were
 * installed under the old one.
 */
export const COMPUTER_USE_ID = 'computer-use';

/**
 * `buildConnectorServer` spreads these last, so they win over the same fields of the server entry.
 * The spread is shallow: an `env` added here would replace the entry's whole environment instead
 * of extending it.
 */
const defaultMcpOptions = { exposeResources: false, debug: false, directTools: false } as const;
/**
 * Takes an `Endpoint` and not a string, so that a URL literal doesn't compile and the origin can
 * still be replaced in tests. The flags are set here because the connectors that use this have no
 * `mcpOptions`.
 */
const urlServer = (url: Endpoint): HarnessMcpServer => ({ url, exposeResources: false, debug: false });

/**
 * Builds new entries on each call but runs none of their functions, so listing the catalog neither
 * looks up a program nor needs an installed runtime. With `isPackaged` true the result has 8
 * entries; with false, the three Google connectors follow and make it 11.
 */
export function getConnectorCatalog(isPackaged = IS_PACKAGED): ConnectorCatalogEntry[] {
  // Ids must be unique and stay the same: the startup refresh finds the Atlassian entry by its id,
  // and connecting and disconnecting derive the id in the agent's configuration from the entry.
  return [
    {
      id: 'atlassian',
      name: 'Atlassian Rovo',
      tagline: 'Access Jira & Confluence from Vexel',
      description:
        'Atlassian Rovo brings your Atlassian cloud workspace into Vexel, letting agents query Jira issues, search Confluence pages, and surface team context without leaving the chat. Connect once and let Vexel reason across your project backlog, documentation, and knowledge base through the official Rovo MCP bridge.',
      authMode: 'server-managed',
      brandColor: '#0052cc',
      // Called only after `buildConnectorServer` has awaited the installation of the runtime. The
      // environment names the connector's own sign-in folder; without it, the proxy would store
      // the sign-in where a sign-out doesn't look.
      mcpConfig: () => runtimeMcpConfig(ATLASSIAN_RUNTIME, 'dist/proxy.js', ATLASSIAN_MCP_URL, atlassianEnv()),
      authCommand: atlassianAuthCommand,
      checkCommand: atlassianCheckCommand,
      forgetCommand: atlassianForgetCommand,
      mcpOptions: defaultMcpOptions,
    },
    {
      id: 'slack',
      name: 'Slack',
      tagline: 'Search and send messages in your Slack workspace',
      description:
        'Connect to your Slack workspace to search messages, list channels, send direct messages, and manage user groups — all from Vexel.',
      authMode: 'server-managed',
      brandColor: '#ffffff',
      // Node.js starts the wrapper, and the wrapper receives the path of the installed Slack
      // server in a variable. The two come from different places: `programPath` has the wrapper
      // checked before the runtime is installed, so a missing wrapper fails at once and not after
      // minutes.
      mcpConfig: () => ({
        command: resolveNodeExecutable().command,
        args: [slackWrapperPath()],
        env: { SLACK_MCP_SERVER_ENTRY: installedEntryPath(SLACK_RUNTIME, 'bin/index.js') },
      }),
      programPath: slackWrapperPath,
      authCommand: slackAuthCommand,
      checkCommand: slackCheckCommand,
      forgetCommand: slackForgetCommand,
      mcpOptions: defaultMcpOptions,
    },
    norvexRegionConnector('Norvex', 'US', 'norvex', NORVEX_MCP_URL),
    norvexRegionConnector('Norvex EU', 'EU', 'norvex-eu', NORVEX_EU_MCP_URL),
    norvexRegionConnector('Norvex India', 'India', 'norvex-india', NORVEX_INDIA_MCP_URL),
    {
      id: 'granola',
      name: 'Granola',
      tagline: 'Search your Granola meeting notes from Vexel',
      description:
        'Granola connects your AI meeting notes to Vexel, letting agents search past meetings, surface decisions, and pull action items without leaving the chat. Connect once and let Vexel reason across your meeting history through the official Granola MCP server.',
      authMode: 'harness-managed',
      brandColor: '#B2C147',
      mcpConfig: urlServer(GRANOLA_MCP_URL),
    },
    {
      id: 'pylon',
      name: 'Pylon',
      tagline: 'Search your Pylon tickets and knowledge base from Vexel',
      description:
        'Pylon connects your customer support workspace to Vexel, letting agents search tickets, query the knowledge base, and surface customer context without leaving the chat. Connect once and let Vexel reason across your support history through the official Pylon MCP server.',
      authMode: 'harness-managed',
      brandColor: '#5b0eff',
      mcpConfig: urlServer(PYLON_MCP_URL),
    },
    {
      id: COMPUTER_USE_ID,
      name: 'Computer use',
      tagline: 'Let Vexel see and control apps on your screen',
      description:
        "Computer use lets Vexel work in any app on your screen — reading what's there, clicking buttons, filling in forms, and typing for you. It uses the same accessibility features that screen readers use, so it works with almost any app. Handy for apps that don't have their own connector. The app may ask for Accessibility and Screen Recording permission the first time it looks at your screen.",
      setupNote:
        'No account needed. On macOS, grant Accessibility (and Screen Recording for screenshots) when prompted.',
      authMode: 'none',
      brandColor: '#111111',
      mcpConfig: () => ({ command: resolveAgentDesktopExecutable().command, args: ['mcp'] }),
      // Must be a full path, because it is tested with `existsSync`, which doesn't search `PATH`.
      // It is the same file that `mcpConfig` starts, so the check can't pass for one program while
      // another is run.
      programPath: () => resolveAgentDesktopExecutable().command,
      skillsBundle: 'computer-use',
    },
    ...(isPackaged ? [] : googleConnectors()),
  ];
}

/**
 * The regions differ only in these four values. For example, `'Norvex EU', 'EU', 'norvex-eu'`
 * gives the id `norvex-eu` and a tagline that ends in "(EU)". A function declaration is hoisted,
 * so its place below the catalog doesn't matter.
 */
function norvexRegionConnector(
  name: string,
  taglineRegion: string,
  serverId: string,
  url: Endpoint,
): ConnectorCatalogEntry {
  return {
    id: serverId,
    serverId,
    name,
    tagline: `Query your Norvex platform from Vexel (${taglineRegion})`,
    description: `${name} connects your Norvex platform account to Vexel, letting agents query it through the Norvex MCP server. Connect once and authorize Vexel in your browser.`,
    setupNote: 'Click Connect and authorize Vexel in your browser.',
    authMode: 'harness-managed',
    brandColor: '#ffffff',
    mcpConfig: urlServer(url),
  };
}

/**
 * Unlike the function above, this and `googleConnectorEntry` are constants, which exist only once
 * the module has run past them. Calling `getConnectorCatalog(false)` at the top level of this
 * module before that point would throw.
 */
const googleConnectors = (): ConnectorCatalogEntry[] => [
  googleConnectorEntry('google-gmail', 'gmail', {
    name: 'Gmail',
    tagline: 'Search, read, and send email in Vexel',
    description:
      'Connect Gmail to Vexel to quickly find important emails and understand long conversations. Vexel can search through your messages, read entire threads to give you context, draft and send mail, and download attachments. Perfect for finding that message you remember sending, catching up on email chains you missed, or staying on top of your inbox.',
  }),
  googleConnectorEntry('google-drive', 'drive', {
    name: 'Google Drive',
    tagline: 'Find and read files in your Drive',
    description:
      "Connect Google Drive to Vexel to search through your documents, read file contents, and keep things organized. Vexel can find specific documents even when you don't remember the exact name, download and read file contents, read comments, and create folders or move and rename files. Useful for finding project notes, preparing meeting materials, or organizing files scattered across your Drive.",
  }),
  googleConnectorEntry('google-calendar', 'calendar', {
    name: 'Google Calendar',
    tagline: 'Read and manage your calendar events',
    description:
      "Connect Google Calendar to Vexel to view your schedule, manage events, and coordinate meetings. Vexel can search your calendar for events, check your availability, find free time slots, create, update, or delete events, and respond to invitations. Useful for understanding what's coming up, scheduling new meetings by finding mutual availability, or coordinating schedules across multiple people.",
  }),
];

/**
 * Without `mcpConfig`, the server is built from `mcpServerRef` and the default script.
 * `programPath` is composed of the same two constants, so an entry that sets `serverEntryPath`
 * needs a matching `programPath`. `display` is limited to three fields, so that it can't replace
 * the id spread before it.
 */
const googleConnectorEntry = (
  id: string,
  service: 'gmail' | 'drive' | 'calendar',
  display: Pick<ConnectorCatalogEntry, 'name' | 'tagline' | 'description'>,
): ConnectorCatalogEntry => ({
  id,
  ...display,
  authMode: 'server-managed',
  brandColor: '#ffffff',
  mcpServerRef: GOOGLE_SERVER,
  // The variable is read as a parent folder and passed on as the connector's own folder. If it is
  // `/data` for the application, the Gmail server receives `/data/google-gmail`. The three
  // connectors run the same program, so this folder is what keeps their sign-ins apart.
  env: () => ({ WORKSPACE_ENABLED_SERVICES: service, [GOOGLE_DATA_DIR_ENV]: googleDataDir(id) }),
  programPath: googleServerPath,
  // Wrapped in a function to pass the id, which also names the data folder. The service name would
  // not do: `gmail` and `google-gmail` resolve to different folders.
  authCommand: () => googleAuthCommand(id),
  checkCommand: () => googleCheckCommand(id),
  forgetCommand: () => googleForgetCommand(id),
  mcpOptions: defaultMcpOptions,
});
