// What the harness's answer to a probe of an MCP server amounts to.
import type { ProbeMcpServerResult } from '../acp/results';
import { ACP_CONNECTION_CLOSED_ERROR } from '../constants/app';

export type ProbeResultClass = 'needs-auth' | 'error' | 'ok';

export function classifyProbeResult({ needsAuth, error }: ProbeMcpServerResult): ProbeResultClass {
  if (needsAuth) return 'needs-auth';
  return error === null ? 'ok' : 'error';
}

/** How a probe ends when a forced restart takes its harness away. */
export const saysConnectionClosed = (message: string): boolean =>
  message.toLowerCase().includes(ACP_CONNECTION_CLOSED_ERROR.toLowerCase());
