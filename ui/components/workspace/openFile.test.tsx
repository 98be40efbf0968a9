import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { PathProbe } from '@/bridge/operations';
import type { SessionMeta } from '@/shared/types/session';
import { createWorkPanelStore, type WorkPanelStore } from '@/ui/foundation/panel/workPanelStore';
import { useFileRevealStore } from '@/ui/foundation/panel/fileRevealStore';
import { WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { loaded, stubBridge, testSession } from '@/ui/foundation/session/testing/testSession';
import { useExternalFileOpenStore } from '@/ui/foundation/stores/externalFileOpenStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { Markdown } from '../markdown/Markdown';

let test: ReturnType<typeof testSession>;
let panel: WorkPanelStore;
let calls: ReturnType<typeof stubBridge>;
/** What exists on the disk. Each test has its own folder, because results are cached. */
let disk: Record<string, Pick<PathProbe, 'kind' | 'mimeType'>>;
let cwd = '/work';

beforeEach(() => {
  test = testSession();
  test.actions.setActiveSession(test.id);
  cwd = `/work/${test.id}`;
  test.emit(loaded([], { cwd }));
  panel = createWorkPanelStore({ initiallyCollapsed: true, previewFileTabs: true });
  disk = {};
  calls = stubBridge({
    probePath: (path: string): PathProbe => ({
      ...(disk[path] ?? { kind: null, mimeType: null }),
      cwdRelative: path.startsWith(`${cwd}/`) ? path.slice(cwd.length + 1) : null,
    }),
  });
  useExternalFileOpenStore.getState().clear();
});
afterEach(cleanup);

const view = (text: string) => (
  <ModeSessionProvider value={{ store: test.store, scope: 'code' }}>
    <WorkPanelStoreContext value={panel}>
      <Markdown>{text}</Markdown>
    </WorkPanelStoreContext>
  </ModeSessionProvider>
);
const show = (text: string) => render(view(text));
const text = { kind: 'file', mimeType: 'text/plain' } as const;
const click = (name: string) => act(async () => void fireEvent.click(screen.getByRole('link', { name })));
const openTabs = () =>
  panel
    .getState()
    .getTabs(test.id)
    .instances.map(({ id }) => id);

it('turns paths that exist into links, and opens a file at the given lines', async () => {
  disk[`${cwd}/docs/a.ts`] = text;
  show('See `docs/a.ts:12-14`, [the guide](docs/a.ts) and `docs/gone.ts`, not `https://a.b/c.ts`.');
  await screen.findAllByRole('link');
  expect(screen.getAllByRole('link').map(({ textContent }) => textContent)).toEqual(['docs/a.ts:12-14', 'the guide']);

  await click('docs/a.ts:12-14');
  expect([openTabs(), panel.getState().isCollapsed(test.id)]).toEqual([['file:docs/a.ts'], false]);
  expect(useFileRevealStore.getState().consume(test.id, 'docs/a.ts')?.range).toEqual({ start: 12, end: 14 });
  expect(calls.filter(([name]) => name === 'probePath')).toHaveLength(2);
});

it('forgets the result when another path replaces the first one', async () => {
  disk[`${cwd}/a.ts`] = text;
  const { rerender } = show('`a.ts`');
  await screen.findByRole('link');
  rerender(view('`a.tsx`'));
  expect(screen.queryByRole('link')).toBeNull();
});

it('does not turn a path into a link if it is already the text of a link', async () => {
  disk[`${cwd}/a.ts`] = text;
  show('[`a.ts:1`](https://a.b/a.ts), [`a.ts:2`](a.ts) and `a.ts:3`');
  await screen.findByRole('link', { name: 'a.ts:3' });
  const links = screen.getAllByRole<HTMLAnchorElement>('link');
  expect(links.map(({ href, title }) => href || title)).toEqual(['https://a.b/a.ts', `${cwd}/a.ts`, `${cwd}/a.ts`]);
});

it('looks for a missing file again when the agent mentions it again', async () => {
  show('I will write `new.ts`, yes, `new.ts`.');
  await expect.poll(() => calls).toHaveLength(1);
  disk[`${cwd}/new.ts`] = text;
  show('Written: `new.ts`, and once more `new.ts`.');
  expect(await screen.findAllByRole('link')).toHaveLength(2);
  expect(calls).toHaveLength(2);
});

it.each([
  ['src', { kind: 'dir', mimeType: null }, 'folder src in the tree'],
  ['notes.zip', { kind: 'file', mimeType: 'application/zip' }, 'asks about notes.zip as file'],
  ['/elsewhere', { kind: 'dir', mimeType: null }, 'asks about /elsewhere as dir'],
] as const)('shows %s in the right place', async (path, found, expected) => {
  const full = path.startsWith('/') ? path : `${cwd}/${path}`;
  disk[full] = found;
  show(`[it](${path.includes('.') || path.startsWith('/') ? path : `./${path}`})`);
  await screen.findByRole('link');
  await click('it');
  const { pendingPath, pendingKind } = useExternalFileOpenStore.getState();
  const asked = pendingPath?.replace(`${cwd}/`, '');
  expect(
    panel.getState().filesDrawerOpen[test.id] ? `folder ${path} in the tree` : `asks about ${asked} as ${pendingKind}`,
  ).toBe(expected);
  expect(openTabs()).toEqual([]);
});

it('opens nothing once another session is on screen', async () => {
  disk[`${cwd}/a.ts`] = text;
  show('`a.ts`');
  await screen.findByRole('link');
  await act(async () => {
    fireEvent.click(screen.getByRole('link'));
    test.actions.setActiveSession('other');
  });
  expect([openTabs(), panel.getState().panels]).toEqual([[], {}]);
});

it('does not look on this machine for a file that a remote session mentions, even if its path exists', async () => {
  disk['/work/a.ts'] = text;
  const environment = { kind: 'remote', workspaceId: 'harbour' };
  useSessionDataStore.setState({
    sessions: [{ id: test.id, scope: 'chat', environment, cwd: '/work' } as SessionMeta],
  });
  test.actions.setActiveSession(test.id);
  show('See `/work/a.ts`.');
  await act(async () => {});
  expect([screen.queryAllByRole('link'), calls]).toEqual([[], []]);
});
