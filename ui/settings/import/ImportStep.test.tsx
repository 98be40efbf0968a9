import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ImportDiscovery } from '@/shared/acp/results';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { showToast } from '@/ui/foundation/toast';
import { ImportStep } from './ImportStep';
import { toSkillName } from './selection';

vi.mock('@/ui/foundation/toast');

/** Creates an application for each entry. A skill is given by its name, or by its name and path. */
const found = (
  apps: Record<string, { skills?: (string | [string, string])[]; servers?: string[] }>,
): ImportDiscovery => ({
  apps: Object.entries(apps).map(([id, { skills = [], servers = [] }]) => {
    const source = { sourceAppId: id, sourceAppName: id.toUpperCase() };
    return {
      id,
      displayName: id.toUpperCase(),
      skills: skills
        .map((skill) => (typeof skill === 'string' ? [skill, `/${id}/${skill}`] : skill))
        .map(([name = '', path = '']) => ({ name, path, description: '', ...source })),
      mcpServers: servers.map((name) => ({ name, command: 'run', ...source })),
    };
  }),
});

const main = {
  importDiscover: vi.fn(),
  importInstalledSkills: vi.fn(),
  importApply: vi.fn(),
  getHarnessMcpConfig: vi.fn(),
};

beforeEach(() => {
  vi.resetAllMocks();
  useHarnessMcpStore.setState({ view: null });
  main.importInstalledSkills.mockResolvedValue([]);
  main.getHarnessMcpConfig.mockResolvedValue({ revision: null, filePath: '/mcp.json', servers: [] });
  main.importApply.mockResolvedValue({ results: [] });
  const operations = Object.entries(main).map(([name, answer]) => [
    name,
    (...args: unknown[]) =>
      Promise.resolve(answer(...args)).then(
        (data: unknown) => ({ ok: true, data }),
        ({ message, code = 'UNKNOWN' }: Error & { code?: string }) => ({ ok: false, error: { code, message } }),
      ),
  ]);
  vi.stubGlobal('vexel', Object.fromEntries(operations));
});
afterEach(cleanup);

const settle = () => act(async () => {});
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const box = (name: string) => screen.getByRole<HTMLInputElement>('checkbox', { name });
const click = (element: Element) => (fireEvent.click(element), settle());
const isTicked = (...names: string[]) => names.map((name) => box(`Import ${name}`).checked);

async function open(discovery: ImportDiscovery | Promise<ImportDiscovery>, behavior?: 'message') {
  main.importDiscover.mockReturnValue(discovery);
  const onComplete = vi.fn();
  const onPhaseChange = vi.fn();
  const { unmount } = render(
    <ImportStep onComplete={onComplete} onPhaseChange={onPhaseChange} emptyDiscoveryBehavior={behavior} />,
  );
  await settle();
  return { onComplete, unmount, phases: () => onPhaseChange.mock.calls.flat() };
}

async function select(discovery: ImportDiscovery, behavior?: 'message') {
  const flow = await open(discovery, behavior);
  await click(button('Continue'));
  return flow;
}

it.each([
  ['My Skill', 'my-skill'],
  ['--a  b!', 'a-b'],
  ['-Über_cool-', 'ber-cool'],
  [`${'x'.repeat(63)} y`, `${'x'.repeat(63)}-`],
])('compares the skill %j as %j', (name, compared) => expect(toSkillName(name)).toBe(compared));

describe('skills with the same name', () => {
  it('are resolved by selecting one of each', async () => {
    await select(
      found({ a: { skills: ['My Skill', 'x'] }, b: { skills: ['my-skill', 'X'] }, c: { skills: ['my skill'] } }),
    );
    await click(button('Skills'));
    expect(screen.getByRole('alert').textContent).toBe(
      'Offered by more than one tool — tick one of each: my-skill, x.',
    );
    await click(box('Import X from B'));
    await click(box('Import My Skill from A'));
    await click(box('Import My Skill from A'));
    expect(isTicked('My Skill from A', 'my-skill from B', 'my skill from C', 'x from A')).toEqual([
      true,
      false,
      false,
      true,
    ]);
    expect([screen.queryByRole('alert'), button('Continue').disabled]).toEqual([null, false]);

    await click(box('Import skills'));
    expect(isTicked('My Skill from A', 'x from A')).toEqual([false, false]);
    await click(box('Import skills'));
    expect(isTicked('My Skill from A', 'my-skill from B', 'x from A')).toEqual([true, false, true]);
  });

  it.each([
    ['one is installed', { a: { skills: ['My Skill'] }, b: { skills: ['my-skill', 'more'] } }],
    ['they are the same folder, which two tools read', { a: { skills: [['s', '/s']] }, b: { skills: [['s', '/s']] } }],
    ['their names have no letters that can be compared', { a: { skills: ['道'] }, b: { skills: ['力'] } }],
  ] as [string, Parameters<typeof found>[0]][])('do not clash when %s', async (_, apps) => {
    main.importInstalledSkills.mockResolvedValue(['my-skill']);
    await select(found(apps));
    expect([screen.queryByRole('alert'), button('Continue').disabled]).toEqual([null, false]);
  });
});

it('escapes characters that would reverse a name', async () => {
  await select(found({ 'a\u2066': { skills: ['notes\u202e'], servers: ['files\u200f'] } }));
  for (const group of ['Skills', 'MCPs']) await click(button(group));
  expect(isTicked('notes\\u202e from A\\u2066', 'files\\u200f from A\\u2066')).toEqual([true, true]);
  expect(document.body.innerHTML).not.toMatch(/\p{Bidi_Control}/u);
});

it('imports what is selected and not set up yet, and reports the result of every item', async () => {
  const servers = [{ id: 'there', kind: 'stdio', server: {} }];
  main.getHarnessMcpConfig.mockResolvedValue({ revision: null, filePath: '/mcp.json', servers });
  const apps = {
    a: { skills: ['one', 'two'], servers: ['same', 'there'] },
    b: { servers: ['same'] },
    c: { skills: ['no'] },
  };
  const flow = await open(found(apps));
  await click(box('Import from C'));
  await click(button('Continue'));
  main.importApply.mockRejectedValueOnce(new Error('Disk full'));
  await click(button('Continue'));
  expect(screen.getByRole('alert').textContent).toBe('Disk full');

  const one = { kind: 'skill', sourceAppId: 'a', path: '/a/one' };
  const same = { kind: 'mcpServer', sourceAppId: 'b', name: 'same' };
  main.importApply.mockResolvedValue({
    results: [
      { ...one, outcome: 'skipped', reason: 'already_installed' },
      { ...same, outcome: 'imported' },
      { ...same, outcome: 'error', reason: 'already_configured' },
    ],
    warnings: ['Restart it'],
  });
  await click(button('Continue'));
  expect(main.importApply).toHaveBeenLastCalledWith({
    skills: ['one', 'two'].map((name) => ({ sourceAppId: 'a', path: `/a/${name}` })),
    mcpServers: ['a', 'b'].map((sourceAppId) => ({ sourceAppId, name: 'same' })),
  });
  screen.getByText('Imported 0 skills and 1 server — some items could not be brought over:');
  screen.getByText('1 item was already set up in Vexel.');
  expect(screen.getAllByRole('listitem').map(({ textContent }) => textContent)).toEqual([
    'same — already_configured',
    '/a/two — no result returned for this item',
    'same — no result returned for this item',
    'Restart it',
  ]);
  expect(flow.phases()).toEqual(['discovering', 'settled', 'selecting', 'outcome']);
  await click(button('Continue'));
  expect(flow.onComplete).toHaveBeenCalledOnce();
});

it('reports a server that was skipped in favour of one with the same name', async () => {
  await select(found({ a: { servers: ['same'] }, b: { servers: ['same'] } }));
  const server = { kind: 'mcpServer', name: 'same' };
  main.importApply.mockResolvedValue({
    results: [
      { ...server, sourceAppId: 'a', outcome: 'imported' },
      { ...server, sourceAppId: 'b', outcome: 'skipped', reason: 'already_configured' },
    ],
  });
  await click(button('Continue'));
  expect(screen.getByRole('listitem').textContent).toBe('same — another item with this name was imported');
  expect(screen.queryByText(/already set up/)).toBeNull();
});

describe('if there is nothing to import', () => {
  const cases = [
    { what: 'nothing found', apps: { a: {} }, says: 'Nothing to import was found on this computer.' },
    { what: 'all of it set up', apps: { a: { skills: ['S'] } }, says: 'Everything found is already set up in Vexel.' },
  ];
  beforeEach(() => void main.importInstalledSkills.mockResolvedValue(['s']));

  it.each(cases)('the onboarding continues: $what', async ({ apps }) => {
    const { onComplete } = await open(found(apps));
    if (!onComplete.mock.calls.length) {
      await click(button('Continue'));
      await click(button('Continue'));
    }
    expect([onComplete.mock.calls.length, main.importApply.mock.calls.length]).toEqual([1, 0]);
  });

  it.each(cases)('the dialog says so: $what', async ({ apps, says }) => {
    const { onComplete } = await open(found(apps), 'message');
    if (!screen.queryByText(says)) {
      await click(button('Continue'));
      await click(button('Continue'));
    }
    screen.getByText(says);
    expect(onComplete).not.toHaveBeenCalled();
  });
});

it('skips the onboarding step if the agent can’t import, and says so in the dialog', async () => {
  const refusal = Object.assign(new Error('The agent does not support this.'), { code: 'AGENT_UNSUPPORTED' });
  expect((await open(Promise.reject(refusal))).onComplete).toHaveBeenCalledOnce();
  cleanup();
  await open(Promise.reject(refusal), 'message');
  expect(screen.getByRole('alert').textContent).toContain('The agent does not support this.');
});

it('lets the user leave if the agent fails or never answers, and reports an import that fails later', async () => {
  await open(Promise.reject(new Error('No agent')));
  expect(screen.getByRole('alert').textContent).toBe("Couldn't check your other tools: No agent");
  cleanup();

  let answer = (_: ImportDiscovery) => {};
  const flow = await open(new Promise((resolve) => (answer = resolve)));
  await click(button('Skip'));
  flow.unmount();
  answer(found({}));
  await settle();
  expect([flow.onComplete.mock.calls.length, flow.phases()]).toEqual([1, ['discovering']]);
  cleanup();

  const { unmount } = await select(found({ a: { skills: ['s'] } }));
  let fail = (_: Error) => {};
  main.importApply.mockReturnValue(new Promise((_resolve, reject) => (fail = reject)));
  vi.useFakeTimers();
  await click(button('Continue'));
  expect(button('Skip').disabled).toBe(true);
  act(() => void vi.advanceTimersByTime(10_000));
  expect(button('Skip').disabled).toBe(false);
  vi.useRealTimers();
  unmount();
  fail(new Error('Disk full'));
  await settle();
  expect(showToast).toHaveBeenCalledExactlyOnceWith('error', 'The import failed. Disk full');
});
