import { execFileSync } from 'node:child_process';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, render } from '@testing-library/react';
import { afterEach, describe, expect, it } from 'vitest';
import { FileService } from '@/main/workspace/fileService';
import { GitService } from '@/main/workspace/git/gitService';
import type { GitFileStatus, UntrackedLineCounts } from '@/shared/types/git';
import { useGitRepository } from '@/test/support/gitRepository';
import { diffTextsToFileModel, type FileDiffModel } from '@/ui/components/diff/lineDiff';
import type { ChangeScope } from '@/ui/foundation/panel/explorerStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useChangesFiles } from './changedFiles';
import { useDiffContents } from './diffContents';

afterEach(cleanup);

interface Repository {
  diff?: Partial<Record<ChangeScope, string | Promise<string>>>;
  untracked?: UntrackedLineCounts;
  /** By ref and path, as git names them: ":a.txt" is the text in the index. */
  texts?: Record<string, string>;
  /** The files in the folder. */
  files?: Record<string, string>;
  links?: Record<string, string>;
}

const bridge = ({ diff = {}, untracked = {}, texts = {}, files = {}, links = {} }: Repository) =>
  stubBridge({
    gitStatus: (): GitFileStatus[] => Object.keys(untracked).map((path) => ({ path, index: '?', working: '?' })),
    gitRepoInfo: () => ({ isRepo: true, branch: 'main' }),
    gitDiff: (scope: ChangeScope) => diff[scope] ?? '',
    gitUntrackedLineCounts: () => untracked,
    gitShowFile: (_cwd: string, ref: string, path: string) => texts[`${ref}:${path}`] ?? '',
    gitMergeBase: () => 'abc',
    fsReadFile: (path: string) => ({
      path,
      content: files[path] ?? null,
      truncated: !(path in files),
      size: files[path]?.length ?? 0,
      mimeType: null,
      linkTarget: links[path],
    }),
  });

/** The changes as a list of rows: path, counts, old text, new text and notes. */
function showChanges(first: ChangeScope, cwd = '/w', baseRef = '') {
  type Row = [path: string, counts: string, original: string | null, modified: string | null, ...notes: string[]];
  function File({ file, scope }: { file: FileDiffModel; scope: ChangeScope }) {
    const { original, modified } = useDiffContents(cwd, file, scope, true, baseRef);
    const counts = `+${file.additions} -${file.deletions}`;
    const row: Row = [file.path, counts, original, modified, ...(file.notes ?? [])];
    return <li>{JSON.stringify(row)}</li>;
  }
  function List({ scope }: { scope: ChangeScope }) {
    const { fileTree, listedScope } = useChangesFiles(cwd, scope, true, baseRef);
    return fileTree.map((file) => <File key={file.path} file={file} scope={listedScope} />);
  }
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  const view = (scope: ChangeScope) => (
    <QueryClientProvider client={client}>
      <List scope={scope} />
    </QueryClientProvider>
  );
  const { container, rerender } = render(view(first));
  return {
    rows: () => Array.from(container.children, ({ textContent }) => JSON.parse(textContent) as Row),
    choose: (scope: ChangeScope) => rerender(view(scope)),
  };
}

const names = (from: string, to: string) => `diff --git a/${from} b/${to}\n--- a/${from}\n+++ b/${to}\n`;
const CHANGED = `${names('a.txt', 'a.txt')}@@ -1 +1 @@\n-one\n+two\n`;
const RENAMED = `${names('old.txt', 'new.txt')}@@ -1,2 +1,2 @@\n same\n-one\n+two\n`;

it.each<[what: string, scope: ChangeScope, repository: Repository, rows: unknown[]]>([
  [
    'a changed file against the index',
    'uncommitted',
    { diff: { uncommitted: CHANGED }, texts: { ':a.txt': 'one', 'HEAD:a.txt': 'zero' }, files: { 'a.txt': 'two' } },
    [['a.txt', '+1 -1', 'one', 'two']],
  ],
  [
    'a link by the path of its target, whatever the target contains',
    'uncommitted',
    {
      diff: { uncommitted: CHANGED },
      untracked: { 'new link': 1 },
      texts: { ':a.txt': 'old.txt' },
      files: { 'a.txt': 'text of new.txt', 'new link': 'many\nlines' },
      links: { 'a.txt': 'new.txt', 'new link': 'far' },
    },
    [
      ['a.txt', '+1 -1', 'old.txt', 'new.txt'],
      ['new link', '+1 -0', '', 'far'],
    ],
  ],
  [
    'a file that is empty in the index against its empty text',
    'uncommitted',
    {
      diff: { uncommitted: `${names('a.txt', 'a.txt')}@@ -0,0 +1 @@\n+two\n` },
      texts: { 'HEAD:a.txt': 'one' },
      files: { 'a.txt': 'two' },
    },
    [['a.txt', '+1 -0', '', 'two\n']],
  ],
  [
    'a deleted file against nothing',
    'uncommitted',
    {
      diff: { uncommitted: 'diff --git a/a.txt b/a.txt\n--- a/a.txt\n+++ /dev/null\n@@ -1 +0,0 @@\n-one\n' },
      texts: { ':a.txt': 'one' },
    },
    [['a.txt', '+0 -1', 'one', '']],
  ],
  [
    'untracked files after the others, and each file once',
    'uncommitted',
    {
      diff: { uncommitted: CHANGED },
      untracked: { 'mein Büro.txt': 3, 'a.txt': 1, 'empty.txt': 0, 'photo.png': null, '~/b.txt': 1 },
      texts: { ':a.txt': 'one' },
      files: {
        ...{ 'a.txt': 'two', 'mein Büro.txt': '1\n2\n3', 'empty.txt': '', 'photo.png': 'never read' },
        ...{ '~/b.txt': 'in the home', './~/b.txt': 'in the project' },
      },
    },
    [
      ['a.txt', '+1 -1', 'one', 'two'],
      ['mein Büro.txt', '+3 -0', '', '1\n2\n3'],
      ['empty.txt', '+0 -0', '', ''],
      ['photo.png', '+0 -0', '', null],
      ['~/b.txt', '+1 -0', '', 'in the project'],
    ],
  ],
  [
    'a staged rename between its two paths, without untracked files',
    'staged',
    {
      diff: { staged: RENAMED },
      untracked: { 'other.txt': 3 },
      texts: { 'HEAD:old.txt': 'one', ':new.txt': 'two', 'HEAD:new.txt': 'wrong', ':old.txt': 'wrong' },
      files: { 'new.txt': 'later' },
    },
    [['new.txt', '+1 -1', 'one', 'two']],
  ],
  [
    'a rename on the branch between the merge base and the last commit',
    'branch',
    {
      diff: { branch: RENAMED },
      texts: { 'abc:old.txt': 'one', 'HEAD:new.txt': 'two', 'HEAD:old.txt': 'wrong' },
      files: { 'new.txt': 'later' },
    },
    [['new.txt', '+1 -1', 'one', 'two']],
  ],
])('compares %s', async (_what, scope, repository, expected) => {
  bridge(repository);
  const { rows } = showChanges(scope);
  await expect.poll(rows).toEqual(expected);
});

it('never compares the files of one scope with the versions of another', async () => {
  let answer = (_diff: string) => {};
  bridge({
    diff: { staged: RENAMED, uncommitted: new Promise<string>((resolve) => (answer = resolve)) },
    texts: { 'HEAD:old.txt': 'one', ':new.txt': 'two', ':a.txt': 'one' },
    files: { 'new.txt': 'later', 'a.txt': 'two' },
  });
  const { rows, choose } = showChanges('staged');
  const staged = [['new.txt', '+1 -1', 'one', 'two']];
  await expect.poll(rows).toEqual(staged);
  choose('uncommitted');
  expect(rows()).toEqual(staged);
  answer(CHANGED);
  await expect.poll(rows).toEqual([['a.txt', '+1 -1', 'one', 'two']]);
});

it('lists no untracked files before the first diff, because they would look like all changes', async () => {
  let answer = (_diff: string) => {};
  const calls = bridge({
    diff: { uncommitted: new Promise<string>((resolve) => (answer = resolve)) },
    untracked: { 'new.txt': 1 },
  });
  const { rows } = showChanges('uncommitted');
  await expect.poll(() => calls.map(([name]) => name)).toContain('gitUntrackedLineCounts');
  expect(rows()).toEqual([]);
  answer(CHANGED);
  await expect.poll(() => rows().map(([path]) => path)).toEqual(['a.txt', 'new.txt']);
});

describe('in a real repository', () => {
  const { root, commit } = useGitRepository();
  const run = (script: string) => execFileSync('sh', ['-ec', script], { cwd: root(), encoding: 'utf8' });

  /** Shows the changes as the main process reports them. */
  function showRealChanges(scope: ChangeScope, baseRef?: string) {
    const git = new GitService();
    const files = new FileService();
    stubBridge({
      gitStatus: (cwd: string) => git.status(cwd),
      gitRepoInfo: (cwd: string) => git.repoInfo(cwd),
      gitDiff: (asked: ChangeScope, file: undefined, cwd: string, base: string) => git.diff(cwd, asked, file, base),
      gitUntrackedLineCounts: (cwd: string, paths: string[]) => git.untrackedLineCounts(cwd, paths),
      gitShowFile: (cwd: string, ref: string, path: string) => git.showFile(cwd, ref, path),
      gitMergeBase: (cwd: string, base: string) => git.resolveMergeBase(cwd, base),
      fsReadFile: (path: string, cwd: string) => files.readFile(cwd, path),
    });
    const { rows } = showChanges(scope, root(), baseRef);
    /** Each file with its counts, then its notes and the lines that the comparison of its two versions shows. */
    return () =>
      rows().flatMap(([path, counts, original, modified, ...notes]) => [
        `${path} ${counts}`,
        ...notes,
        ...diffTextsToFileModel('', original, modified).lines.flatMap(({ type, code }) =>
          type === 'ctx' ? [] : `${type === 'add' ? '+' : '-'}${code}`,
        ),
      ]);
  }

  it.each<[what: string, attributes: string, before: string, after: string, lines: string[]]>([
    ['a filter shortens', '* filter=count', 'seq 50 > a', 'seq 60 > a', ['a +1 -1', '-50', '+60']],
    [
      'contain the id of their version',
      '* ident',
      "echo '$Id$' > a; git add a; rm a; git checkout -q a",
      'echo b >> a',
      ['a +1 -0', '+b'],
    ],
    [
      'are stored in another encoding',
      '* working-tree-encoding=UTF-16LE',
      String.raw`printf 'a\0\n\0' > a`,
      String.raw`printf 'b\0\n\0' > a`,
      ['a +1 -1', '-a', '+b'],
    ],
    [
      'have a name in another encoding',
      '',
      String.raw`mkdir b; echo a > "$(printf 'b/gr\374n')"`,
      'for file in b/*; do echo b > "$file"; done',
      ['b/gr\uFFFDn +1 -1', '-a', '+b'],
    ],
    [
      'become executable after they were staged',
      '* filter=count',
      'echo a > a',
      'seq 2 > a; git add a; chmod +x a',
      ['a +0 -0', 'File mode changed from 100644 to 100755'],
    ],
    [
      'do not end with a line break, or become a link',
      '',
      String.raw`printf 'a\nb' > a; echo b > b`,
      String.raw`printf 'c\nb' > a; ln -sf a b`,
      ['a +1 -1', '-a', '+c', 'b +1 -1', '-b', '+a'],
    ],
  ])('shows the same lines as git for files that %s', async (_what, attributes, before, after, lines) => {
    run(`git config filter.count.clean 'wc -l'; echo '${attributes}' > .git/info/attributes; ${before}`);
    await commit('first');
    run(after);
    const isLine = (line: string) => /^[+-](?![+-]{2} )/.test(line);
    expect(run('git diff').split('\n').filter(isLine)).toEqual(lines.filter(isLine));
    await expect.poll(showRealChanges('uncommitted')).toEqual(lines);
  });

  it('lists every file of an unfinished merge, and says what is in conflict', async () => {
    run('for name in both \'gone here\' \'gone there\' moved; do echo "$name" > "$name"; done');
    await commit('base');
    run("git switch -qc other; echo there > both; echo there > 'gone here'; rm 'gone there'; git mv moved there");
    await commit('there');
    run("git switch -q main; echo here > both; rm 'gone here'; echo here > 'gone there'; git mv moved here");
    await commit('here');
    run('! git merge -q other');
    await expect
      .poll(showRealChanges('uncommitted'))
      .toEqual([
        ...['both +4 -0', 'Merge conflict: both modified', '+<<<<<<< HEAD', '+=======', '+there', '+>>>>>>> other'],
        ...['gone here +1 -0', 'Merge conflict: deleted by us', '+there'],
        ...['gone there +0 -0', 'Merge conflict: deleted by them'],
        ...['here +0 -0', 'Merge conflict: added by us'],
        ...['moved +0 -0', 'Merge conflict: both deleted'],
        ...['there +1 -0', 'Merge conflict: added by them', '+moved'],
      ]);
  });

  it.each<ChangeScope>(['uncommitted', 'staged', 'branch'])('shows the commits of a submodule (%s)', async (scope) => {
    run('git init -q lib; cd lib; git commit -q --allow-empty -m 1; cd ..; git add lib 2> /dev/null');
    await commit('base');
    run('git switch -qc work; git -C lib commit -q --allow-empty -m 2');
    if (scope !== 'uncommitted') run('git add lib');
    if (scope === 'branch') await commit('second');
    const [before, after] = run('git -C lib log --reverse --format=%H').split('\n');
    await expect
      .poll(showRealChanges(scope, 'main'))
      .toEqual(['lib +1 -1', `-Subproject commit ${before}`, `+Subproject commit ${after}`]);
  });

  it('compares a branch with the base of its session if the remote has no default branch', async () => {
    run('echo 0 > 0');
    await commit('base');
    run('git switch -q --detach; for name in 1 2 3; do echo $name > $name; git add .; git commit -qm $name; done');
    await expect.poll(showRealChanges('branch', 'main')).toEqual(['1 +1 -0', '+1', '2 +1 -0', '+2', '3 +1 -0', '+3']);
  });
});
