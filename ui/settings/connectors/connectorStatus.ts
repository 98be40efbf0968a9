// Derives a connector's status from the configuration file, its sign-in, and the last probe of its server.
import type { ConnectorAuthState, ConnectorCatalogView } from '@/shared/mcp/connectors';
import type { BadgeVariant } from '@/ui/foundation/kit/Badge';
import type { HarnessMcpState } from '@/ui/foundation/stores/harnessMcpStore';
import { statusPresentation } from '../mcp/probes/statusPresentation';
import type { ServerStatus, ServerStatusResult } from '../mcp/probes/useServerStatus';

export type ConnectorPhase =
  | 'disconnecting'
  | 'waiting'
  | 'adding'
  | 'restarting'
  | 'error'
  | 'auth-required'
  | 'authenticating'
  | 'auth-failed'
  | 'connecting'
  | 'connected'
  | 'needs-auth'
  | 'disconnected';

export interface ConnectorStatusInfo {
  phase: ConnectorPhase;
  label: string;
  detail: string;
  icon: 'spinner' | 'alert' | 'key' | 'check' | 'dashed';
  variant: BadgeVariant;
  /** The label of the button for the next step. */
  cta?: string;
}

interface ConnectorSignIn {
  entry: Pick<ConnectorCatalogView, 'authMode' | 'hasAuthCommand'>;
  /** Whether its server is in the configuration file. */
  connected: boolean;
  authState: ConnectorAuthState | undefined;
}

interface ConnectorStatusInput extends ConnectorSignIn {
  server: ServerStatusResult;
  harness: Pick<HarnessMcpState, 'saving' | 'reloading' | 'restartPending' | 'restartWaitsFor' | 'reloadStatus'>;
  disconnecting: boolean;
}

type AuthPhase = 'authenticating' | 'connected' | 'auth-failed' | 'auth-required';

const AUTH_PHASES: Readonly<Record<ConnectorAuthState['status'], AuthPhase>> = {
  authenticating: 'authenticating',
  authenticated: 'connected',
  failed: 'auth-failed',
  timeout: 'auth-failed',
  cancelled: 'auth-failed',
};

/** Returns undefined if only the server determines the connector's status. */
function connectorAuthPhase(
  { entry, connected, authState }: ConnectorSignIn,
  probeStatus: ServerStatus,
): AuthPhase | undefined {
  if (!connected || !entry.hasAuthCommand) return undefined;
  if (authState) return AUTH_PHASES[authState.status];
  // If the agent manages the sign-in, only a probe shows whether it is needed. Any other connector counts as signed out
  // until the main process reports otherwise.
  if (entry.authMode !== 'harness-managed' || probeStatus === 'needs-auth') return 'auth-required';
  return probeStatus === 'ok' ? 'connected' : undefined;
}

const working = (phase: ConnectorPhase, label: string, detail: string): ConnectorStatusInfo => ({
  phase,
  label,
  detail,
  icon: 'spinner',
  variant: 'secondary',
});

/** The status while the file is being changed, or while the agent restarts afterwards. */
function changeStatus(
  { saving, reloading, restartPending, restartWaitsFor, reloadStatus }: ConnectorStatusInput['harness'],
  disconnecting: boolean,
): ConnectorStatusInfo | undefined {
  if (saving) {
    return disconnecting
      ? working('disconnecting', 'Disconnecting…', 'Removing connector from harness config…')
      : working('adding', 'Adding…', 'Saving connector to harness config…');
  }
  if (reloading) {
    return disconnecting
      ? working('disconnecting', 'Disconnecting…', 'Restarting agent to unload the connector…')
      : working('restarting', 'Restarting…', 'Restarting agent to load the connector…');
  }
  if (!restartPending || reloadStatus !== 'busy') return undefined;
  const detail =
    restartWaitsFor === 'server'
      ? 'Waiting for an MCP server to respond or a sign-in to finish…'
      : 'Waiting for the agent to finish its current task…';
  const waiting = working('waiting', 'Restart pending', detail);
  return { ...waiting, variant: 'warning' };
}

function authStatus(
  phase: AuthPhase | undefined,
  authState: ConnectorAuthState | undefined,
  message: string | null,
): ConnectorStatusInfo | undefined {
  if (phase === 'authenticating') return working(phase, 'Authenticating…', 'Complete the sign-in in your browser.');
  if (phase === 'auth-required') {
    const detail = message ?? 'Authenticate to finish connecting. Stored credentials are reused when valid.';
    return { phase, label: 'Sign-in required', detail, icon: 'key', variant: 'warning', cta: 'Authenticate' };
  }
  if (phase !== 'auth-failed') return undefined;
  return {
    phase,
    label: authState?.status === 'failed' ? 'Sign-in failed' : 'Sign-in not completed',
    detail: authState?.error ?? 'The connector stays configured. Retry the sign-in to finish setup.',
    icon: 'alert',
    variant: 'destructive',
    cta: 'Retry',
  };
}

function serverStatus(server: ServerStatusResult): ConnectorStatusInfo {
  const { label, detail, cta } = statusPresentation(server);
  switch (server.status) {
    case 'ok':
      return { phase: 'connected', label, detail, icon: 'check', variant: 'success', cta };
    case 'needs-auth':
      return { phase: 'needs-auth', label, detail, icon: 'key', variant: 'warning', cta };
    case 'error':
    case 'malformed':
      return { phase: 'error', label, detail, icon: 'alert', variant: 'destructive', cta };
    case 'unknown':
    case 'probing':
      return working('connecting', 'Connecting…', 'Probing the connector server…');
  }
}

const DISCONNECTED: ConnectorStatusInfo = {
  phase: 'disconnected',
  label: 'Configured',
  detail: 'Not connected. Click Connect to add this connector.',
  icon: 'dashed',
  variant: 'secondary',
  cta: 'Connect',
};

export function deriveConnectorStatus(input: ConnectorStatusInput): ConnectorStatusInfo {
  const { connected, authState, server, harness, disconnecting } = input;
  const change = changeStatus(harness, disconnecting);
  if (change || !connected) return change ?? DISCONNECTED;
  if (server.status === 'malformed') return serverStatus(server);
  return authStatus(connectorAuthPhase(input, server.status), authState, server.message) ?? serverStatus(server);
}

const AUTH_DOTS = {
  authenticating: { status: 'probing', label: 'Authenticating…' },
  connected: { status: 'ok', label: 'Connected' },
  'auth-failed': { status: 'needs-auth', label: 'Sign-in required' },
  'auth-required': { status: 'needs-auth', label: 'Sign-in required' },
} as const satisfies Record<AuthPhase, { status: ServerStatus; label: string }>;

/** Returns the status for the dot on a card. It ignores changes that are still in progress. */
export function connectorDotStatus(
  signIn: ConnectorSignIn,
  probed: ServerStatus,
): { status: ServerStatus | null; label?: string } {
  if (!signIn.connected) return { status: null };
  const phase = probed === 'malformed' ? undefined : connectorAuthPhase(signIn, probed);
  return phase ? AUTH_DOTS[phase] : { status: probed };
}
