// Schemas of the agent's vendor notifications. Their `sessionId` is always the agent's own session id.
import { z } from 'zod';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION,
  EXT_ROUTED_MODEL_NOTIFICATION,
} from './vendor';

const sessionId = z.string().min(1);

export const AGENT_ACTIVITY_KINDS = [
  'auto_retry_start',
  'auto_retry_end',
  'summarization_retry_scheduled',
  'summarization_retry_finished',
  'compaction_start',
  'compaction_end',
] as const;

const agentActivityEventSchema = z.looseObject({
  kind: z.enum(AGENT_ACTIVITY_KINDS),
  /** Why the compaction runs: "manual", "threshold" or "overflow". */
  reason: z.string().optional(),
  errorMessage: z.string().optional(),
  aborted: z.boolean().optional(),
  result: z.looseObject({ tokensBefore: z.number().optional() }).nullish(),
  attempt: z.number().optional(),
  maxAttempts: z.number().optional(),
  delayMs: z.number().optional(),
});
export type AgentActivityEvent = z.infer<typeof agentActivityEventSchema>;

const SCHEMAS = {
  /** Steering and follow-up messages that the agent removed from its queue without using them. */
  [EXT_QUEUE_DROPPED_NOTIFICATION]: z.object({
    sessionId,
    steering: z.array(z.string()),
    followUp: z.array(z.string()),
    reason: z.string(),
  }),
  [EXT_AGENT_ACTIVITY_NOTIFICATION]: agentActivityEventSchema.extend({ sessionId }),
  [EXT_ROUTED_MODEL_NOTIFICATION]: z.object({ sessionId, requestedModelId: z.string(), routedModelId: z.string() }),
  [EXT_BACKGROUND_RUN_START_NOTIFICATION]: z.object({ sessionId, reason: z.string().optional() }),
  // A missing reason must not prevent the turn from ending.
  [EXT_BACKGROUND_RUN_END_NOTIFICATION]: z.object({ sessionId, stopReason: z.string().catch('end_turn') }),
};

export type VendorNotificationMethod = keyof typeof SCHEMAS;
type VendorNotification = {
  [M in VendorNotificationMethod]: { method: M; params: z.infer<(typeof SCHEMAS)[M]> };
}[VendorNotificationMethod];

/** Returns undefined if the method is unknown or its parameters are malformed. */
export function readVendorNotification(method: string, params: unknown): VendorNotification | undefined {
  if (!Object.hasOwn(SCHEMAS, method)) return undefined;
  const parsed = SCHEMAS[method as VendorNotificationMethod].safeParse(params);
  return parsed.success ? ({ method, params: parsed.data } as VendorNotification) : undefined;
}
