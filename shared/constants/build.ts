// Settings of a build: its version, whether it is packaged, and the addresses of the services that it talks to.
// The `.example` addresses lead nowhere; whoever publishes the application puts the real ones here.
import { version } from '../../package.json';

/** Set by the packaging tools when they bundle the program, so that a packaged program cannot be told otherwise. */
declare const __VEXEL_PACKAGED__: boolean | undefined;

/** What the packaging tools were told, as one record. */
declare const __VEXEL_RELEASE__: Partial<Release> | undefined;

interface Release {
  version: string;
  /** The update feed's base address, without a closing slash. */
  feedUrl: string;
  /** The publisher's Ed25519 key, as PEM: only what it signed is installed. */
  updateKey: string;
  /** Where crash reports go. */
  crashDsn: string;
  /** The project whose usage counts these are; they are taken only with `analyticsCapture`. */
  analyticsToken: string;
  analyticsCapture: boolean;
}

const release: Partial<Release> = typeof __VEXEL_RELEASE__ === 'undefined' ? {} : __VEXEL_RELEASE__;

export const IS_PACKAGED: boolean = typeof __VEXEL_PACKAGED__ !== 'undefined' && __VEXEL_PACKAGED__;
export const APP_VERSION: string = release.version ?? version;

export const FEED_URL: string = release.feedUrl ?? '';
export const UPDATE_PUBLIC_KEY: string = release.updateKey ?? '';
/** Without these nothing about a run leaves the computer. */
export const CRASH_REPORT_DSN: string = release.crashDsn ?? '';
export const ANALYTICS_TOKEN: string = release.analyticsToken ?? '';
export const ANALYTICS_CAPTURE: boolean = release.analyticsCapture ?? false;

/** The application's page on the web. */
export const TAVRIN_PAGE_URL = 'https://vexel.example/tavrin';
/** Named by a fresh configuration file, so that editors can check and complete it. */
export const CONFIG_SCHEMA_URL = 'https://vexel.example/schemas/desktop-config.json';

/** The Norvex web API of each region: bare origins, without a path or a closing slash. */
export const REGION_API_BASE_URLS = {
  us: 'https://api.norvex.example',
  eu: 'https://api.eu.norvex.example',
  india: 'https://api.in.norvex.example',
} as const;
/** The services that connectors reach by URL: bare origins, too. */
export const CONNECTOR_ORIGINS = {
  atlassian: 'https://mcp.atlassian.example',
  norvex: 'https://mcp.norvex.example',
  'norvex-eu': 'https://mcp.eu.norvex.example',
  'norvex-india': 'https://mcp.in.norvex.example',
  granola: 'https://mcp.granola.example',
  pylon: 'https://mcp.pylon.example',
} as const;
/** Names the organization in which a single-sign-on token is to work. */
export const ORGANIZATION_HEADER = 'X-Norvex-Organization';

/** The page of the maker's web console that completes a connector's sign-in. */
export const CONSOLE_OAUTH_REDIRECT_URI = 'https://console.norvex.example/oauth/callback';
/** Where an organization registers the connectors that it shares: its name in the console, and its page there. */
export const CONNECTOR_REGISTRY_NAME = 'Connector Registry';
export const CONNECTOR_REGISTRY_URL = 'https://console.norvex.example/connector-registry';

/** The maker's own organization, whose members get the features in development. Empty matches nobody. */
export const NORVEX_ORG_ID: string = '';
/** Who else gets each feature in development, as e-mail addresses in lower case. */
export const DEV_FEATURE_EMAILS: Record<'remote-workspaces' | 'thinking-level-ui', readonly string[]> = {
  'remote-workspaces': [],
  'thinking-level-ui': [],
};

/** Where usage counts go: the service's ingest and asset origins, Europe first, then the United States. */
export const ANALYTICS_ORIGINS = [
  'https://eu.i.analytics.example',
  'https://eu-assets.i.analytics.example',
  'https://us.i.analytics.example',
  'https://us-assets.i.analytics.example',
] as const;
/** The crash-report service; its projects have subdomains of their own. */
export const CRASH_REPORT_ORIGIN_PATTERN = 'https://*.ingest.crashes.example';

/** Only the development tooling sets it: the address of the server that the page comes from. */
export const DEV_SERVER_URL_ENV = 'VEXEL_DEV_SERVER_URL';

type Environment = Readonly<Record<string, string | undefined>>;

/** The page's development server; a packaged build never has one. */
export function devServerUrl(env: Environment, isPackaged = IS_PACKAGED): string | undefined {
  return (!isPackaged && env[DEV_SERVER_URL_ENV]) || undefined;
}

/** An automated run: the page offers all it has, and the harness's settings come from where the tests put them. */
export function isTestMode(env: Environment, isPackaged = IS_PACKAGED): boolean {
  return !isPackaged && (env.VEXEL_E2E === '1' || env.NODE_ENV === 'test');
}

/** Shown to users who have no harness yet. */
export const HARNESS_INSTALL_COMMAND = 'curl -fsSL https://vexel.example/install.sh | sh';

/** The unit in which the harness reads a server's `idleTimeout`. Assumed: it cannot be checked without the harness. */
export const MCP_IDLE_TIMEOUT_UNIT = 'minutes';
/** The types under which the older connectors file keeps servers that are reached by URL. Assumed likewise. */
export const LEGACY_MCP_URL_TYPES = ['mcp-http', 'mcp-sse'] as const;
