// Describes the organization's connectors: their status for this user, and the labels of buttons and notices.
import type { OrgConnectorCallerState, OrgConnectorSummary } from '@/shared/mcp/connectors';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import type { BadgeVariant } from '@/ui/foundation/kit/Badge';

/** The actions that take a while. */
export type OrgConnectorActionKind = 'connect' | 'disconnect';

export interface OrgConnectorStatus {
  phase: 'connected' | 'needs-reauth' | 'not-connected' | 'transient-error';
  label: string;
  tone: BadgeVariant;
  /** What the row's button does. */
  action: 'connect' | 'reauth' | 'retry' | 'disconnect';
}

const STATUS_BY_CALLER_STATE: Readonly<Record<OrgConnectorCallerState, OrgConnectorStatus>> = {
  CONNECTION_STATE_CONNECTED: { phase: 'connected', label: 'Connected', tone: 'success', action: 'disconnect' },
  CONNECTION_STATE_DISCONNECTED: { phase: 'needs-reauth', label: 'Needs re-auth', tone: 'warning', action: 'reauth' },
  CONNECTION_STATE_UNSPECIFIED: {
    phase: 'not-connected',
    label: 'Not connected',
    tone: 'secondary',
    action: 'connect',
  },
  CONNECTION_STATE_ERROR: { phase: 'transient-error', label: 'Connection issue', tone: 'warning', action: 'retry' },
};

export const orgConnectorStatus = (callerState: OrgConnectorCallerState): OrgConnectorStatus =>
  STATUS_BY_CALLER_STATE[callerState] ?? STATUS_BY_CALLER_STATE.CONNECTION_STATE_UNSPECIFIED;

export const orgConnectorIsWarning = ({ phase }: OrgConnectorStatus): boolean =>
  phase === 'needs-reauth' || phase === 'transient-error';

export const orgConnectorStatusTooltip = ({ phase }: OrgConnectorStatus): string | undefined =>
  phase === 'transient-error' ? 'The org connection had a refresh error. Retry to check its status.' : undefined;

export const orgConnectorRowView = ({ id, name, serverUri }: OrgConnectorSummary) => ({
  id,
  name: showInvisibleCharacters(name),
  tagline: URL.parse(serverUri)?.host || showInvisibleCharacters(serverUri),
  // Spread the name, because an emoji consists of two UTF-16 code units.
  tile: ([...name][0] ?? '').toUpperCase(),
});

export function connectLabel(action: OrgConnectorStatus['action'], pending?: OrgConnectorActionKind): string {
  if (pending === 'connect') return 'Connecting…';
  return action === 'reauth' ? 'Re-auth' : 'Connect';
}

export function disconnectLabel(pending: OrgConnectorActionKind | undefined, confirming: boolean): string {
  if (pending === 'disconnect') return 'Disconnecting…';
  return confirming ? 'Confirm disconnect?' : 'Disconnect';
}

interface ReadErrorView {
  headline: string;
  /** If undefined, the error's own message is shown. */
  detail?: string;
}

const LOAD_FAILED = "Couldn't load your organization's connectors.";
const UNKNOWN_READ_ERROR: ReadErrorView = { headline: "Couldn't refresh." };

const READ_ERROR_VIEWS = new Map<string, ReadErrorView>([
  ['missing-api-key', { headline: LOAD_FAILED, detail: 'No Vexel API key is configured on this device.' }],
  ['unreachable', { headline: "Couldn't reach the MCP gateway.", detail: 'Check your connection and try again.' }],
  ['http', { headline: 'The MCP gateway request failed.' }],
  ['invalid-response', { headline: 'The MCP gateway returned an unexpected response.' }],
  ['auth', { headline: LOAD_FAILED, detail: 'Your API key was rejected. Check the API key in Settings and retry.' }],
  ['no-organization', { headline: LOAD_FAILED, detail: 'Your API key is not scoped to an organization.' }],
  ['config-write', { headline: "Couldn't activate your organization's connectors." }],
]);

export function orgConnectorReadErrorView(kind: string, message: string): Required<ReadErrorView> {
  const { headline, detail } = READ_ERROR_VIEWS.get(kind) ?? UNKNOWN_READ_ERROR;
  return { headline, detail: detail ?? (message.trim() || 'Something went wrong.') };
}
