/*
 * Tests the whole connectors panel with its real stores and replaces just the IPC object, so a
 * click travels through the components and stores to a mocked call. What the main process would
 * report later is imitated by passing events to `route`. Probes stay open until a test answers
 * them, which lets it check the states in between and the order in which probes are sent. The
 * stores outlive a test, so they are reset before each one.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import type { HarnessMcpConfigView } from '@/shared/mcp/config';
import type { ConnectorAuthMode, ConnectorAuthState, ConnectorCatalogView } from '@/shared/mcp/connectors';
import { connectorServerId } from '@/shared/mcp/servers';
import { route } from '@/ui/foundation/eventDispatcher';
import { INITIAL_CONNECTOR_STATE, useConnectorStore } from '@/ui/foundation/stores/connectorStore';
import { INITIAL_HARNESS_MCP_STATE, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { useServerStatusStore } from '../mcp/probes/serverStatusStore';
import { ConnectorsSectionPanel } from './ConnectorsSection';

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factory needs this object by then.
 */
const main = vi.hoisted(() => ({
  onMessage: vi.fn(),
  getAuthStatus: vi.fn(),
  getAcpReadiness: vi.fn(),
  getCapabilities: vi.fn(),
  getAgentCapabilities: vi.fn(),
  getConnectorCatalog: vi.fn(),
  getHarnessMcpConfig: vi.fn(),
  probeMcpServer: vi.fn(),
  connectConnector: vi.fn(),
  disconnectConnector: vi.fn(),
  retryConnectorForget: vi.fn(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

/**
 * The upper-case name tells texts on the screen from ids: 'apps' is displayed as "APPS".
 */
const entry = (id: string, authMode: ConnectorAuthMode, serverId?: string): ConnectorCatalogView => ({
  id,
  serverId,
  name: id.toUpperCase(),
  tagline: '',
  description: '',
  brandColor: '#ffffff',
  authMode,
  hasAuthCommand: authMode !== 'none',
});
/**
 * One connector for each way to sign in. The order is deliberately not alphabetical, so the list
 * test can see the sorting.
 */
const CATALOG = [entry('tracker', 'server-managed'), entry('notes', 'harness-managed', 'notes'), entry('apps', 'none')];
/**
 * The cast is needed because `map` on an array gives `string[]`, whose length TypeScript doesn't
 * know.
 */
const [TRACKER, NOTES, APPS] = CATALOG.map(connectorServerId) as [string, string, string];

/**
 * A configuration file that contains these servers. A connector counts as connected when its
 * server is in it.
 */
const viewOf = (...ids: string[]): HarnessMcpConfigView => ({
  revision: 'r',
  filePath: '/mcp.json',
  servers: ids.map((id) => ({ id, kind: 'url', server: { url: 'https://a.example/' } })),
});
const RELOADED = { status: 'reloaded', restartGeneration: 1 };

/** The probes that were sent. An "!" after the server's id means that the probe may start a sign-in. */
let sent: string[];
/**
 * Resolves the latest probe that is still open, and is undefined when `answer` has used it.
 */
let answerProbe: ((result: ProbeMcpServerResult) => void) | undefined;

beforeEach(() => {
  // This also removes the mocks' implementations, so the answers that the panel needs to start are
  // set again below.
  vi.resetAllMocks();
  useHarnessMcpStore.setState(INITIAL_HARNESS_MCP_STATE);
  useConnectorStore.setState(INITIAL_CONNECTOR_STATE);
  useServerStatusStore.setState({ results: new Map() });
  useSettingsStore.getState().reset();
  sent = [];
  answerProbe = undefined;
  main.onMessage.mockReturnValue(() => {});
  main.getAuthStatus.mockResolvedValue({ status: 'unauthenticated' });
  main.getAcpReadiness.mockResolvedValue(true);
  main.getCapabilities.mockResolvedValue(undefined);
  main.getAgentCapabilities.mockResolvedValue(null);
  main.getConnectorCatalog.mockResolvedValue(CATALOG);
  main.probeMcpServer.mockImplementation(({ serverId, skipAuth }: { serverId: string; skipAuth?: boolean }) => {
    // Recorded on sending, not on answering, so `sent` shows the order in which probes were let
    // through.
    sent.push(skipAuth ? serverId : `${serverId}!`);
    return new Promise((resolve) => (answerProbe = resolve));
  });
});
afterEach(cleanup);

/**
 * The async `act` also lets pending promises and the renders they cause finish. `void` discards
 * the action's result, so that a promise it returns isn't waited for.
 */
const step = (action: () => unknown) => act(async () => void action());
async function press(name: string | RegExp): Promise<void> {
  const button = await screen.findByRole('button', { name });
  await step(() => fireEvent.click(button));
}
const open = (id: string | null) => step(() => useSettingsStore.getState().selectConnector(id));
/** Answers the latest probe, and waits for it if it hasn't been sent yet. */
async function answer(...tools: string[]): Promise<void> {
  await waitFor(() => expect(answerProbe).toBeDefined());
  const reply = answerProbe;
  // Cleared before the reply, because the reply can let the next probe start, which sets
  // `answerProbe` anew. Clearing it afterwards would lose that one.
  answerProbe = undefined;
  await step(() => reply?.({ tools: tools.map((name) => ({ name })), needsAuth: false, error: null }));
}
const signIn = (connectorId: string, status: ConnectorAuthState['status']) =>
  step(() => route({ type: 'connectorAuthStateChanged', connectorId, status }));
const status = () => screen.getByRole('status').textContent;

/**
 * Renders the panel with the given servers configured. Each call has a new query client, so no
 * catalog is left over from another test, and without retries a failed load shows at once.
 */
async function show(...connected: string[]): Promise<void> {
  main.getHarnessMcpConfig.mockResolvedValue(viewOf(...connected));
  await step(() =>
    render(
      <QueryClientProvider client={new QueryClient({ defaultOptions: { queries: { retry: false } } })}>
        <ConnectorsSectionPanel />
      </QueryClientProvider>,
    ),
  );
}

/**
 * Both buttons are called "Disconnect": the first opens the dialog, so the second has to be looked
 * up within it.
 */
async function disconnect(): Promise<void> {
  await press('Disconnect');
  await step(() => fireEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Disconnect' })));
}

it('probes a server that signs in by itself after each sign-in, but not before, and shows its tools', async () => {
  await show(TRACKER);
  await open('tracker');
  await signIn('tracker', 'authenticating');
  expect([sent, status()]).toEqual([[], 'Authenticating…']);
  await signIn('tracker', 'authenticated');
  await answer('find');
  // The id has no "!", so the probe after a sign-in may not start another one.
  expect([sent, status()]).toEqual([[TRACKER], 'Connected']);
  screen.getByText('find');
  await signIn('tracker', 'authenticated');
  expect([sent, status()]).toEqual([[TRACKER, TRACKER], 'Connecting…']);
});

it('says why a connector could not be connected or disconnected, but only in its own details', async () => {
  // Only "apps" is configured, so "notes" offers "Connect".
  await show(APPS);
  main.connectConnector.mockRejectedValue(new Error('no such program'));
  await open('notes');
  await press('Connect');
  expect(screen.getByRole('alert').textContent).toBe('no such program');
  await open('apps');
  expect(screen.queryByRole('alert')).toBeNull();

  await answer('click');
  // Three unsuccessful removals follow. First the file can't be written, and the connector stays
  // connected.
  main.disconnectConnector.mockResolvedValueOnce({ status: 'error', error: 'read-only' });
  await disconnect();
  expect([screen.getByRole('alert').textContent, status()]).toEqual(['read-only', 'Connected']);
  // Next the file has changed meanwhile. The user is told to try again, and the store must not
  // enter its conflict mode or remain in the saving state.
  main.disconnectConnector.mockResolvedValueOnce({ status: 'conflict', view: viewOf(APPS) });
  await disconnect();
  expect(screen.getByRole('alert').textContent).toBe('Configuration changed on disk. Try again.');
  expect(useHarnessMcpStore.getState()).toMatchObject({ conflictMode: false, saving: false });
  const reload = { status: 'failed', error: 'crashed' };
  // Last, the server is removed but the agent doesn't restart. The message stays until a restart
  // is reported.
  main.disconnectConnector.mockResolvedValueOnce({ status: 'applied', view: viewOf(), reload });
  await disconnect();
  expect(screen.getByRole('alert').textContent).toBe('Agent restart failed: crashed');
  await step(() => route({ type: 'harnessRestarted', restartGeneration: 1 }));
  expect(screen.queryByRole('alert')).toBeNull();
});

it('forgets the sign-in of a removed connector, and never starts its server again', async () => {
  await show(APPS, NOTES);
  await answer();
  await answer('read');
  await signIn('notes', 'authenticated');
  await answer('read');
  // The list and the details each request another probe of "notes", which has to wait for the probe of "apps".
  await open('apps');
  await open(null);
  await open('notes');
  // The fourth probe, of "apps", is still open, so the requests for "notes" are waiting when the
  // connector is removed.
  expect(sent).toEqual([APPS, NOTES, NOTES, APPS]);
  main.disconnectConnector.mockResolvedValue({ status: 'applied', view: viewOf(APPS), reload: RELOADED });
  await disconnect();
  await answer();
  // The first answer closes the fourth probe. This one waits for a fifth, which must be for
  // "apps"; a waiting request for "notes" that survived the removal would show up in `sent` after
  // index 3.
  await answer();
  expect(sent.slice(4)).toEqual([APPS]);
  expect([status(), useConnectorStore.getState().authStates.notes]).toEqual(['Configured', undefined]);
});

it('shows a failed sign-out until a retry succeeds', async () => {
  await show();
  await open('notes');
  const emit = (outcome: 'failed' | 'forgotten') =>
    step(() => route({ type: 'connectorForgetStateChanged', connectorId: 'notes', status: outcome }));
  await emit('failed');
  // The first retry fails at the call itself, and the button must become usable again for the
  // second press to work.
  main.retryConnectorForget.mockRejectedValueOnce(new Error('closed'));
  await press('Retry sign-out');
  // 'dispatched' means no more than that the retry has begun, so the button stays busy until the
  // 'forgotten' event arrives.
  main.retryConnectorForget.mockResolvedValue({ status: 'dispatched' });
  await press('Retry sign-out');
  expect(screen.getByRole('button', { name: 'Retrying…' }).getAttribute('aria-disabled')).toBe('true');
  await emit('forgotten');
  expect(screen.queryByRole('alert')).toBeNull();
});

it('loads the catalog again on request, and returns to the list when the user leaves the section', async () => {
  main.getConnectorCatalog.mockRejectedValueOnce(new Error('closed'));
  await show();
  await press('Retry');
  await screen.findByText('APPS');
  // Each text begins with the letter on the tile.
  expect(screen.getAllByRole('listitem').map((item) => item.textContent)).toEqual([
    'AAPPSLocal',
    'NNOTESLocal',
    'TTRACKERLocal',
  ]);
  // The accessible name begins with "APPS", because the tile's letter is hidden from assistive
  // technology. `textContent` does include that letter, hence "AAPPS" below.
  await press(/^APPS/);
  const { setSection } = useSettingsStore.getState();
  // Choosing the section that is already open must keep the selected connector.
  await step(() => setSection('connectors'));
  screen.getByRole('heading', { name: 'APPS' });
  // Leaving does clear the selection, and on return the focus is on the card that had been opened.
  await step(() => (setSection('chat'), setSection('connectors')));
  expect(document.activeElement?.textContent).toMatch(/^AAPPS/);
});
