// Describes a server's status in words, and chooses the tone of its dot.
import { MALFORMED_MCP_SERVER_PRESENTATION } from '@/shared/mcp/servers';
import { counted } from '@/shared/utils/plural';
import type { ServerStatus, ServerStatusResult } from './useServerStatus';

export interface StatusPresentation {
  label: string;
  detail: string;
  tone: 'configured' | 'probing' | 'connected' | 'needs-auth' | 'error';
  /** The label of the button beside the status. */
  cta: string;
}

const STATIC: Readonly<Record<ServerStatus, StatusPresentation>> = {
  unknown: {
    label: 'Configured',
    detail: 'Saved in config. Click Connect to try reaching the server.',
    tone: 'configured',
    cta: 'Connect',
  },
  probing: { label: 'Connecting…', detail: 'Trying to reach the server…', tone: 'probing', cta: 'Connecting…' },
  ok: { label: 'Connected', detail: 'Tool count unavailable', tone: 'connected', cta: 'Refresh' },
  'needs-auth': {
    label: 'Auth required',
    detail: 'Sign in to authorize this server. Click Connect to continue.',
    tone: 'needs-auth',
    cta: 'Connect',
  },
  error: { label: 'Connection failed', detail: 'Connection failed', tone: 'error', cta: 'Retry' },
  malformed: { ...MALFORMED_MCP_SERVER_PRESENTATION, tone: 'error' },
};

export const dotPresentation = (status: ServerStatus | null): StatusPresentation => STATIC[status ?? 'unknown'];

/** Returns how many tools are enabled, or null if all of them are. */
const filteredEnabledTools = ({ toolCount, enabledToolCount }: ServerStatusResult): number | null =>
  toolCount === null || enabledToolCount === toolCount ? null : enabledToolCount;

function okPresentation(result: ServerStatusResult): StatusPresentation {
  const { toolCount } = result;
  if (toolCount === null) return STATIC.ok;
  const enabled = filteredEnabledTools(result);
  const tools = counted(toolCount, 'tool');
  const detail = enabled === null ? `${tools} available` : `${enabled} of ${tools} enabled`;
  return { ...STATIC.ok, detail };
}

/** Returns the original error message. */
export const failureReason = ({ status, message }: ServerStatusResult): string | undefined =>
  message && (status === 'error' || status === 'malformed' || status === 'needs-auth') ? message : undefined;

export function statusPresentation(result: ServerStatusResult): StatusPresentation {
  if (result.status === 'ok') return okPresentation(result);
  const row = STATIC[result.status];
  return { ...row, detail: failureReason(result) ?? row.detail };
}

export function toolCountLabel(result: ServerStatusResult): string | undefined {
  if (result.status !== 'ok' || result.toolCount === null) return undefined;
  const enabled = filteredEnabledTools(result);
  const tools = counted(result.toolCount, 'tool');
  return enabled === null ? tools : `${enabled} of ${tools}`;
}
