import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import type { HarnessMcpApplyInput, HarnessMcpConfigView, HarnessMcpServerView } from '@/shared/mcp/config';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { McpServerForm } from './McpServerForm';

const main = vi.hoisted(() => ({
  probeMcpServer: vi.fn(),
  applyHarnessMcpChanges: vi.fn(),
  reloadHarnessForMcpChanges: vi.fn(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

const LOCAL: HarnessMcpServerView = { id: 'local', kind: 'stdio', server: { command: 'run', directTools: ['gone'] } };
const REMOTE: HarnessMcpServerView = { id: 'remote', kind: 'url', server: { url: 'https://a', directTools: ['gone'] } };
const view: HarnessMcpConfigView = { revision: 'r', filePath: '/mcp.json', servers: [LOCAL, REMOTE] };

let lastProbe: { resolve: (result: ProbeMcpServerResult) => void; reject: (error: Error) => void };

beforeEach(() => {
  vi.resetAllMocks();
  useHarnessMcpStore.setState({ ...useHarnessMcpStore.getInitialState(), view });
  main.probeMcpServer.mockImplementation(() => new Promise((resolve, reject) => (lastProbe = { resolve, reject })));
  main.applyHarnessMcpChanges.mockImplementation(async ({ changes }: HarnessMcpApplyInput) =>
    changes.some(({ op, id }) => op === 'add' && id === 'remote')
      ? { status: 'error', error: 'server id already exists: remote' }
      : { status: 'applied', view },
  );
  main.reloadHarnessForMcpChanges.mockResolvedValue({ status: 'reloaded', restartGeneration: 1 });
});
afterEach(cleanup);

function Screen({ server }: { server: HarnessMcpServerView | null }) {
  const [open, setOpen] = useState(true);
  const store = useHarnessMcpStore();
  return (
    <>
      <button onClick={() => setOpen(true)}>Open</button>
      <McpServerForm
        open={open}
        onOpenChange={setOpen}
        server={server}
        onApply={store.queueAndApply}
        saving={store.saving || store.reloading}
        onDiscardQueued={store.discardChanges}
      />
    </>
  );
}

const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label);
const type = (label: string, value: string) => fireEvent.change(field(label), { target: { value } });
const press = (name: string, role = 'button') =>
  act(async () => void fireEvent.click(screen.getAllByRole(role, { name })[0]!));
const escape = () => fireEvent.keyDown(document.activeElement ?? document.body, { key: 'Escape' });
const isOpen = () => screen.queryByTestId('mcp-server-form') !== null;

async function show(server: HarnessMcpServerView | null): Promise<void> {
  render(<Screen server={server} />);
  await press('Advanced');
}

async function addUnderTakenName(): Promise<void> {
  await show(null);
  type('Name', 'remote');
  type('URL', 'https://b');
  await press('Add server');
  expect(screen.getByRole('alert').textContent).toBe('server id already exists: remote');
}

describe('saving and closing', () => {
  it('saves under a corrected name, without the rejected change', async () => {
    await addUnderTakenName();
    type('Name', 'other');
    await press('Add server');
    expect(main.applyHarnessMcpChanges.mock.lastCall).toMatchObject([{ changes: [{ id: 'other' }] }]);
    expect(isOpen()).toBe(false);
  });

  it('keeps what another program changed in the server while the dialog was open', async () => {
    await show(LOCAL);
    const moved = { ...LOCAL, server: { ...LOCAL.server, command: 'moved', cwd: '/there' } };
    act(() => useHarnessMcpStore.getState().refreshConfigView({ ...view, servers: [moved] }));
    await press('Debug', 'checkbox');
    await press('Update server');
    expect(main.applyHarnessMcpChanges.mock.lastCall).toMatchObject([
      { changes: [{ server: { ...moved.server, debug: true } }] },
    ]);
  });

  it('focuses the invalid field, and announces the error each time', async () => {
    await show(null);
    const refused = () => ['aria-label', 'aria-invalid'].map((name) => document.activeElement?.getAttribute(name));
    await press('Add server');
    const alert = screen.getByRole('alert');
    expect(refused()).toEqual(['Name', 'true']);
    screen.getByRole('button', { name: 'Add server' }).focus();
    await press('Add server');
    expect(refused()).toEqual(['Name', 'true']);
    expect(screen.getByRole('alert')).not.toBe(alert);

    type('Name', 'mine');
    expect(refused()).toEqual(['Name', null]);
    expect(screen.queryByRole('alert')).toBeNull();
    await press('Add server');
    expect(refused()).toEqual(['URL', 'true']);
    await press('Local process (stdio)');
    type('Command', 'run');
    for (const row of [1, 2]) {
      await press('+ Add env var');
      await press('Add server');
      expect(refused()).toEqual([`Environment variable ${row} name`, 'true']);
      type(`Environment variable ${row} name`, `KEY${row}`);
    }
  });

  it('asks before it discards a rejected change, even after a failed validation', async () => {
    await addUnderTakenName();
    type('Name', '');
    await press('Add server');
    await press('Cancel');
    screen.getByRole('dialog', { name: /A save failed/ });
    expect(useHarnessMcpStore.getState().pendingChanges).toHaveLength(1);
    await press('OK');
    expect(useHarnessMcpStore.getState().pendingChanges).toEqual([]);
    expect(isOpen()).toBe(false);
  });

  it('submits once, can’t be closed while saving, and leaves a conflict to the settings screen', async () => {
    let reply: (result: unknown) => void;
    main.applyHarnessMcpChanges.mockReturnValue(new Promise((resolve) => (reply = resolve)));
    await show(LOCAL);
    const submit = screen.getByRole('button', { name: 'Update server' });
    await act(async () => [submit, submit].forEach((button) => button.click()));
    escape();
    expect(submit.textContent).toBe('Saving…');
    expect(isOpen()).toBe(true);
    await act(async () => reply({ status: 'conflict', view }));
    expect(isOpen()).toBe(false);
    expect(useHarnessMcpStore.getState().pendingChanges).toHaveLength(1);
  });

  it('warns that a renamed row loses its stored value, until it has a new value or its old name', async () => {
    await show({ ...LOCAL, env: [{ name: 'KEY', hasStoredValue: true }] });
    const [name, value] = ['Environment variable 1 name', 'Environment variable 1 value'];
    const shown = () => [field(value).placeholder, screen.queryByRole('alert')?.textContent];
    type(name, 'TOKEN');
    expect(shown()).toEqual(['value', expect.stringContaining('delete the value stored for KEY')]);
    type(name, 'KEY ');
    expect(shown()).toEqual(['••••• stored', undefined]);
    type(name, 'TOKEN');
    type(value, 'new');
    expect(shown()).toEqual(['value', undefined]);
  });

  it('keeps the input if the file or the kind changes or the user cancels closing, but not after reopening', async () => {
    await show(null);
    type('Name', 'mine');
    await press('Local process (stdio)');
    type('Command', 'run');
    act(() => useHarnessMcpStore.getState().refreshConfigView({ ...view, revision: 'newer' }));
    escape();
    screen.getByRole('dialog', { name: /unsaved changes/ });
    // Whoever types on must not press “OK” with a space.
    expect(document.activeElement?.textContent).toBe('Cancel');
    escape();
    expect([field('Name').value, field('Command').value]).toEqual(['mine', 'run']);
    await press('Close');
    await press('OK');
    await press('Open');
    expect([field('Name').value, field('URL').value]).toEqual(['', '']);
  });
});

describe('discovering tools', () => {
  const IDLE = 'Click to discover tools';
  const probed = () => main.probeMcpServer.mock.calls.map(([{ server }]) => server.url ?? server.command);
  const answer = (result: Partial<ProbeMcpServerResult> = {}) =>
    act(async () => lastProbe.resolve({ tools: [{ name: 'echo' }], needsAuth: false, error: null, ...result }));
  const fail = () => act(async () => lastProbe.reject(new Error('no harness')));
  const leaveUrl = (relatedTarget: Element | null = field('Authentication')) =>
    fireEvent.blur(field('URL'), { relatedTarget });

  it('probes when the user wants to select tools, once for each transport, with the values that were typed', async () => {
    await show({ ...LOCAL, server: { command: 'run', args: ['-x', ' '] } });
    await press('+ Add env var');
    type('Environment variable 1 name', 'KEY');
    type('Environment variable 1 value', ' secret ');
    for (const mode of ['Expose selected tools', 'Discover on demand', 'Expose selected tools']) {
      await press('Direct tools');
      await press(mode, 'option');
      await answer();
    }
    expect(main.probeMcpServer.mock.calls).toEqual([
      [{ serverId: 'local', server: { command: 'run', args: ['-x'], env: { KEY: 'secret' } } }],
    ]);
  });

  it('offers the tools and a selected one that no longer exists, and saves the selection', async () => {
    await show(LOCAL);
    await press(IDLE);
    await answer();
    await press('Direct tools selection');
    const options = within(screen.getByRole('listbox')).getAllByRole('option');
    expect(options.map((option) => option.textContent)).toEqual(['echo', 'gone (unavailable)']);
    options.forEach((option) => fireEvent.click(option));
    await press('Update server');
    expect(main.applyHarnessMcpChanges.mock.lastCall).toMatchObject([
      { changes: [{ server: { directTools: ['echo'] } }] },
    ]);
  });

  it.each([answer, fail])(
    'never runs a command that is still being typed, neither during a probe nor after it',
    async (end) => {
      await show(LOCAL);
      await press(IDLE);
      type('Command', 'r');
      await end();
      await press(IDLE);
      await end();
      type('Command', 'rm');
      expect(probed()).toEqual(['run', 'r']);
      expect(screen.getAllByText(IDLE)).toHaveLength(2);
    },
  );

  it('probes a changed URL when the user moves on in the form', async () => {
    await show(REMOTE);
    leaveUrl();
    type('URL', 'https://b');
    leaveUrl(null);
    leaveUrl(screen.getByRole('button', { name: 'Update server' }));
    expect(probed()).toEqual([]);
    leaveUrl();

    type('URL', 'https://c');
    leaveUrl();
    expect(probed()).toEqual(['https://b']);
    await answer();
    expect(screen.getAllByText('Discovering tools…')).toHaveLength(2);

    type('URL', 'https://d');
    leaveUrl();
    type('URL', 'https://half');
    await answer();
    expect(probed()).toEqual(['https://b', 'https://c']);
    expect(screen.getAllByText(IDLE)).toHaveLength(2);
  });

  it('starts no more probes once the dialog is closed', async () => {
    await show(REMOTE);
    await press(IDLE);
    type('URL', 'https://b');
    leaveUrl();
    await press('Update server');
    await answer();
    expect(probed()).toEqual(['https://a']);
  });

  it.each([
    ['', '__draft__'],
    ['remote', '__draft__'],
    ['free', 'free'],
  ])('probes a new server named %j as %j', async (name, serverId) => {
    await show(null);
    await press(IDLE);
    type('Name', name);
    type('URL', 'https://b');
    await press(IDLE);
    expect(main.probeMcpServer.mock.calls).toEqual([[{ serverId, server: { url: 'https://b' } }]]);
  });

  it('lets the user correct a rejected token, before or after the answer', async () => {
    await show({ ...REMOTE, server: { url: 'https://a', auth: 'bearer' }, bearerToken: { hasStoredValue: true } });
    await press(IDLE);
    await answer({ needsAuth: true });
    type('Bearer token', 'wrong too');
    await press(IDLE);
    type('Bearer token', 'right');
    await answer({ needsAuth: true });
    await press(IDLE);
    const tokens = main.probeMcpServer.mock.calls.map(([{ server }]) => server.bearerToken);
    expect(tokens).toEqual([undefined, 'wrong too', 'right']);
  });

  it('retries in spite of a stored failure, and leads to the OAuth fields if a client id is needed', async () => {
    await show(REMOTE);
    await press(IDLE);
    await answer({ error: 'refused' });
    await press('Retry');
    await answer({ needsAuth: true, error: 'No support for rfc 7591' });
    field('Authentication').animate = vi.fn();
    await press('Go to OAuth fields');
    expect(document.activeElement).toBe(field('Authentication'));
  });
});
