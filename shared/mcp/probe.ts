// Classifies the agent's response to a probe of an MCP server.
import type { ProbeMcpServerResult } from '../acp/results';

export type ProbeResultClass = 'needs-auth' | 'error' | 'ok';

export function classifyProbeResult({ needsAuth, error }: ProbeMcpServerResult): ProbeResultClass {
  if (needsAuth) return 'needs-auth';
  return error === null ? 'ok' : 'error';
}
