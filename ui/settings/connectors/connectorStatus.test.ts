/*
 * Checks how the many inputs about a connector are reduced to one status, without rendering
 * anything. Each row of the table changes a few fields of a healthy, idle connector and names the
 * expected label, detail and button. The groups of rows follow the precedence of the causes:
 * configuration, sign-in, then server. A last test covers the simpler dot on the cards.
 */
import { expect, it } from 'vitest';
import type { ConnectorAuthState } from '@/shared/mcp/connectors';
import type { ServerStatusResult } from '../mcp/probes/useServerStatus';
import { connectorDotStatus, deriveConnectorStatus } from './connectorStatus';

const IDLE = {
  saving: false,
  reloading: false,
  restartPending: false,
  restartWaitsFor: 'task',
  reloadStatus: 'idle',
} as const;
/**
 * The agent is occupied, so a restart that has been asked for has to wait.
 */
const BUSY = { ...IDLE, restartPending: true, reloadStatus: 'busy' } as const;
const OWN = { authMode: 'server-managed', hasAuthCommand: true } as const;
const HARNESS = { authMode: 'harness-managed', hasAuthCommand: true } as const;
const NONE = { authMode: 'none', hasAuthCommand: false } as const;

/**
 * The list of tools is empty but the counts are 3. The expected "3 tools available" therefore has
 * to come from a count, not from the list.
 */
const SERVER: ServerStatusResult = {
  status: 'ok',
  probeable: true,
  tools: [],
  toolCount: 3,
  enabledToolCount: 3,
  message: null,
  trigger: () => {},
  cancel: () => {},
};
const NEEDS_AUTH = { status: 'needs-auth', message: 'Log in first' } as const;
const FAILED = { status: 'error', message: 'refused' } as const;

/**
 * A row states just what differs from the defaults, which is why `connected` can only be false and
 * `disconnecting` only true.
 */
interface Given {
  entry?: typeof OWN | typeof HARNESS | typeof NONE;
  auth?: ConnectorAuthState['status'];
  error?: string;
  server?: Partial<ServerStatusResult>;
  harness?: typeof IDLE | typeof BUSY | { saving: true };
  connected?: false;
  disconnecting?: true;
}

// The text has the form "label: detail". Rows that combine causes show which one wins: with a
// pending restart, a removal and a failed sign-in, the restart is displayed.
it.each<[Given, string, string]>([
  // A change of the configuration file takes precedence over everything else.
  [{ harness: { saving: true } }, 'Adding…', 'none'],
  [{ harness: { saving: true }, disconnecting: true }, 'Disconnecting…', 'none'],
  [{ harness: BUSY, disconnecting: true, auth: 'failed' }, 'Restart pending', 'none'],
  [{ connected: false, auth: 'authenticated', server: { status: 'malformed' } }, 'Configured', 'Connect'],
  [{ server: { status: 'malformed' }, auth: 'authenticating' }, 'Invalid entry', 'Retry'],
  // Next comes the sign-in, if its state is known.
  [{ entry: OWN }, 'Sign-in required', 'Authenticate'],
  [{ entry: OWN, auth: 'authenticating', server: FAILED }, 'Authenticating…', 'none'],
  [{ entry: OWN, auth: 'failed', error: 'port in use' }, 'Sign-in failed: port in use', 'Retry'],
  [{ entry: OWN, auth: 'timeout', error: 'too late' }, 'Sign-in not completed: too late', 'Retry'],
  [{ entry: HARNESS, server: NEEDS_AUTH }, 'Sign-in required: Log in first', 'Authenticate'],
  // The server itself comes last.
  [{ entry: HARNESS }, 'Connected: 3 tools available', 'Refresh'],
  [{ entry: HARNESS, server: FAILED }, 'Connection failed: refused', 'Retry'],
  [{ entry: OWN, auth: 'authenticated', server: { status: 'unknown' } }, 'Connecting…', 'none'],
  [{ entry: OWN, auth: 'authenticated', server: NEEDS_AUTH }, 'Auth required: Log in first', 'Connect'],
  [{ entry: NONE, server: NEEDS_AUTH }, 'Auth required: Log in first', 'Connect'],
])('%j shows "%s" and offers %s', (given, text, cta) => {
  const { entry = NONE, auth, error, server, harness, connected = true, disconnecting = false } = given;
  // The overrides are spread last, so they win over the defaults. Without `auth`, `authState` is
  // undefined, which stands for a sign-in whose state isn't known.
  const info = deriveConnectorStatus({
    entry,
    connected,
    disconnecting,
    authState: auth && { status: auth, error },
    server: { ...SERVER, ...server },
    harness: { ...IDLE, ...harness },
  });
  // 'Sign-in failed: port in use' gives a label and a detail. 'Configured' gives no detail, and
  // then none is checked.
  const [label, detail] = text.split(': ');
  expect(info).toMatchObject({ label, ...(detail && { detail }) });
  expect(info.cta ?? 'none').toBe(cta);
});

it('shows on a card whether the sign-in is missing, or the result of the probe if none is needed', () => {
  // No sign-in state is known in any of these cases, so the results differ by mode, probe and
  // connection alone.
  const dot = (entry: Given['entry'] & object, probed: ServerStatusResult['status'], connected = true) =>
    connectorDotStatus({ entry, connected, authState: undefined }, probed);
  expect(dot(OWN, 'ok')).toEqual({ status: 'needs-auth', label: 'Sign-in required' });
  // An invalid entry outranks the missing sign-in, as it does in the details.
  expect(dot(OWN, 'malformed')).toEqual({ status: 'malformed' });
  expect(dot(HARNESS, 'error')).toEqual({ status: 'error' });
  // Without a connection there is no dot status, whatever the probe said.
  expect(dot(OWN, 'malformed', false)).toEqual({ status: null });
});
