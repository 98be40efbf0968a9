// Schemas of the agent's responses to vendor requests. Every response is checked before a caller receives it.
// A plain object schema keeps only the fields that it defines; a loose one keeps all fields.
import { z } from 'zod';
import { usableItems } from '@/shared/utils/tolerant';

const dateTime = z.iso.datetime();

export const steerResultSchema = z.looseObject({ status: z.string() });
export type SteerResult = z.infer<typeof steerResultSchema>;
/** The `status` of a steer message that was added to the running turn. */
export const STEER_INJECTED = 'injected';

export const compactResultSchema = z.looseObject({
  status: z.enum(['completed', 'cancelled', 'failed']),
  errorMessage: z.string().optional().catch(undefined),
});
export type CompactResult = z.infer<typeof compactResultSchema>;

export const compactAbortResultSchema = z.looseObject({ status: z.enum(['aborted', 'notCompacting']) });
export type CompactAbortResult = z.infer<typeof compactAbortResultSchema>;

export const submitFeedbackResultSchema = z.object({ status: z.literal('recorded') });
export type SubmitFeedbackResult = z.infer<typeof submitFeedbackResultSchema>;

export const authStatusResultSchema = z.looseObject({ authenticated: z.boolean() });

export const ssoOrganizationSchema = z.object({ id: z.string(), name: z.string() });

export const ssoBeginResultSchema = z.object({
  requestId: z.string(),
  // Only https is allowed, because the address is opened in the system browser.
  authorizeUrl: z.url({ protocol: /^https$/ }),
  expiresAt: dateTime,
});
export type SsoBeginResult = z.infer<typeof ssoBeginResultSchema>;

export const ssoAwaitResultSchema = z.discriminatedUnion('status', [
  z.object({ status: z.literal('authenticated'), org: ssoOrganizationSchema }),
  z.object({ status: z.literal('org_selection_required'), organizations: z.array(ssoOrganizationSchema).min(1) }),
]);
export type SsoAwaitResult = z.infer<typeof ssoAwaitResultSchema>;

export const ssoSelectOrgResultSchema = z.object({ status: z.literal('authenticated'), org: ssoOrganizationSchema });
export type SsoSelectOrgResult = z.infer<typeof ssoSelectOrgResultSchema>;

export const ssoCredentialResultSchema = z.object({
  credential: z.string().min(1),
  orgId: z.string().min(1),
  orgName: z.string().min(1).optional(),
  region: z.string().min(1).optional(),
  expiry: dateTime,
});
export type SsoCredential = z.infer<typeof ssoCredentialResultSchema>;

export const importDiscoverSkillSchema = z.object({
  name: z.string(),
  description: z.string(),
  path: z.string(),
  sourceAppId: z.string(),
  sourceAppName: z.string(),
});
export const importDiscoverMcpServerSchema = z.object({
  name: z.string(),
  command: z.string().optional(),
  url: z.string().optional(),
  sourceAppId: z.string(),
  sourceAppName: z.string(),
});
export const importDiscoverySchema = z.object({
  apps: z.array(
    z.object({
      id: z.string(),
      displayName: z.string(),
      skills: z.array(importDiscoverSkillSchema),
      mcpServers: z.array(importDiscoverMcpServerSchema),
    }),
  ),
});
export type ImportDiscovery = z.infer<typeof importDiscoverySchema>;

/** The skills and servers that the user selected for import. */
export interface ImportSelection {
  skills: { sourceAppId: string; path: string }[];
  mcpServers: { sourceAppId: string; name: string }[];
}

export const importApplyResultSchema = z.object({
  results: z.array(
    z.object({
      kind: z.enum(['skill', 'mcpServer']),
      sourceAppId: z.string(),
      name: z.string().optional(),
      path: z.string().optional(),
      outcome: z.enum(['imported', 'skipped', 'error']),
      reason: z.string().optional(),
    }),
  ),
  warnings: z.array(z.string()).optional(),
});
export type ImportApplyResult = z.infer<typeof importApplyResultSchema>;

export const pathTrustInfoSchema = z.object({
  trusted: z.boolean(),
  blocked: z.array(z.enum(['skills', 'project_config', 'pi_settings'])),
  decisionSource: z.string().nullable(),
});
export type PathTrustInfo = z.infer<typeof pathTrustInfoSchema>;
export type PathTrustDecision = 'trust' | 'deny';

export const probeMcpServerResultSchema = z.looseObject({
  tools: z.array(z.looseObject({ name: z.string() })),
  needsAuth: z.boolean(),
  error: z.string().nullable(),
  keychainDenied: z.boolean().optional(),
});
export type ProbeMcpServerResult = z.infer<typeof probeMcpServerResultSchema>;
export const isProbeMcpServerResult = (value: unknown): value is ProbeMcpServerResult =>
  probeMcpServerResultSchema.safeParse(value).success;

export const memoryStatusResultSchema = z.looseObject({
  featureEnabled: z.boolean(),
  sessionOverride: z.boolean().nullable(),
  sessionActive: z.boolean(),
  stores: z.array(z.unknown()),
});
export const setMemoryEnabledResultSchema = z.looseObject({ sessionId: z.string(), enabled: z.boolean() });

export const resourceInfoSchema = z.looseObject({
  id: z.string(),
  enabled: z.boolean(),
  kind: z.string().optional(),
  label: z.string().optional(),
  description: z.string().optional(),
  defaultEnabled: z.boolean().optional(),
  overridden: z.boolean().optional(),
  restartRequired: z.boolean().optional(),
  experimental: z.boolean().optional(),
  locked: z.boolean().optional(),
  orgPolicy: z.enum(['ON', 'OFF', 'FORCE_ON', 'FORCE_OFF']).optional().catch(undefined),
});
export type ResourceInfo = z.infer<typeof resourceInfoSchema>;

/** A malformed entry is dropped without rejecting the whole list. */
export const listResourcesResultSchema = z.looseObject({
  resources: usableItems(resourceInfoSchema),
});

export interface ListResourcesResult {
  supported: boolean;
  resources: ResourceInfo[];
}

export const modelThinkingResultSchema = z.object({ configOptions: z.array(z.unknown()) });

export type AuthStatus = 'authenticated' | 'unauthenticated' | 'unknown';
export interface AuthMethodInfo {
  id: string;
  name: string;
  description?: string | null;
}
/** "unknown" means that the agent gave no usable answer, not that the user is signed out. */
export interface AuthStatusInfo {
  status: AuthStatus;
  authMethods: AuthMethodInfo[];
  ssoSupported: boolean;
  harnessStartupError?: string;
}
