// Entries of the agent's MCP configuration: their schema, the type of server that they describe, and whether the user
// or the application manages them.
import { z } from 'zod';
import { CONNECTOR_PREFIX } from '../utils/skillCommands';
import { isFilledText, isRecord } from '../utils/unknownValues';

export const HARNESS_MCP_LIFECYCLES = ['lazy', 'eager', 'keep-alive'] as const;
export type HarnessMcpLifecycle = (typeof HARNESS_MCP_LIFECYCLES)[number];

/** Never used as a server's id or as a key of any record in the file. */
export const UNSAFE_RECORD_KEYS: readonly string[] = ['__proto__', 'prototype', 'constructor'];

export const harnessMcpSafeIdSchema = z
  .string()
  .min(1)
  .max(256)
  .refine((id) => !UNSAFE_RECORD_KEYS.includes(id), 'reserved key: must not be __proto__, prototype, or constructor');

/** Fields of an entry that are maps of secrets. */
export const SECRET_MAP_KEYS = ['env', 'headers'] as const;

const texts = z.array(z.string()).max(1024);
const secrets = z.record(z.string(), z.string());

export const harnessMcpServerEnvelopeSchema = z.looseObject({
  command: z.string().min(1).optional(),
  args: texts.optional(),
  env: secrets.optional(),
  cwd: z.string().optional(),
  url: z.string().optional(),
  headers: secrets.optional(),
  auth: z.union([z.literal(['oauth', 'bearer', false]), z.looseObject({ provider: z.string().min(1) })]).optional(),
  bearerToken: z.string().optional(),
  bearerTokenEnv: z.string().optional(),
  oauth: z
    .union([
      z.literal(false),
      z.looseObject({
        grantType: z.enum(['authorization_code', 'client_credentials']).optional(),
        clientId: z.string().optional(),
        clientSecret: z.string().optional(),
        scope: z.string().optional(),
      }),
    ])
    .optional(),
  lifecycle: z.enum(HARNESS_MCP_LIFECYCLES).optional(),
  directTools: z.union([z.boolean(), texts]).optional(),
  idleTimeout: z.int().min(0).optional(),
  exposeResources: z.boolean().optional(),
  excludeTools: texts.optional(),
  debug: z.boolean().optional(),
});

/** Keys that the server form controls. An update replaces all of them together. */
export const MANAGED_KEYS = Object.keys(harnessMcpServerEnvelopeSchema.shape);
/**
 * The managed keys that contain secrets. The page never receives stored secrets, so it changes them separately, with
 * `HarnessMcpRedactedSecret`.
 */
export const SECRET_PATCH_KEYS: readonly string[] = [...SECRET_MAP_KEYS, 'bearerToken', 'oauth'];
/** The fields of `oauth` that are not secret. An update replaces them together, too. */
export const MANAGED_OAUTH_METADATA_KEYS: readonly string[] = ['grantType', 'clientId', 'scope', 'redirectUri'];

/** An entry as the application writes it. */
export type HarnessMcpServer = z.infer<typeof harnessMcpServerEnvelopeSchema>;
/** An entry as read from the file. Users edit the file by hand, so any field may have any type. */
export type StoredMcpServer = Record<string, unknown>;

export type HarnessMcpServerKind = 'stdio' | 'url' | 'unsupported';

/** Depends only on which of the keys `command` and `url` exist, not on their values. */
export function classifyHarnessMcpServer(entry: StoredMcpServer): HarnessMcpServerKind {
  const hasCommand = 'command' in entry;
  if (hasCommand === 'url' in entry) return 'unsupported';
  return hasCommand ? 'stdio' : 'url';
}

export const isHarnessStdioServer = (entry: StoredMcpServer): entry is StoredMcpServer & { command: string } =>
  classifyHarnessMcpServer(entry) === 'stdio' && isFilledText(entry.command);

export const isHarnessUrlServer = (entry: StoredMcpServer): entry is StoredMcpServer & { url: string } =>
  classifyHarnessMcpServer(entry) === 'url' && isFilledText(entry.url);

export const isSupportedHarnessMcpServer = (value: unknown): value is StoredMcpServer =>
  isRecord(value) && (isHarnessStdioServer(value) || isHarnessUrlServer(value));

export function describeUnsupportedHarnessMcpServer(value: unknown): string {
  const because = (reason: string) => `Saved server entry is malformed: ${reason}.`;
  if (!isRecord(value)) return because('it is not a valid server object');
  if (classifyHarnessMcpServer(value) !== 'unsupported') return because('unsupported shape');
  return 'command' in value
    ? because('it has both `command` and `url` keys, but exactly one of the two is required')
    : because('it has neither a `command` nor a `url` key, but exactly one of the two is required');
}

export const MALFORMED_MCP_SERVER_PRESENTATION = {
  label: 'Invalid entry',
  detail: 'Saved server entry is malformed — it can never be probed. Fix the config file, then Retry.',
  cta: 'Retry',
} as const;

export const ORG_GATEWAY_MCP_SERVER_ID = 'vexel-mcp-gateway';
export const UNPREFIXED_CONNECTOR_SERVER_IDS: readonly string[] = [
  'norvex',
  'norvex-eu',
  'norvex-india',
  ORG_GATEWAY_MCP_SERVER_ID,
];

export const connectorId = (catalogId: string): string => CONNECTOR_PREFIX + catalogId;

export const connectorServerId = (entry: { id: string; serverId?: string }): string =>
  entry.serverId ?? connectorId(entry.id);

export const isConnectorId = (serverId: string): boolean => serverId.startsWith(CONNECTOR_PREFIX);

/** Whether the application manages this entry for a connector, so that users can't edit it. */
export const isConnectorManagedServerId = (serverId: string): boolean =>
  isConnectorId(serverId) || UNPREFIXED_CONNECTOR_SERVER_IDS.includes(serverId);
