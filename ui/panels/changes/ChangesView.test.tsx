import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import type { SessionMeta } from '@/shared/types/session';
import { useWorkPanelExplorerStore } from '@/ui/foundation/panel/explorerStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import type { CodeDiffViewerProps } from '../editor/viewerProps';
import { ChangesPanelList } from './ChangesPanelList';
import { ChangesView } from './ChangesView';

vi.mock('../editor/CodeDiffViewer', () => ({
  FOLDED_LINE_HEIGHT: 18,
  CodeDiffViewer: ({ modifiedContent, renderSideBySide }: CodeDiffViewerProps) => (
    <pre data-side-by-side={renderSideBySide}>{modifiedContent}</pre>
  ),
}));

/** Whether the element with this text is in view. */
let isInView = (_text: string) => true;
const observers = new Set<() => void>();

beforeEach(() => {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(private readonly callback: (entries: { isIntersecting: boolean }[]) => void) {}
      observe(element: Element) {
        const report = () => this.callback([{ isIntersecting: isInView(element.textContent) }]);
        observers.add(report);
        report();
      }
      disconnect = () => {};
    },
  );
});
afterEach(() => {
  cleanup();
  isInView = () => true;
  observers.clear();
  vi.unstubAllGlobals();
  useWorkPanelExplorerStore.setState(useWorkPanelExplorerStore.getInitialState(), true);
});

const change = (path: string) =>
  `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}\n@@ -1 +1 @@\n-old\n+text of ${path}\n`;
const diffOf = (...paths: string[]): string => paths.map(change).join('');

interface Folder {
  diff: string | Promise<string> | Error;
  isRepo: boolean;
  /** Why git can't open the repository. */
  problem?: string;
  untracked?: string;
  /** A file that differs from git's text only in its line endings. */
  crlf?: string;
  /** A file that git can't read. */
  unreadable?: string;
  /** Whether the file can't be read in the folder either. */
  isDenied?: boolean;
}

function show(given: Partial<Folder>) {
  const folder: Folder = { diff: '', isRepo: true, ...given };
  const calls = stubBridge({
    getConfig: () => ({}),
    gitStatus: () => (folder.untracked ? [{ path: folder.untracked, index: '?', working: '?' }] : []),
    gitUntrackedLineCounts: () => ({}),
    gitRepoInfo: () => ({ isRepo: folder.isRepo, branch: folder.isRepo ? 'main' : '', problem: folder.problem }),
    gitDiff() {
      if (folder.diff instanceof Error) throw folder.diff;
      return folder.diff;
    },
    gitShowFile: (_cwd: string, _ref: string, path: string) => (path === folder.unreadable ? '' : 'old\n'),
    fsReadFile(path: string) {
      if (path === folder.unreadable && folder.isDenied) throw new Error('EACCES');
      const content = path === folder.crlf ? 'old\r\n' : `text of ${path}`;
      return { path, content, truncated: false, size: 9, mimeType: 'text/plain' };
    },
  });
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  const session = { cwd: '/w', commits: 0, baseRef: '', isWorktree: false } as SessionMeta;
  render(
    <QueryClientProvider client={client}>
      <ChangesView session={session} sessionId="s" />
      <nav>
        <ChangesPanelList sessionId="s" cwd="/w" baseRef="" />
      </nav>
    </QueryClientProvider>,
  );
  return {
    calls,
    folder,
    /** Changes the content of the folder. */
    async update(next: Partial<Folder>) {
      Object.assign(folder, next);
      await act(() => client.invalidateQueries());
    },
  };
}

const sentences = () => [...document.querySelectorAll('p, [data-slot=pane-notice]')].map((p) => p.textContent);

const CUT = 'The diff is too large, so some changed files are not listed.';

it.each<[what: string, folder: Partial<Folder>, said: string[]]>([
  ['nothing has changed', {}, ['No changes in this view.', 'No changes in this scope.']],
  ['the folder is not a repository', { isRepo: false }, ['Not a git repository.', 'Not a git repository.']],
  ["git can't open the repository", { isRepo: false, problem: 'No git' }, ['No git', 'No git']],
  ['git is still running', { diff: new Promise(() => {}) }, ['Loading…', 'Loading…']],
  [
    'git fails',
    { diff: new Error('no filter') },
    Array<string>(2).fill('Git could not compare the files: Error: no filter'),
  ],
  ['the diff is truncated', { diff: diffOf('a.ts') + GIT_OUTPUT_CUT_MARK }, [CUT, CUT]],
])('shows a message in both lists when %s', async (_what, folder, said) => {
  show(folder);
  await expect.poll(sentences).toEqual(said);
});

it('does not say that nothing has changed in a scope that is still being read', async () => {
  const { folder } = show({});
  await expect.poll(sentences).toEqual(['No changes in this view.', 'No changes in this scope.']);
  folder.diff = new Promise(() => {});
  act(() => useWorkPanelExplorerStore.getState().setChangeScope('s', 'staged'));
  await expect.poll(sentences).toEqual(['Loading…', 'Loading…']);
});

it('marks the files of the previous scope as outdated until the chosen one has been read', async () => {
  const { folder } = show({ diff: diffOf('a.ts') });
  await screen.findByText('text of a.ts');
  const outdated = () => document.querySelectorAll('[aria-busy=true]').length;
  let answer = (_diff: string) => {};
  folder.diff = new Promise<string>((resolve) => (answer = resolve));
  act(() => useWorkPanelExplorerStore.getState().setChangeScope('s', 'staged'));
  expect([outdated(), files()]).toEqual([2, { 'a.ts': true }]);
  await act(async () => answer(diffOf('b.ts')));
  await expect.poll(() => [outdated(), files()]).toEqual([0, { 'b.ts': true }]);
});

it('shows the changes, and watches for commits, as soon as git can open the repository', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] });
  const { calls, folder } = show({ isRepo: false, problem: 'No git' });
  const watched = () => calls.filter(([name]) => name === 'watchRepoState');
  await screen.findAllByText('No git');
  expect(watched()).toEqual([]);
  Object.assign(folder, { isRepo: true, problem: undefined, diff: diffOf('a.ts') });
  await act(() => vi.advanceTimersByTimeAsync(3000));
  vi.useRealTimers();
  await screen.findByText('text of a.ts');
  expect(watched()).toEqual([['watchRepoState', '/w']]);
});

const files = () =>
  Object.fromEntries(
    [...document.querySelectorAll('[aria-expanded][type=button]:not([aria-haspopup])')].map((button) => [
      button.textContent,
      button.getAttribute('aria-expanded') === 'true',
    ]),
  );

it('collapses files individually or all together, and treats later files like the others', async () => {
  const { update } = show({ diff: diffOf('a.ts', 'src/b.ts') });
  await expect.poll(files).toEqual({ 'a.ts': true, 'b.tssrc': true });
  const shown = await screen.findByText('text of a.ts');
  // The other buttons of a file's row don't collapse it.
  fireEvent.click(screen.getAllByRole('button', { name: 'Go to next change' })[0]!);
  expect(files()).toEqual({ 'a.ts': true, 'b.tssrc': true });
  for (const name of ['a.ts', 'src']) fireEvent.click(screen.getAllByText(name)[0]!);
  expect(files()).toEqual({ 'a.ts': false, 'b.tssrc': false });

  fireEvent.click(screen.getByRole('button', { name: 'Expand all files' }));
  expect(files()).toEqual({ 'a.ts': true, 'b.tssrc': true });
  expect(screen.getByText('text of a.ts')).toBe(shown);

  fireEvent.click(screen.getByRole('button', { name: 'Collapse all files' }));
  await update({ diff: diffOf('a.ts', 'c.ts') });
  await expect.poll(files).toEqual({ 'a.ts': false, 'c.ts': false });
});

it('expands the file that the user selects in the list beside it, even if the request came before the files', async () => {
  let answer = (_diff: string) => {};
  const { navigateToChange } = useWorkPanelExplorerStore.getState();
  const listed = (path: string) => within(screen.getByRole('navigation')).getByTitle(path);
  const target = () => useWorkPanelExplorerStore.getState().changesNavTarget.s;
  show({ diff: new Promise<string>((resolve) => (answer = resolve)) });
  act(() => navigateToChange('s', 'gone.ts'));
  expect(target()).toBeDefined();
  answer(diffOf('a.ts', 'b.ts'));
  await expect.poll(target).toBeUndefined();

  fireEvent.click(screen.getByRole('button', { name: 'Collapse all files' }));
  act(() => listed('a.ts').focus());
  fireEvent.keyDown(listed('a.ts'), { key: 'ArrowDown' });
  expect(document.activeElement).toBe(listed('b.ts'));
  fireEvent.click(listed('b.ts'));
  expect(files()).toEqual({ 'a.ts': false, 'b.ts': true });
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'b.ts', expanded: true }));
  expect(target()).toBeUndefined();
});

it('renders only the first of thousands of files, and more when a later one is requested', async () => {
  isInView = () => false;
  const names = Array.from({ length: 5000 }, (_, index) => `${index + 10_000}.ts`);
  show({ diff: diffOf(...names) });
  const rendered = () => Object.keys(files()).length;
  await expect.poll(rendered).toBeGreaterThan(100);
  expect(rendered()).toBeLessThan(1000);
  act(() => useWorkPanelExplorerStore.getState().navigateToChange('s', names[1500]!));
  expect(files()).toHaveProperty([names[1500]!]);
  expect(rendered()).toBeLessThan(3000);
});

it.each([true, false])(
  'shows no diff for a file that git cannot read, whether or not the file on disk is unreadable too: %s',
  async (isDenied) => {
    show({ diff: diffOf('a.ts', 'b.ts'), unreadable: 'a.ts', isDenied });
    await screen.findByText('text of b.ts');
    await screen.findByText('File preview unavailable');
    expect(document.querySelectorAll('pre')).toHaveLength(1);
  },
);

it('describes the change instead of showing two versions that look equal', async () => {
  const crlf = '--- a/a.ts\n+++ b/a.ts\n@@ -1 +1 @@\n-old\n+old\r\n';
  show({ diff: `diff --git a/a.ts b/a.ts\n${crlf}${diffOf('b.ts')}`, crlf: 'a.ts', untracked: 'lib/inner/' });
  await screen.findByText('text of b.ts');
  await screen.findByText('Line endings changed from LF to CRLF');
  await expect.poll(() => document.querySelectorAll('pre')).toHaveLength(1);
  expect(files()).toHaveProperty(['inner/lib']);
  expect(screen.getByText('Another git repository')).toBeDefined();
});

it('shows a file with thousands of deleted lines side by side, even in the inline view', async () => {
  const shortened = diffOf('long.ts').replace('-1 +1', '-1,6000 +1').replace('-old\n', '-old\n'.repeat(6000));
  show({ diff: diffOf('a.ts') + shortened });
  fireEvent.click(await screen.findByRole('button', { name: 'Switch to inline view' }));
  const isSideBySide = async (path: string) => (await screen.findByText(`text of ${path}`)).dataset.sideBySide;
  expect([await isSideBySide('a.ts'), await isSideBySide('long.ts')]).toEqual(['false', 'true']);
});

it('reads only the files that are in view', async () => {
  isInView = (text) => text.startsWith('a.ts');
  const { calls, update } = show({ diff: diffOf('a.ts', 'b.ts', 'c.ts') });
  const read = () => calls.flatMap(([name, path]) => (name === 'fsReadFile' ? [path] : []));
  const gitReads = () => calls.filter(([name]) => name === 'gitShowFile').length;
  await screen.findByText('text of a.ts');
  expect(read()).toEqual(['a.ts']);

  isInView = (text) => text.startsWith('b.ts');
  act(() => observers.forEach((report) => report()));
  await screen.findByText('text of b.ts');
  expect(screen.getByText('text of a.ts')).toBeDefined();
  calls.length = 0;
  await update({});
  expect([read(), gitReads()]).toEqual([['b.ts'], 1]);
});
