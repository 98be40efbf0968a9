import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { OrgConnectorActionResult, OrgConnectorCallerState, OrgConnectorsResult } from '@/shared/mcp/connectors';
import { queryClient } from '@/ui/foundation/queryClient';
import { OrgConnectorsSection } from './OrgConnectorsSection';

const main = vi.hoisted(() => ({
  onMessage: () => () => {},
  getAuthStatus: vi.fn(),
  getUserProfile: vi.fn(),
  getCurrentOrganization: vi.fn(),
  getOrgConnectors: vi.fn<() => Promise<OrgConnectorsResult>>(),
  connectOrgConnector: vi.fn<(id: string) => Promise<OrgConnectorActionResult>>(),
  disconnectOrgConnector: vi.fn<(id: string) => Promise<OrgConnectorActionResult>>(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

const listOf = (callerStates: Record<string, OrgConnectorCallerState>) => ({
  status: 'ok' as const,
  connectors: Object.entries(callerStates).map(([id, callerState]) => ({
    id,
    name: id,
    serverUri: `https://${id}.example/mcp`,
    oauthAppId: id,
    appName: id,
    callerState,
  })),
});

const LIST = listOf({
  berths: 'CONNECTION_STATE_CONNECTED',
  dues: 'CONNECTION_STATE_CONNECTED',
  tides: 'CONNECTION_STATE_UNSPECIFIED',
  cranes: 'CONNECTION_STATE_DISCONNECTED',
  ships: 'CONNECTION_STATE_ERROR',
});

beforeEach(() => {
  vi.resetAllMocks();
  queryClient.clear();
  main.getAuthStatus.mockResolvedValue({ status: 'authenticated' });
  main.getUserProfile.mockResolvedValue({ id: 'robin', email: 'robin@harbor.example', name: '' });
  main.getCurrentOrganization.mockResolvedValue({ id: 'harbor', name: 'Harbor' });
  main.getOrgConnectors.mockResolvedValue(LIST);
});
afterEach(cleanup);

const step = (action: () => unknown) => act(async () => void action());
const open = () => step(() => render(<OrgConnectorsSection />));
const focusWindow = () => step(() => fireEvent.focus(window));

const rows = () => screen.queryAllByRole('listitem');
/** Waits until the rows have these buttons, from top to bottom, and these notices are shown. */
const shows = (buttons: string[], notices: string[] = []) =>
  waitFor(() => {
    expect(rows().map((row) => within(row).getByRole('button').textContent)).toEqual(buttons);
    expect(screen.queryAllByRole('alert').map((notice) => notice.textContent)).toEqual(notices);
  });
const press = (name: string) =>
  step(() => fireEvent.click(within(rows().find((row) => within(row).queryByText(name))!).getByRole('button')));

const ALL = ['Disconnect', 'Disconnect', 'Connect', 'Re-auth', 'Retry'];

it('shows nothing without an account or without connectors', async () => {
  main.getUserProfile.mockResolvedValueOnce({ id: 'key', email: '', name: '' });
  await open();
  expect(main.getUserProfile).toHaveBeenCalled();
  expect(main.getOrgConnectors).not.toHaveBeenCalled();
  cleanup();
  main.getOrgConnectors.mockResolvedValueOnce(listOf({}));
  await open();
  await waitFor(() => expect(queryClient.isFetching()).toBe(0));
  expect(document.body.textContent).toBe('');
  await focusWindow();
  await shows(ALL);
});

it('appears once the account can be loaded again', async () => {
  main.getUserProfile.mockResolvedValueOnce(undefined);
  main.getCurrentOrganization.mockRejectedValueOnce(new Error('closed'));
  await open();
  expect(rows()).toEqual([]);
  await focusWindow();
  await shows(ALL);
});

it('disconnects a connector only after two clicks on it, without a reload between them', async () => {
  main.disconnectOrgConnector.mockResolvedValue({ status: 'ok' });
  await open();
  await shows(ALL);
  await press('berths');
  await press('dues');
  await shows(['Disconnect', 'Confirm disconnect?', ...ALL.slice(2)]);
  await focusWindow();
  await shows(ALL);
  await press('dues');
  expect(main.disconnectOrgConnector).not.toHaveBeenCalled();
  await press('dues');
  expect(main.disconnectOrgConnector.mock.calls).toEqual([['dues']]);
});

it('keeps the last rows if loading fails, and says why until it succeeds', async () => {
  const activationError = { kind: 'config-write', message: 'read-only' };
  main.getOrgConnectors.mockResolvedValueOnce({ ...LIST, activationError });
  await open();
  const activation = "Couldn't activate your organization's connectors. read-only";
  await shows(ALL, [activation]);
  main.getOrgConnectors.mockResolvedValueOnce({ status: 'error', kind: 'http', message: ' ' });
  await focusWindow();
  const failed = 'The MCP gateway request failed. Something went wrong. — showing the last loaded connectors.';
  await shows(ALL, [activation, failed]);
  main.getOrgConnectors.mockRejectedValueOnce(new Error('closed'));
  await press('ships');
  await shows(ALL, [activation, "Couldn't refresh. closed — showing the last loaded connectors."]);
  await press('ships');
  await shows(ALL);
});

it('still shows a running connection attempt when the user returns, and then its result', async () => {
  const ends: ((result: OrgConnectorActionResult) => void)[] = [];
  main.connectOrgConnector.mockImplementation(() => new Promise((resolve) => ends.push(resolve)));
  await open();
  await shows(ALL);
  await press('tides');
  await press('cranes');
  cleanup();
  await step(() => ends[1]!({ status: 'error', kind: 'login-expired', message: 'too late' }));
  await open();
  await shows(['Disconnect', 'Disconnect', 'Connecting…', 'Re-auth', 'Retry'], ["Couldn't connect. too lateDismiss"]);
  main.getOrgConnectors.mockResolvedValue(listOf({ tides: 'CONNECTION_STATE_CONNECTED' }));
  await step(() => ends[0]!({ status: 'ok' }));
  await shows(['Disconnect'], ["Couldn't connect. too lateDismiss"]);
});

it.each([
  ['account', () => main.getUserProfile.mockResolvedValue({ id: 'kim', email: 'kim@quay.example', name: '' })],
  ['organization', () => main.getCurrentOrganization.mockResolvedValue({ id: 'quay', name: 'Quay' })],
])('shows no rows of the previous %s', async (_name, change) => {
  await open();
  await shows(ALL);
  cleanup();
  change();
  main.getOrgConnectors.mockResolvedValue({ status: 'error', kind: 'unreachable', message: '' });
  await open();
  await waitFor(() => expect(queryClient.isFetching()).toBe(0));
  expect(document.body.textContent).toBe('');
});
