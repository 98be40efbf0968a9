// Status that an agent reports while it runs in a terminal, where the application has no other information about it.
import { z } from 'zod';

const sessionId = z.string().min(1);

export const AgentStatusSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('agent_running'), sessionId: z.string() }),
  z.object({
    type: z.literal('agent_done'),
    sessionId: z.string(),
    stopReason: z.enum(['pending', 'stop', 'length', 'toolUse', 'error', 'aborted', 'deferred']).optional(),
    error: z.string().optional(),
  }),
  z.object({
    type: z.literal('agent_needs_input'),
    sessionId: z.string(),
    kind: z.enum(['permission', 'elicitation']),
    label: z.string(),
    toolName: z.string().optional(),
  }),
  /** The agent has started its own session, whose id is `piSessionId`. */
  z.object({
    type: z.literal('session_start'),
    sessionId,
    piSessionId: z.string().min(1),
    cwd: z.string().min(1),
  }),
  z.object({ type: z.literal('session_title'), sessionId, title: z.string().min(1) }),
]);

export type AgentStatus = z.infer<typeof AgentStatusSchema>;
