import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { HarnessMcpChange, HarnessMcpConfigView, HarnessMcpServerView } from '@/shared/mcp/config';
import type { StoredMcpServer } from '@/shared/mcp/servers';
import { route } from '../eventDispatcher';
import { INITIAL_HARNESS_MCP_STATE, useHarnessMcpStore } from './harnessMcpStore';
import { replacePending } from './stagedMcpChanges';

const main = vi.hoisted(() => ({
  getHarnessMcpConfig: vi.fn(),
  applyHarnessMcpChanges: vi.fn(),
  reloadHarnessForMcpChanges: vi.fn(),
  getCapabilities: vi.fn(async () => {}),
  getAgentCapabilities: vi.fn(async () => null),
}));
vi.mock('../ipc', () => ({ ipc: main }));

const store = useHarnessMcpStore.getState;
const viewAt = (revision: string, ...servers: HarnessMcpServerView[]): HarnessMcpConfigView => ({
  revision,
  filePath: '/mcp.json',
  servers,
});
const add = (id: string): HarnessMcpChange => ({ op: 'add', id, server: { command: 'old' } });
const update = (id: string): HarnessMcpChange => ({ op: 'update', id, server: { command: 'new' } });
const remove = (id: string): HarnessMcpChange => ({ op: 'remove', id });
const restarted = (restartGeneration: number) => route({ type: 'harnessRestarted', restartGeneration });

beforeEach(() => {
  vi.resetAllMocks();
  useHarnessMcpStore.setState({ ...INITIAL_HARNESS_MCP_STATE, view: viewAt('first') });
  main.applyHarnessMcpChanges.mockResolvedValue({ status: 'applied', view: viewAt('saved') });
  main.reloadHarnessForMcpChanges.mockResolvedValue({ status: 'reloaded', restartGeneration: 1 });
});

describe('staging', () => {
  it.each([
    [add, remove, 'add b'],
    [update, remove, 'add b, remove a'],
    [remove, add, 'add b, update a'],
    [update, add, 'add b, add a'],
    [add, update, 'add a, add b'],
    [remove, update, 'add b, update a'],
  ])('keeps one change per server (%#)', (staged, incoming, expected) => {
    const pending = replacePending([staged('a'), add('b')], incoming('a'));
    expect(pending.map(({ op, id }) => `${op} ${id}`).join(', ')).toBe(expected);
  });

  it('loses no secret when an update is merged into a staged change', () => {
    const set = (replacement: string) => ({ hasStoredValue: false, replacement });
    const [a, b, newA, c] = ['A1', 'B1', 'A2', 'C2'].map((value) => ({ name: value[0]!, ...set(value) }));
    const merged = replacePending(
      [{ op: 'add', id: 's', server: { url: 'old', debug: true }, env: [a!, b!], headers: [], bearerToken: set('t') }],
      { op: 'update', id: 's', server: { url: 'new' }, env: [c!, newA!] },
    );
    expect(merged).toEqual([
      { op: 'add', id: 's', server: { url: 'new', debug: true }, env: [newA, b, c], bearerToken: set('t') },
    ]);
  });
});

describe('a save', () => {
  it('refuses a second save, and is not undone by a read that began before it', async () => {
    let answerRead = (_view: HarnessMcpConfigView) => {};
    main.getHarnessMcpConfig.mockReturnValue(new Promise((resolve) => (answerRead = resolve)));
    const loading = store().loadConfig();
    const saving = store().queueAndApply(add('a'));
    expect(await store().queueAndApply(add('b'))).toEqual({ status: 'error', error: 'Another save is in progress.' });
    await saving;
    answerRead(viewAt('stale'));
    await loading;
    expect(store()).toMatchObject({ view: viewAt('saved'), loading: false, pendingChanges: [], reloading: false });
  });

  it('stays staged with the reason if it fails, and a retry uses the latest revision of the file', async () => {
    main.applyHarnessMcpChanges.mockRejectedValueOnce(new Error('disk full'));
    expect(await store().queueAndApply(add('a'))).toEqual({ status: 'error', error: 'disk full' });
    main.getHarnessMcpConfig.mockResolvedValue(viewAt('read'));
    await store().loadConfig();
    expect(store().error).toBe('disk full');
    route({ type: 'harnessMcpConfigChanged', view: viewAt('pushed') });
    await store().applyChanges();
    expect(main.applyHarnessMcpChanges).toHaveBeenLastCalledWith({ baseRevision: 'pushed', changes: [add('a')] });
  });

  it('continues after a conflict only by rebasing or starting over, both on the latest file', async () => {
    const theirs: HarnessMcpServerView = { id: 'theirs', kind: 'url', server: { url: 'https://t' } };
    main.applyHarnessMcpChanges.mockResolvedValueOnce({ status: 'conflict', view: viewAt('other', theirs) });
    await store().queueAndApply(add('a'));
    expect(store().view?.servers).toEqual([theirs]);
    expect(await store().applyChanges()).toMatchObject({ error: expect.stringContaining('conflict detected') });
    route({ type: 'harnessMcpConfigChanged', view: viewAt('newest', theirs) });
    await store().rebaseAndRetry();
    expect(main.applyHarnessMcpChanges).toHaveBeenLastCalledWith({ baseRevision: 'newest', changes: [add('a')] });
    expect(store()).toMatchObject({ conflictMode: false, error: null, reloadStatus: 'reloaded' });

    main.applyHarnessMcpChanges.mockResolvedValueOnce({ status: 'conflict', view: viewAt('changed', theirs) });
    await store().queueAndApply(add('a'));
    store().discardChanges();
    await store().queueAndApply(add('b'));
    expect(main.applyHarnessMcpChanges).toHaveBeenLastCalledWith({ baseRevision: 'changed', changes: [add('b')] });
  });
});

it.each<[string, () => Promise<unknown>]>([
  ['a conflict', () => store().rebaseAndRetry()],
  ['a failed save', () => store().applyChanges()],
])('a staged update keeps what another program changed in the same server, after %s', async (found, retry) => {
  const at = (revision: string, server: StoredMcpServer) => viewAt(revision, { id: 'a', kind: 'url', server });
  const theirs = at('other', {
    url: 'https://moved',
    excludeTools: ['x'],
    lifecycle: 'eager',
    note: 1,
    oauth: { scope: 'theirs', clientId: 'old', clientSecret: '' },
  });
  const opened = { url: 'https://old', args: ['gone'], debug: true, oauth: { scope: 'old', clientId: 'old' } };
  store().refreshConfigView(at('first', opened));
  main.applyHarnessMcpChanges.mockResolvedValueOnce(
    found === 'a conflict' ? { status: 'conflict', view: theirs } : { status: 'error', error: 'disk full' },
  );
  const mine = {
    url: 'https://old',
    args: ['gone'],
    debug: false,
    lifecycle: 'lazy' as const,
    oauth: { scope: 'old', clientId: 'mine' },
  };
  await store().queueAndApply({
    op: 'update',
    id: 'a',
    server: mine,
    before: { id: 'a', kind: 'url', server: opened },
  });
  if (found !== 'a conflict') route({ type: 'harnessMcpConfigChanged', view: theirs });
  await retry();
  const oauth = { scope: 'theirs', clientId: 'mine' };
  const merged = { url: 'https://moved', excludeTools: ['x'], debug: false, lifecycle: 'lazy', oauth };
  expect(main.applyHarnessMcpChanges).toHaveBeenLastCalledWith({
    baseRevision: 'other',
    changes: [{ op: 'update', id: 'a', server: merged }],
  });
});

describe('the restart after a save', () => {
  it.each([
    ['an earlier restart', 4, 'busy'],
    ['the restart that it announces', 5, 'reloaded'],
  ])('handles a "busy" reply that arrives after the event of %s', async (_name, generation, reloadStatus) => {
    main.reloadHarnessForMcpChanges.mockImplementation(async () => {
      restarted(generation);
      return { status: 'busy', restartGeneration: 4 };
    });
    await store().queueAndApply(add('a'));
    const waits = reloadStatus === 'busy';
    expect(store()).toMatchObject({ reloadStatus, restartRequired: waits, restartPending: waits });
    restarted(5);
    expect(store()).toMatchObject({ reloadStatus: 'reloaded', restartRequired: false, restartPending: false });
  });

  it.each([
    [async () => ({ status: 'failed', error: 'stuck' }), 'Agent restart failed: stuck'],
    [() => Promise.reject(new Error('gone')), 'config saved but reload failed: gone'],
  ])('is still required if it fails, and the save still counts (%#)', async (answer, error) => {
    main.reloadHarnessForMcpChanges.mockImplementation(answer);
    expect(await store().queueAndApply(add('a'))).toMatchObject({ status: 'applied' });
    expect(store()).toMatchObject({ error, reloadStatus: 'failed', restartRequired: true, reloading: false });
  });
});

it("warns once if a connector's entry becomes invalid, but never about the user's own entries", () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  for (const kind of ['unsupported', 'url', 'unsupported', 'unsupported'] as const) {
    store().refreshConfigView(viewAt('r', ...['norvex', 'mine'].map((id) => ({ id, kind, server: {} }))));
  }
  expect(warn.mock.calls).toEqual([[expect.stringContaining('"norvex" flipped from "url" to "unsupported"')]]);
});
