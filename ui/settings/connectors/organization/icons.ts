// The icons of well-known services, by the address of their MCP server.

/** Returns the address of an organization's picture on a public code host. */
const avatar = (organization: string) => `https://github.com/${organization}.png?size=128`;
const favicon = (domain: string) => `https://www.google.com/s2/favicons?domain=${domain}&sz=128`;

/**
 * These addresses were written from memory and never checked. A missing or wrong one does no harm, because the
 * connector then shows the first letter of its name.
 */
const ORG_CONNECTOR_ICON_BY_SERVER_URI: ReadonlyMap<string, string> = new Map([
  ['https://ai.todoist.net/mcp', favicon('todoist.com')],
  ['https://docs.mcp.cloudflare.com/mcp', avatar('cloudflare')],
  ['https://mcp.apify.com', avatar('apify')],
  ['https://mcp.atlassian.com/v1/mcp', avatar('atlassian')],
  ['https://mcp.axiom.co/mcp', avatar('axiomhq')],
  ['https://mcp.exa.ai/mcp', avatar('exa-labs')],
  ['https://mcp.figma.com/mcp', avatar('figma')],
  ['https://mcp.linear.app/mcp', avatar('linear')],
  ['https://mcp.mapbox.com/mcp', avatar('mapbox')],
  ['https://mcp-devkit.mapbox.com/mcp', avatar('mapbox')],
  ['https://mcp.monday.com/mcp', avatar('mondaycom')],
  ['https://mcp.neon.tech/mcp', avatar('neondatabase')],
  ['https://mcp.notion.com/mcp', favicon('notion.so')],
  ['https://mcp.posthog.com/mcp', avatar('posthog')],
  ['https://mcp.prisma.io/mcp', favicon('prisma.io')],
  ['https://mcp.pscale.dev/mcp/planetscale', avatar('planetscale')],
  ['https://mcp.stripe.com', avatar('stripe')],
  ['https://mcp.supabase.com/mcp', avatar('supabase')],
  ['https://mcp.vercel.com', avatar('vercel')],
  ['https://mcp.webflow.com/sse', avatar('webflow')],
  ['https://mcp.wix.com/mcp', avatar('wix')],
]);

/** Ignores the path, because a service may have several servers or move them. */
export function iconsByHost(byServerUri: ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  const byHost = new Map<string, string>();
  for (const [serverUri, icon] of byServerUri) {
    const host = URL.parse(serverUri)?.hostname;
    if (!host) continue;
    const other = byHost.get(host) ?? icon;
    if (other !== icon) throw new Error(`Conflicting org-connector icons for host ${host}: ${other} vs ${icon}`);
    byHost.set(host, icon);
  }
  return byHost;
}

const ORG_CONNECTOR_ICON_BY_HOST = iconsByHost(ORG_CONNECTOR_ICON_BY_SERVER_URI);

const normalizeOrgConnectorServerUri = (serverUri: string) => serverUri.trim().replace(/\/+$/, '').toLowerCase();

export const orgConnectorIconUrl = (
  serverUri: string,
  byServerUri = ORG_CONNECTOR_ICON_BY_SERVER_URI,
  byHost = ORG_CONNECTOR_ICON_BY_HOST,
): string | undefined =>
  byServerUri.get(normalizeOrgConnectorServerUri(serverUri)) ?? byHost.get(URL.parse(serverUri)?.hostname ?? '');

/** These icons are not requested again until a reload. */
const FAILED_ICON_URLS = new Set<string>();

export const markOrgConnectorIconFailed = (iconUrl: string): void => void FAILED_ICON_URLS.add(iconUrl);

/** `brokenIconUrl` is the icon that failed to load in the same row. */
export const shouldShowConnectorIcon = (
  iconUrl: string | undefined,
  brokenIconUrl: string | undefined,
): iconUrl is string => iconUrl !== undefined && iconUrl !== brokenIconUrl && !FAILED_ICON_URLS.has(iconUrl);
