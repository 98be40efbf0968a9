// Parsers for the agent's vendor notifications. They return undefined for a malformed payload. `sessionId` is always
// the agent's own session id.
import { z } from 'zod';

const parser =
  <T extends z.ZodType>(schema: T) =>
  (params: unknown): z.infer<T> | undefined => {
    const parsed = schema.safeParse(params);
    return parsed.success ? parsed.data : undefined;
  };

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

/** Steering and follow-up messages that the agent removed from its queue without using them. */
export const parseQueueDropped = parser(
  z.object({
    sessionId,
    steering: z.array(z.string()),
    followUp: z.array(z.string()),
    reason: z.string(),
  }),
);

/** In the notification, the activity's fields are on the same level as the session id. */
export function parseAgentActivity(params: unknown): { sessionId: string; event: AgentActivityEvent } | undefined {
  const parsed = agentActivityEventSchema.extend({ sessionId }).safeParse(params);
  if (!parsed.success) return undefined;
  const { sessionId: id, ...event } = parsed.data;
  return { sessionId: id, event };
}

export const parseRoutedModel = parser(
  z.object({ sessionId, requestedModelId: z.string(), routedModelId: z.string() }),
);

export const parseBackgroundRunStart = parser(z.object({ sessionId, reason: z.string().optional() }));

// A missing reason must not prevent the run from ending.
export const parseBackgroundRunEnd = parser(z.object({ sessionId, stopReason: z.string().catch('end_turn') }));
