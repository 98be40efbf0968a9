import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import type { HarnessMcpConfigView } from '@/shared/mcp/config';
import { classifyHarnessMcpServer, type StoredMcpServer } from '@/shared/mcp/servers';
import { INITIAL_HARNESS_MCP_STATE, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { McpSectionPanel } from './McpSection';
import { PROBE_TIMEOUT_MS, READINESS_TIMEOUT_MS } from './probes/probeQueue';
import { useServerStatusStore } from './probes/serverStatusStore';

const main = vi.hoisted(() => ({
  onMessage: vi.fn(),
  getAcpReadiness: vi.fn(),
  getCapabilities: vi.fn(async () => {}),
  getHarnessMcpConfig: vi.fn(),
  detectLegacyMcpConnectors: vi.fn(async (): Promise<unknown[]> => []),
  probeMcpServer: vi.fn(),
  runHarnessMcpAction: vi.fn(),
  applyHarnessMcpChanges: vi.fn(),
  reloadHarnessForMcpChanges: vi.fn(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));
Element.prototype.scrollIntoView = () => {};

const REMOTE = { url: 'https://a.example/' };
const OK: ProbeMcpServerResult = { tools: [{ name: 'x' }, { name: 'y' }], needsAuth: false, error: null };
const NEEDS_AUTH: ProbeMcpServerResult = { tools: [], needsAuth: true, error: null };

const viewOf = (servers: Record<string, StoredMcpServer>): HarnessMcpConfigView => ({
  revision: 'r',
  filePath: '/mcp.json',
  servers: Object.entries(servers).map(([id, server]) => ({
    id,
    kind: classifyHarnessMcpServer(server),
    server,
    bearerToken: { hasStoredValue: true },
  })),
});

let push: (event: MainEvent) => void;
/** The probes that were sent. An "!" after the server's id means that the probe may start a sign-in. */
let sent: string[];
let answerProbe: (result: ProbeMcpServerResult) => void;
let answerReload: (result: unknown) => void;
let endSignIn: (result: unknown) => void;

beforeEach(() => {
  vi.resetAllMocks();
  vi.useFakeTimers();
  useHarnessMcpStore.setState(INITIAL_HARNESS_MCP_STATE);
  useServerStatusStore.setState({ results: new Map() });
  sent = [];
  main.onMessage.mockImplementation((listener: typeof push) => ((push = listener), () => {}));
  main.getAcpReadiness.mockResolvedValue(true);
  main.probeMcpServer.mockImplementation(({ serverId, skipAuth }: { serverId: string; skipAuth?: boolean }) => {
    sent.push(skipAuth ? serverId : `${serverId}!`);
    return new Promise((resolve) => (answerProbe = resolve));
  });
  main.reloadHarnessForMcpChanges.mockImplementation(() => new Promise((resolve) => (answerReload = resolve)));
  main.runHarnessMcpAction.mockImplementation(() => new Promise((resolve) => (endSignIn = resolve)));
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

async function step(action: () => unknown, ms = 0): Promise<void> {
  await act(async () => void action());
  await act(() => vi.advanceTimersByTimeAsync(ms));
}
const pass = (ms: number) => step(() => {}, ms);
const press = (name: string, role = 'button') => step(() => fireEvent.click(screen.getByRole(role, { name })));
const answer = (result: ProbeMcpServerResult) => step(() => answerProbe(result));
const card = (name: string) => screen.getByRole('region', { name });
const statusOf = (name: string) => within(card(name)).getByRole('img').getAttribute('aria-label');

async function show(servers: Record<string, StoredMcpServer>): Promise<void> {
  main.getHarnessMcpConfig.mockResolvedValue(viewOf(servers));
  main.applyHarnessMcpChanges.mockResolvedValue({ status: 'applied', view: viewOf(servers) });
  await step(() => render(<McpSectionPanel />));
}

async function choose(id: string, item: string): Promise<void> {
  await step(() => fireEvent.keyDown(screen.getByRole('button', { name: `Actions for ${id}` }), { key: 'Enter' }));
  await press(item, 'menuitem');
}

async function editToken(id: string): Promise<void> {
  await choose(id, 'Edit');
  fireEvent.change(screen.getByLabelText('Bearer token'), { target: { value: 'right' } });
  await press('Update server');
}

it("lists the user's servers, and probes the valid ones one at a time", async () => {
  await show({
    both: { command: 'a', url: 'b' },
    constructor: { url: 'https://a.example:443/mcp?key=secret', directTools: ['x', 'x', 'gone'] },
    norvex: REMOTE,
    local: { command: 'run', args: ['', 8] },
  });
  const cards = screen.getAllByRole('region').map((each) => each.querySelector('p')?.textContent);
  expect(cards).toEqual(['run 8', 'a.example/mcp', 'Unsupported entry (edit the config file directly)']);
  expect(sent).toEqual(['local']);
  await answer({ tools: [], needsAuth: false, error: 'spawn run ENOENT' });
  await answer(OK);
  expect(['local', 'constructor', 'both'].map(statusOf)).toEqual([
    'Connection failed. spawn run ENOENT',
    'Connected. 1 of 2 tools enabled',
    expect.stringMatching(/^Invalid entry\. .* it has both/),
  ]);
  await press('Retry both');
  expect(main.getHarnessMcpConfig).toHaveBeenCalledTimes(2);
  expect(sent).toEqual(['local', 'constructor']);
});

it('says which value of an entry is invalid', async () => {
  const refusal = 'Invalid IPC payload for channel "probeMcpServer": server.lifecycle: Invalid option';
  main.probeMcpServer.mockRejectedValue(new Error(refusal));
  await show({ odd: { ...REMOTE, lifecycle: 'sometimes' } });
  expect(statusOf('odd')).toBe('Connection failed. server.lifecycle: Invalid option');
});

it('says that the file can’t be read, not that it has no servers, and reads it again on request', async () => {
  main.getHarnessMcpConfig.mockRejectedValueOnce(new Error('EACCES: permission denied'));
  await step(() => render(<McpSectionPanel />));
  expect(screen.getByRole('alert').textContent).toBe('EACCES: permission denied');
  expect(screen.queryByRole('button', { name: 'Add MCP server' })).toBeNull();
  main.getHarnessMcpConfig.mockResolvedValue(viewOf({ a: REMOTE }));
  await press('Reload from disk');
  card('a');
});

it('offers and imports only the old connectors that are missing from the file', async () => {
  const older = (id: string) => ({ id, kind: 'url', originalType: 'mcp-http', server: REMOTE, unknownFields: [] });
  main.detectLegacyMcpConnectors.mockResolvedValue([older('imported'), older('new')]);
  await show({ imported: REMOTE });
  screen.getByText('Legacy MCP connectors detected (1)');
  main.applyHarnessMcpChanges.mockResolvedValueOnce({ status: 'error', error: 'read-only' });
  await press('Confirm Import');
  expect(main.applyHarnessMcpChanges.mock.lastCall).toMatchObject([{ changes: [{ id: 'new' }] }]);
  main.applyHarnessMcpChanges.mockResolvedValue({ status: 'applied', view: viewOf({ imported: REMOTE, new: REMOTE }) });
  await press('Retry save');
  expect(screen.queryByText(/Legacy MCP/)).toBeNull();
});

describe('a probe', () => {
  it('waits for the agent and then for its answer, with a separate timeout for each', async () => {
    main.getAcpReadiness.mockResolvedValue(false);
    await show({ a: REMOTE, b: REMOTE });
    await pass(READINESS_TIMEOUT_MS);
    expect(statusOf('a')).toBe('Connection failed. Timed out waiting for ACP connection');
    await pass(READINESS_TIMEOUT_MS - 1);
    await step(() => push({ type: 'acpReadiness', ready: true }), PROBE_TIMEOUT_MS - 1);
    expect([sent, statusOf('b')]).toEqual([['b'], 'Connecting…. Trying to reach the server…']);
    await pass(1);
    expect(statusOf('b')).toBe('Connection failed. Probe timed out');
  });

  it('starts an agent again that has died, but only once', async () => {
    await show({ a: REMOTE });
    await answer(OK);
    await step(() => push({ type: 'acpReadiness', ready: false }));
    expect(main.getCapabilities).not.toHaveBeenCalled();
    await press('Refresh a');
    await step(() => push({ type: 'acpReadiness', ready: false }));
    expect(main.getCapabilities).toHaveBeenCalledOnce();
  });

  it('that is cancelled lets the next one continue, and its late answer is ignored', async () => {
    await show({ a: REMOTE, b: REMOTE, c: REMOTE, d: REMOTE });
    const late = answerProbe;
    await press('Cancel b');
    await press('Cancel a');
    await step(() => late(OK));
    expect(sent).toEqual(['a', 'c']);
    expect(statusOf('a')).toMatch(/^Configured/);
  });

  it('of an address that has changed in the meantime is never sent', async () => {
    await show({ a: REMOTE, b: REMOTE });
    const moved = { url: 'https://moved.example' };
    await step(() => useHarnessMcpStore.getState().refreshConfigView(viewOf({ a: REMOTE, b: moved })));
    await answer(OK);
    expect(main.probeMcpServer).toHaveBeenLastCalledWith({ server: moved, serverId: 'b', skipAuth: true });
  });

  it('of an old address is not sent either while a change to the server is waiting to be saved', async () => {
    await show({ a: REMOTE, b: REMOTE });
    const moved = viewOf({ a: REMOTE, b: { url: 'https://moved.example' } });
    main.applyHarnessMcpChanges.mockResolvedValueOnce({ status: 'conflict', view: moved });
    const change = { op: 'update', id: 'b', server: { url: 'https://mine.example' } } as const;
    await step(() => useHarnessMcpStore.getState().queueAndApply(change));
    await answer(OK);
    expect(sent).toEqual(['a']);
  });

  it('that is running when the screen closes still counts, and its result is shown while the next one runs', async () => {
    await show({ a: REMOTE, b: REMOTE });
    cleanup();
    await answer(OK);
    expect(sent).toEqual(['a']);
    await show({ a: REMOTE, b: REMOTE });
    expect([sent, statusOf('a')]).toEqual([['a', 'a'], 'Connected. 2 tools available']);
  });

  it('of a server that did not answer last time can be cancelled, so that the next one continues', async () => {
    await show({ a: REMOTE, b: REMOTE });
    await pass(PROBE_TIMEOUT_MS);
    expect(statusOf('a')).toBe('Connection failed. Probe timed out');
    cleanup();
    await show({ a: REMOTE, b: REMOTE });
    sent = [];
    await press('Cancel a');
    expect([sent, statusOf('a')]).toEqual([['b'], 'Connection failed. Probe timed out']);
  });

  it('shows a sign-in from the start, and an abandoned sign-in can be started again', async () => {
    await show({ a: REMOTE });
    await answer(NEEDS_AUTH);
    await press('Sign in a');
    expect(statusOf('a')).toMatch(/^Connecting…/);
    await press('Cancel a');
    await press('Sign in a');
    expect(main.runHarnessMcpAction).toHaveBeenCalledTimes(2);
    await step(() => endSignIn({ status: 'dispatched' }));
    await answer(OK);
    expect(statusOf('a')).toMatch(/^Connected/);
  });

  it('after a sign-in is for the current entry, which the user may have edited or removed meanwhile', async () => {
    await show({ a: REMOTE });
    await answer(NEEDS_AUTH);
    await press('Sign in a');
    const moved = { url: 'https://moved.example' };
    await step(() => useHarnessMcpStore.getState().refreshConfigView(viewOf({ a: moved })));
    await answer(NEEDS_AUTH);
    await step(() => endSignIn({ status: 'dispatched' }));
    expect(main.probeMcpServer).toHaveBeenLastCalledWith({ server: moved, serverId: 'a', skipAuth: true });
    await answer(NEEDS_AUTH);
    await press('Sign in a');
    await step(() => useHarnessMcpStore.getState().refreshConfigView(viewOf({})));
    sent = [];
    await step(() => endSignIn({ status: 'no-session' }));
    expect(sent).toEqual([]);
  });

  it('also follows a sign-in that ends after the settings were closed and opened again', async () => {
    await show({ a: REMOTE });
    await answer(NEEDS_AUTH);
    await press('Sign in a');
    cleanup();
    await show({ a: REMOTE });
    await answer(NEEDS_AUTH);
    await step(() => endSignIn({ status: 'dispatched' }));
    await answer(OK);
    expect([sent, statusOf('a')]).toEqual([['a', 'a', 'a'], 'Connected. 2 tools available']);
  });

  it('after a sign-in is only sent once the entry is valid and no change to it is waiting to be saved', async () => {
    await show({ a: REMOTE });
    await answer(NEEDS_AUTH);
    const { refreshConfigView, queueAndApply } = useHarnessMcpStore.getState();
    await press('Sign in a');
    await step(() => refreshConfigView(viewOf({ a: { ...REMOTE, command: 'run' } })));
    await step(() => endSignIn({ status: 'dispatched' }));
    expect(statusOf('a')).toMatch(/^Invalid entry/);
    await step(() => refreshConfigView(viewOf({ a: REMOTE })));
    await answer(NEEDS_AUTH);
    await press('Sign in a');
    main.applyHarnessMcpChanges.mockResolvedValueOnce({ status: 'conflict', view: viewOf({ a: REMOTE }) });
    await step(() => queueAndApply({ op: 'update', id: 'a', server: { url: 'https://mine.example' } }));
    await step(() => endSignIn({ status: 'dispatched' }));
    expect([sent, statusOf('a')]).toEqual([['a', 'a'], expect.stringMatching(/^Configured/)]);
    await press('Discard change');
    await answer(OK);
    expect([sent, statusOf('a')]).toEqual([['a', 'a', 'a'], 'Connected. 2 tools available']);
  });

  it('follows every sign-in, even a failed one, and after its timeout the user can sign in again', async () => {
    await show({ a: REMOTE });
    await answer(NEEDS_AUTH);
    main.runHarnessMcpAction.mockRejectedValue(new Error('refused'));
    await press('Sign in a');
    await pass(PROBE_TIMEOUT_MS);
    expect([sent, statusOf('a')]).toEqual([['a', 'a'], 'Auth required. Probe timed out']);
  });
});

describe('a save', () => {
  const bearer = { ...REMOTE, auth: 'bearer' };
  const reloaded = () => step(() => answerReload({ status: 'reloaded', restartGeneration: 1 }));

  it('delays all probes, and then the server is probed once and may sign in, even if only a secret changed', async () => {
    await show({ a: bearer, b: REMOTE, c: REMOTE });
    await answer(NEEDS_AUTH);
    await editToken('a');
    await answer(OK);
    expect(sent).toEqual(['a', 'b']);
    await reloaded();
    await answer(OK);
    await answer(OK);
    expect([sent, statusOf('a')]).toEqual([['a', 'b', 'c', 'a!'], 'Connected. 2 tools available']);
  });

  it('that causes a conflict delays the probe of its server until "Rebase & retry" has saved the change', async () => {
    await show({ a: bearer });
    await answer(NEEDS_AUTH);
    main.applyHarnessMcpChanges.mockResolvedValueOnce({ status: 'conflict', view: viewOf({ a: bearer }) });
    await editToken('a');
    expect(screen.getByRole('button', { name: 'Actions for a' })).toHaveProperty('disabled', true);
    await press('Rebase & retry');
    // The event about the restart arrives before the reply.
    await step(() => useHarnessMcpStore.getState().markRestartComplete(1));
    expect(sent).toEqual(['a']);
    await reloaded();
    expect(sent).toEqual(['a', 'a!']);
    expect(screen.queryByRole('alert')).toBeNull();
  });

  it('removes a server only after confirmation, and discarding a failed removal restores the server', async () => {
    await show({ a: REMOTE });
    await choose('a', 'Remove');
    await press('Cancel');
    expect(main.applyHarnessMcpChanges).not.toHaveBeenCalled();
    main.applyHarnessMcpChanges.mockResolvedValue({ status: 'error', error: 'read-only' });
    await choose('a', 'Remove');
    await press('OK');
    screen.getByText("Couldn't save: read-only");
    expect(screen.queryByRole('region', { name: 'a' })).toBeNull();
    await press('Discard change');
    card('a');
    expect(screen.queryByRole('alert')).toBeNull();
  });
});
