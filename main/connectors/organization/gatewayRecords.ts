// Schemas for responses of the organization's connector gateway. Rows that don't match are rejected.
import { z } from 'zod';
import type { OrgConnectorCallerState } from '@/shared/mcp/connectors';

const text = z.string().min(1);
const optionalText = text.optional().catch(undefined);
const texts = z
  .array(z.string())
  .nullish()
  .transform((list) => list ?? []);
const origin = {
  organizationId: optionalText,
  creatorId: optionalText,
  createTime: optionalText,
  updateTime: optionalText,
};

const CALLER_STATES = [
  'CONNECTION_STATE_CONNECTED',
  'CONNECTION_STATE_DISCONNECTED',
  'CONNECTION_STATE_UNSPECIFIED',
  'CONNECTION_STATE_ERROR',
] as const satisfies OrgConnectorCallerState[];

/** A connector that doesn't use an OAuth app has no `oauthApp`, but may have other fields. */
const connectionAuthSchema = z.union([
  z.object({ oauthApp: z.object({ oauthAppId: text }) }),
  z.looseObject({ oauthApp: z.never().optional() }),
]);

export const mcpGatewayConnectionSchema = z.object({
  id: text,
  name: text,
  serverUri: text,
  auth: connectionAuthSchema,
  ...origin,
});
export type McpGatewayConnection = z.infer<typeof mcpGatewayConnectionSchema>;

const discoverySchema = z.object({
  mcpServerUri: text,
  authorizationServer: text,
  registrationEndpoint: text,
  mode: optionalText,
  clientProfile: optionalText,
  registrationTime: optionalText,
});

export const oauthAppSchema = z.object({
  id: text,
  name: text,
  clientId: text,
  callerState: z.enum(CALLER_STATES).catch('CONNECTION_STATE_UNSPECIFIED'),
  scopes: texts,
  hostPatterns: texts,
  authorizeUri: optionalText,
  tokenUri: optionalText,
  headerPattern: optionalText,
  discovery: discoverySchema.nullish(),
  ...origin,
});
export type OAuthApp = z.infer<typeof oauthAppSchema>;

export const listPageSchema = z.object({ items: z.array(z.unknown()), nextPageCursor: optionalText });

export const loginStartSchema = z.object({ authorizeUri: text, state: text });
