// Settings of a build: its version, whether it is packaged, and the addresses of the services that it uses.
// The `.example` addresses are placeholders. Replace them with the real ones before you publish the application.
import { version } from '../../package.json';

/** Defined by the packaging script when it bundles the program, so that nothing can change it at run time. */
declare const __VEXEL_PACKAGED__: boolean | undefined;

/** The options of the packaging script, as one record. */
declare const __VEXEL_RELEASE__: Partial<Release> | undefined;

interface Release {
  version: string;
  /** Base URL of the update feed, without a trailing slash. */
  feedUrl: string;
  /** The publisher's Ed25519 public key in PEM format. Only updates signed with its private key are installed. */
  updateKey: string;
  /** Where crash reports are sent. */
  crashDsn: string;
  /** The analytics project that receives usage counts. They are only collected if `analyticsCapture` is set. */
  analyticsToken: string;
  analyticsCapture: boolean;
}

const release: Partial<Release> = typeof __VEXEL_RELEASE__ === 'undefined' ? {} : __VEXEL_RELEASE__;

export const IS_PACKAGED: boolean = typeof __VEXEL_PACKAGED__ !== 'undefined' && __VEXEL_PACKAGED__;
export const APP_VERSION: string = release.version ?? version;

export const FEED_URL: string = release.feedUrl ?? '';
export const UPDATE_PUBLIC_KEY: string = release.updateKey ?? '';
/** Without the following settings, the application sends no crash reports and no usage counts. */
export const CRASH_REPORT_DSN: string = release.crashDsn ?? '';
export const ANALYTICS_TOKEN: string = release.analyticsToken ?? '';
export const ANALYTICS_CAPTURE: boolean = release.analyticsCapture ?? false;

/** The application's website. */
export const TAVRIN_PAGE_URL = 'https://vexel.example/tavrin';
/** Written to a new configuration file, so that editors can validate and complete it. */
export const CONFIG_SCHEMA_URL = 'https://vexel.example/schemas/desktop-config.json';

/** The Norvex web API in each region, as origins without a path or a trailing slash. */
export const REGION_API_BASE_URLS = {
  us: 'https://api.norvex.example',
  eu: 'https://api.eu.norvex.example',
  india: 'https://api.in.norvex.example',
} as const;
/** The services of connectors that are reached by URL, also as plain origins. */
export const CONNECTOR_ORIGINS = {
  atlassian: 'https://mcp.atlassian.example',
  norvex: 'https://mcp.norvex.example',
  'norvex-eu': 'https://mcp.eu.norvex.example',
  'norvex-india': 'https://mcp.in.norvex.example',
  granola: 'https://mcp.granola.example',
  pylon: 'https://mcp.pylon.example',
} as const;
/** Header that names the organization for which a single sign-on token is used. */
export const ORGANIZATION_HEADER = 'X-Norvex-Organization';

/** The page in the vendor's web console that completes a connector's sign-in. */
export const CONSOLE_OAUTH_REDIRECT_URI = 'https://console.norvex.example/oauth/callback';
/** Where an organization registers the connectors that it shares: the name of that page in the console, and its URL. */
export const CONNECTOR_REGISTRY_NAME = 'Connector Registry';
export const CONNECTOR_REGISTRY_URL = 'https://console.norvex.example/connector-registry';

/** The vendor's own organization. Its members can use features in development. An empty value matches nobody. */
export const NORVEX_ORG_ID: string = '';
/** E-mail addresses, in lower case, of other users who can use a feature in development. */
export const DEV_FEATURE_EMAILS: Record<'remote-workspaces' | 'thinking-level-ui', readonly string[]> = {
  'remote-workspaces': [],
  'thinking-level-ui': [],
};

/** Where usage counts are sent: ingest and asset origins, first for Europe, then for the United States. */
export const ANALYTICS_ORIGINS = [
  'https://eu.i.analytics.example',
  'https://eu-assets.i.analytics.example',
  'https://us.i.analytics.example',
  'https://us-assets.i.analytics.example',
] as const;
/** The crash-report service. Each project has its own subdomain. */
export const CRASH_REPORT_ORIGIN_PATTERN = 'https://*.ingest.crashes.example';

/** URL of the server that the page is loaded from. Only set by the development scripts. */
export const DEV_SERVER_URL_ENV = 'VEXEL_DEV_SERVER_URL';

type Environment = Readonly<Record<string, string | undefined>>;

/** URL of the page's development server. A packaged build never uses one. */
export function devServerUrl(env: Environment, isPackaged = IS_PACKAGED): string | undefined {
  return (!isPackaged && env[DEV_SERVER_URL_ENV]) || undefined;
}

/** Whether this is an automated run. It offers all features, and tests choose where the agent's settings are. */
export function isTestMode(env: Environment, isPackaged = IS_PACKAGED): boolean {
  return !isPackaged && (env.VEXEL_E2E === '1' || env.NODE_ENV === 'test');
}

/** Shown to users who haven't installed an agent yet. */
export const HARNESS_INSTALL_COMMAND = 'curl -fsSL https://vexel.example/install.sh | sh';

/** The unit of a server's `idleTimeout`. This is an assumption that can't be verified without the agent. */
export const MCP_IDLE_TIMEOUT_UNIT = 'minutes';
/** The types of URL-based servers in the legacy connectors file. This is an assumption, too. */
export const LEGACY_MCP_URL_TYPES = ['mcp-http', 'mcp-sse'] as const;
