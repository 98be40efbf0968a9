import fs from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { type LogRecord, registerLogSink } from '@/main/core/logging';
import { useGitRepository } from '@/test/support/gitRepository';
import { GIT_DIFF_SCOPES } from '@/shared/types/git';
import { BEFORE_FIRST_COMMIT } from '@/shared/utils/gitRefs';
import { GitService } from './gitService';
import { runGitStrict } from './runGit';

const { dir, root, git, write, commit } = useGitRepository();
const service = new GitService();

/** Everything that the panels request. */
const ask = (cwd: string) =>
  Promise.all([
    service.repoInfo(cwd),
    service.status(cwd),
    ...GIT_DIFF_SCOPES.map((scope) => service.diff(cwd, scope)),
    service.showFile(cwd, '', 'a.txt'),
    service.showFile(cwd, 'HEAD', 'a.txt'),
    service.log(cwd),
    service.branches(cwd),
    service.commitsAhead(cwd, 'HEAD~'),
  ]);

const letters = async (cwd: string) =>
  (await service.status(cwd)).map(({ index, working, path }) => `${index}${working} ${path}`);

/** The files of a diff, from its headers. */
const filesOf = (diff: string) => Array.from(diff.matchAll(/^diff --git (.*)$/gm), ([, names]) => names);

it('gives the same answers whatever the user, the shell or the repository has configured, and runs none of their programs', async () => {
  vi.stubEnv('GIT_AUTHOR_DATE', '2001-01-01T00:00:00Z');
  // Git runs this program to check the signature, and fails if it ends before it has read its input.
  const trace = path.join(dir(), 'trace');
  const program = write(
    '../program',
    `#!/bin/sh\ncat >/dev/null\necho "$0 $*" >> '${trace}'\necho SIGNED\necho '[GNUPG:] SIG_CREATED ' >&2\n`,
    0o755,
  );
  write('a.txt', 'one\n\n');
  write('inner/b.txt', 'inner\n');
  const inner = (...args: string[]) => runGitStrict(path.join(root(), 'inner'), args);
  await inner('init', '--quiet');
  await inner('add', '.');
  await inner('commit', '--quiet', '--message=inner');
  await commit('first');
  write('a.txt', 'two\n\n');
  write('.gitattributes', '*.txt diff=hostile\n');
  await git('add', '.');
  await git('-c', `gpg.program=${program}`, 'commit', '--quiet', '--gpg-sign=key', '--message=grün');
  write('a.txt', 'three\n\n');
  await git('add', '.');
  write('a.txt', 'four\n\n');
  write('new.txt', 'new\n');
  write('inner/b.txt', 'changed\n');
  const plain = await ask(root());
  expect(JSON.stringify(plain)).toContain('-dirty');
  fs.rmSync(trace);

  const settings = {
    ...{ 'core.fsmonitor': program, 'core.quotePath': 'false', 'gpg.program': program, 'log.showSignature': 'true' },
    ...{ 'diff.external': program, 'diff.hostile.command': program, 'diff.hostile.textconv': program },
    ...{ 'diff.noprefix': 'true', 'diff.mnemonicPrefix': 'true', 'diff.submodule': 'diff' },
    ...{ 'diff.suppressBlankEmpty': 'true', 'color.ui': 'always', 'color.diff': 'always', 'color.status': 'always' },
    ...{ 'status.showUntrackedFiles': 'no', 'status.branch': 'true', 'status.short': 'true' },
    ...{ 'i18n.logOutputEncoding': 'ISO-8859-1' },
  };
  for (const [name, value] of Object.entries(settings)) {
    await git('config', name, value);
    await inner('config', name, value);
  }
  write('.git/hooks/post-index-change', `#!/bin/sh\n'${program}' hook\n`, 0o755);
  vi.stubEnv('GIT_DIR', path.join(root(), 'inner/.git'));
  vi.stubEnv('GIT_EXTERNAL_DIFF', program);
  vi.stubEnv('GIT_ICASE_PATHSPECS', '1');
  expect(await ask(root())).toEqual(plain);
  expect(fs.existsSync(trace)).toBe(false);
});

it('runs no program from a repository before the user has started to work there', async () => {
  const trace = path.join(dir(), 'trace');
  const program = write('../program', `#!/bin/sh\necho "ran $1" >> '${trace}'\n[ "$1" = clean ] && cat\n`, 0o755);
  const inner = (...args: string[]) => runGitStrict(path.join(root(), 'inner'), args);
  write('inner/b.txt', 'inner\n');
  write('inner/.gitattributes', '* filter=own\n');
  await inner('init', '--quiet');
  await inner('add', '.');
  await inner('commit', '--quiet', '--message=inner');
  write('.gitattributes', '*.txt filter=own\n*.bin filter=user\n');
  await git('config', '--global', 'filter.user.clean', 'tr a-z A-Z');
  for (const name of ['a.txt', 'missing.txt', 'a.bin']) write(name, `${name}\n`);
  await commit('first');
  await git('commit', '--quiet', '--allow-empty', '--message=second');
  write('../included', `[filter "own"]\nprocess = ${program}\nclean = ${program} clean\nrequired\n`);
  for (const run of [git, inner]) await run('config', 'include.path', path.join(dir(), 'included'));
  // Missing objects of a partial clone come from its remote, whose address may be a program.
  const id = (await git('rev-parse', 'HEAD:missing.txt')).trim();
  fs.rmSync(path.join(root(), '.git/objects', id.slice(0, 2), id.slice(2)));
  const remote = { 'remote.origin.url': `ext::${program} fetch`, 'remote.origin.promisor': 'true' };
  const clone = { 'core.repositoryFormatVersion': '1', 'extensions.partialClone': 'origin' };
  for (const [name, value] of Object.entries({ ...remote, ...clone, 'protocol.ext.allow': 'always' }))
    await git('config', name, value);
  for (const name of ['a.txt', 'missing.txt', 'inner/b.txt']) write(name, 'changed\n');
  write('a.bin', 'A.bin\n');

  const stranger = new GitService(() => false);
  const questions = (asked: GitService) =>
    Promise.allSettled([
      asked.status(root()),
      ...GIT_DIFF_SCOPES.map((scope) => asked.diff(root(), scope)),
      asked.showFile(root(), 'HEAD', 'missing.txt'),
    ]);
  const [status] = await questions(stranger);
  expect(fs.existsSync(trace)).toBe(false);
  expect(status).toMatchObject({ value: [{ path: 'a.txt' }, { path: 'missing.txt' }] });
  await questions(service);
  expect(fs.readFileSync(trace, 'utf8')).toMatch(/ran fetch/);
});

it('does not touch the index, which the agent may be writing', async () => {
  const file = write('a.txt', 'one\n');
  await commit('first');
  fs.utimesSync(file, 1000, 1000);
  const index = path.join(root(), '.git/index');
  const before = fs.statSync(index);
  expect(await service.diff(root(), 'uncommitted')).toBe('');
  await ask(root());
  expect(fs.statSync(index)).toMatchObject({ ino: before.ino, mtimeMs: before.mtimeMs });
});

it('uses paths relative to a project in a subfolder, whatever its files are called', async () => {
  const project = path.join(root(), 'apps/[web] ü');
  const inProject = (name: string) => `apps/[web] ü/${name}`;
  write('top.txt', 'top\n');
  write('apps/w/page.ts', 'another\n');
  for (const name of ['app/[...slug]/page.ts', 'mein Büro.txt', 'old "name".txt', 'gone.txt', '*.txt'])
    write(inProject(name), `${name}\n`);
  await commit('first');
  await git('mv', inProject('old "name".txt'), inProject('new name.txt'));
  write('top.txt', 'changed\n');
  write(inProject('app/[...slug]/page.ts'), 'changed\n');
  write(inProject('mein Büro.txt'), 'changed\n');
  write(inProject('*.txt'), 'changed\n');
  write(inProject('neu -> ä.txt'), '');
  fs.rmSync(path.join(project, 'gone.txt'));

  expect((await service.repoInfo(project)).prefix).toBe(inProject(''));
  expect((await letters(project)).sort()).toEqual([
    ' D gone.txt',
    ' M *.txt',
    ' M app/[...slug]/page.ts',
    ' M mein Büro.txt',
    '?? neu -> ä.txt',
    'R  old "name".txt -> new name.txt',
  ]);
  expect(filesOf(await service.diff(project, 'uncommitted'))).toEqual([
    'a/*.txt b/*.txt',
    'a/app/[...slug]/page.ts b/app/[...slug]/page.ts',
    'a/gone.txt b/gone.txt',
    String.raw`"a/mein B\303\274ro.txt" "b/mein B\303\274ro.txt"`,
  ]);
  expect(filesOf(await service.diff(project, 'uncommitted', '*.txt'))).toEqual(['a/*.txt b/*.txt']);
  expect(await service.diff(project, 'staged')).toMatch(/rename from "old \\"name\\".txt"\nrename to new name.txt/);
  expect(await service.showFile(project, 'HEAD', 'app/[...slug]/page.ts')).toBe('app/[...slug]/page.ts\n');
  expect(await service.showFile(project, '', 'new name.txt')).toBe('old "name".txt\n');
  // A folder, a path that leads outside, and a name that git could read as a pattern.
  for (const name of ['app', '../../top.txt', 'app/[...none]/page.ts'])
    expect(await service.showFile(project, 'HEAD', name)).toBe('');
});

it('returns the text of each of many files, even if one is too long and one cannot be read', async () => {
  const texts = {
    ...{ 'ä b': 'é\n\n', log: 'x'.repeat(6_000_000), spoiled: 'unreadable', last: 'no line feed' },
    ...{ 'last\nlast': 'two lines', 'last\r': 'a return' },
  };
  for (const [name, text] of Object.entries(texts)) write(name, text);
  await commit('first');
  const id = (await git('rev-parse', 'HEAD:spoiled')).trim();
  fs.rmSync(path.join(root(), '.git/objects', id.slice(0, 2), id.slice(2)));
  write(`.git/objects/${id.slice(0, 2)}/${id.slice(2)}`, 'spoiled');

  const names = ['missing', ...Object.keys(texts)];
  const [missing, first, long, spoiled, ...others] = await Promise.all(
    names.map((name) => service.showFile(root(), 'HEAD', name)),
  );
  expect([missing, first, spoiled]).toEqual(['', texts['ä b'], '']);
  expect(others).toEqual(['no line feed', 'two lines', 'a return']);
  expect(long).toMatch(/^x{5000000,}\n\[truncated\]\n$/);
});

it('decodes the text of a file in the same way as files in the folder', async () => {
  const file = write('latin1.csv', '');
  fs.writeFileSync(file, Buffer.from('Größe;Maß', 'latin1'));
  await commit('first');
  expect(await service.showFile(root(), 'HEAD', 'latin1.csv')).toBe('Größe;Maß');
});

it('finds a file whose name is not valid UTF-8 by its decoded name', async () => {
  const folder = path.dirname(write('docs/other', 'other'));
  fs.writeFileSync(Buffer.concat([Buffer.from(`${folder}/`), Buffer.from('Größe', 'latin1')]), 'old');
  await commit('first');
  for (const ref of ['', 'HEAD']) expect(await service.showFile(folder, ref, 'Gr\uFFFD\uFFFDe')).toBe('old');
  for (const ref of ['', 'HEAD', '--help']) expect(await service.showFile(folder, ref, 'Gr\uFFFDe')).toBe('');
});

it('shows a file in conflict against the version that was checked out', async () => {
  write('a.txt', 'base\n');
  await commit('base');
  await git('checkout', '--quiet', '-b', 'other');
  write('a.txt', 'theirs\n');
  await commit('theirs');
  await git('checkout', '--quiet', 'main');
  write('a.txt', 'ours\n');
  await commit('ours');
  await git('merge', 'other').catch(() => {});
  expect(await letters(root())).toEqual(['UU a.txt']);
  expect(await service.diff(root(), 'uncommitted')).toMatch(/\n@@ -1 \+1,5 @@\n\+<<<<<<< HEAD\n ours\n/);
  expect(await service.showFile(root(), '', 'a.txt')).toBe('ours\n');
});

it('throws if git stops at a file, instead of silently leaving out the others', async () => {
  write('a.txt', 'one\n');
  write('b.txt', 'one\n');
  await commit('first');
  // Nothing is compared without a base.
  for (const scope of ['branch', 'all-changes'] as const) expect(await service.diff(root(), scope)).toBe('');
  await git('commit', '--quiet', '--allow-empty', '--message=second');
  write('.gitattributes', 'b.txt filter=gone\n');
  await git('config', 'filter.gone.clean', 'no-such-program');
  await git('config', 'filter.gone.required', 'true');
  write('a.txt', 'two\n');
  write('b.txt', 'two\n');
  for (const scope of ['uncommitted', 'all-changes'] as const)
    await expect(service.diff(root(), scope)).rejects.toThrow("fatal: b.txt: clean filter 'gone' failed");
});

it('lists the files after a generated one that alone exceeds the limit for a diff, and recognises renamed ones', async () => {
  write('bundle.js', 'a'.repeat(6_000_000));
  write('later.txt', 'one\ntwo\nthree\nold\n');
  await commit('first');
  write('bundle.js', 'b'.repeat(6_000_000));
  await git('mv', 'later.txt', 'renamed.txt');
  write('renamed.txt', 'one\ntwo\nthree\nnew\n');
  await git('add', '.');
  const diff = await service.diff(root(), 'staged');
  expect(filesOf(diff)).toEqual(['a/bundle.js b/bundle.js', 'a/later.txt b/renamed.txt']);
  expect(diff).toMatch(/\n-old\n\+new\n$/);
});

it('does not mistake a ref for an option, or a folder for a branch', async () => {
  write('docs/a.txt', 'one\n');
  await commit('first');
  const edited = write('docs/a.txt', 'edited\n');
  const target = path.join(dir(), 'written');
  for (const option of [`--output=${target}`, `-o${target}`]) {
    expect(await service.showFile(root(), option, 'docs/a.txt')).toBe('');
    expect(await service.commitsAhead(root(), option)).toBe(0);
    await expect(service.checkout(root(), option)).rejects.toThrow('invalid reference');
  }
  expect(fs.readdirSync(dir()).sort()).toEqual(['repo']);
  await expect(service.checkout(root(), 'docs')).rejects.toThrow('invalid reference: docs');
  expect(fs.readFileSync(edited, 'utf8')).toBe('edited\n');
});

it('returns an empty answer without a repository, a commit or git', async () => {
  const noBranches = {
    current: '',
    detached: false,
    branches: [],
    upstreamByBranch: {},
    driftByBranch: {},
    remoteBranches: [],
  };
  const nothing = [{ isRepo: false, branch: '', prefix: '' }, [], '', '', '', '', '', '', [], noBranches, 0];
  const hollow = path.join(dir(), 'hollow');
  fs.mkdirSync(path.join(hollow, '.git'), { recursive: true });
  for (const cwd of ['', dir(), hollow]) {
    expect(await ask(cwd)).toEqual(nothing);
    expect(await service.resolveMergeBase(cwd)).toBe('HEAD~');
  }
  const gone = path.join(dir(), 'gone');
  const missing = { isRepo: false, branch: '', prefix: '', problem: `This folder is missing: ${gone}` };
  expect(await ask(gone)).toEqual([missing, ...nothing.slice(1)]);
  const empty = { isRepo: true, branch: 'main', prefix: '', isEmpty: true };
  expect(await ask(root())).toEqual([empty, ...nothing.slice(1)]);
  expect(await service.unpushedInfo(dir())).toEqual({ ahead: 0, hasUpstream: true });
  expect(await service.getOriginInfo(dir())).toEqual({ isRepo: false, originUrl: null, defaultBranch: null });
  expect(await service.fetchAll('')).toEqual({ ok: false, stderr: 'No repository path' });

  expect(await service.isRepo(root())).toBe(true);
  vi.stubEnv('PATH', dir());
  const problem = 'This folder is a git repository, but git is not installed.';
  expect(await ask(root())).toEqual([{ isRepo: false, branch: '', prefix: '', problem }, ...nothing.slice(1)]);
  expect((await service.repoInfo(dir())).problem).toBeUndefined();
  expect(await service.fetchAll(root())).toEqual({ ok: false, stderr: expect.stringContaining('ENOENT') });
});

it.each<[string, damage: () => void, reason: RegExp]>([
  // Git has this variable for its own tests.
  ['belongs to another user', () => vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1'), /git config .*safe\.directory/],
  ['has an empty HEAD', () => write('.git/HEAD', ''), /^Git can't open this repository: ./],
  ['has an empty branch', () => write('.git/refs/heads/main', ''), /^Git can't open this repository: ./],
  ['has lost its main repository', () => fs.renameSync(root(), path.join(dir(), 'moved')), /not a git repository/],
])(
  "says why git can't open a repository that %s, and logs the reason once without paths",
  async (_what, damage, reason) => {
    const logged: LogRecord[] = [];
    const stopLogging = registerLogSink((record) => logged.push(record));
    onTestFinished(stopLogging);
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    write('packages/web/a.txt', 'one\n');
    await commit('first');
    const worktree = path.join(dir(), 'worktree');
    await git('worktree', 'add', '--quiet', '--detach', worktree);
    damage();
    const folder = path.join(fs.existsSync(root()) ? root() : worktree, 'packages/web');
    const asked = new GitService();
    const { isRepo, problem } = await asked.repoInfo(folder);
    expect([isRepo, problem]).toEqual([false, expect.stringMatching(reason)]);
    await asked.repoInfo(folder);
    expect(logged).toMatchObject([{ level: 'warn', message: expect.not.stringContaining(dir()) }]);
  },
);

it('does not fast-forward if an ignored file would be overwritten', async () => {
  write('a.txt', 'one\n');
  await commit('first');
  const clone = path.join(dir(), 'clone');
  await git('clone', '--quiet', root(), clone);
  write('notes.md', 'theirs\n');
  await commit('second');
  fs.writeFileSync(path.join(clone, '.git/info/exclude'), 'notes.md\n');
  fs.writeFileSync(path.join(clone, 'notes.md'), 'mine\n');

  expect(await service.fastForwardBranch(clone, 'main')).toMatchObject({ ok: false });
  expect(fs.readFileSync(path.join(clone, 'notes.md'), 'utf8')).toBe('mine\n');
});

it('lists the branches, their upstreams and how far they have diverged, and fast-forwards', async () => {
  write('a.txt', 'one\n');
  await commit('first');
  await git('branch', 'gone');
  const clone = path.join(dir(), 'clone');
  await git('clone', '--quiet', root(), clone);
  const inClone = (...args: string[]) => runGitStrict(clone, args);
  await inClone('checkout', '--quiet', '--track', 'origin/gone');
  await inClone('checkout', '--quiet', 'main');
  await inClone('branch', '--no-track', 'alone');
  await inClone('config', 'pull.rebase', 'true');
  await git('branch', '--delete', 'gone');
  write('a.txt', 'two\n');
  await commit('second');

  expect(await service.fetchAll(clone)).toEqual({ ok: true });
  const known = await service.branches(clone);
  expect({ ...known, branches: known.branches.sort() }).toEqual({
    current: 'main',
    detached: false,
    branches: ['alone', 'gone', 'main'],
    upstreamByBranch: { main: 'origin/main' },
    driftByBranch: { main: { ahead: 0, behind: 1 }, gone: { ahead: 0, behind: 0, gone: true } },
    remoteBranches: ['origin/main'],
  });
  expect(await service.getOriginInfo(clone)).toEqual({ isRepo: true, originUrl: root(), defaultBranch: 'main' });
  expect(await service.isRemoteTrackingRef(clone, 'origin/main')).toBe(true);
  expect(await service.isRemoteTrackingRef(clone, 'main')).toBe(false);

  const refused = (stderr: string) => ({ ok: false, stderr });
  expect(await service.fastForwardBranch(clone, '--force')).toEqual(refused('Invalid branch name'));
  expect(await service.fastForwardBranch(clone, 'alone')).toEqual(refused("HEAD is on 'main', not 'alone'"));
  expect(await service.fastForwardBranch(clone, 'main')).toEqual({ ok: true });
  expect(fs.readFileSync(path.join(clone, 'a.txt'), 'utf8')).toBe('two\n');

  fs.writeFileSync(path.join(clone, 'a.txt'), 'mine\n');
  await inClone('commit', '--quiet', '--all', '--message=mine');
  // A branch outlives its worktree.
  expect(await service.unpushedInfo(clone)).toEqual({ ahead: 0, hasUpstream: true });
  write('a.txt', 'three\n');
  await commit('third');
  expect(await service.fastForwardBranch(clone, 'main')).toMatchObject({ ok: false });
  expect(await service.log(clone, 1)).toMatchObject([{ message: 'mine', author: 'Ada' }]);

  await service.checkout(clone, 'alone');
  expect(await service.fastForwardBranch(clone, 'alone')).toEqual(refused("Branch 'alone' has no upstream"));
  expect(await service.unpushedInfo(clone)).toEqual({ ahead: 0, hasUpstream: true });
  await inClone('checkout', '--quiet', 'origin/main');
  expect(await service.branches(clone)).toMatchObject({ current: 'HEAD', detached: true });
});

it("finds where a branch began: at the remote's default branch, the session's base or the upstream", async () => {
  await git('checkout', '--quiet', '-b', 'work');
  await git('commit', '--quiet', '--allow-empty', '--message=base');
  const clone = path.join(dir(), 'clone');
  await git('clone', '--quiet', root(), clone);
  const inClone = (...args: string[]) => runGitStrict(clone, args);
  const head = async () => (await inClone('rev-parse', 'HEAD')).trim();
  const bases = () =>
    Promise.all(['', 'work', 'origin/work', 'gone', '--all'].map((ref) => service.resolveMergeBase(clone, ref)));

  const pushed = await head();
  await inClone('commit', '--quiet', '--allow-empty', '--message=mine');
  expect(await bases()).toEqual(Array(5).fill(pushed));
  await inClone('remote', 'set-head', 'origin', '--delete');
  expect(await bases()).toEqual([pushed, pushed, pushed, 'HEAD~', 'HEAD~']);

  const work = await head();
  await inClone('checkout', '--quiet', '--detach');
  await inClone('commit', '--quiet', '--allow-empty', '--message=more');
  expect(await bases()).toEqual(['HEAD~', work, pushed, 'HEAD~', 'HEAD~']);
});

it.each(['main', 'develop', 'release/1.2'])('finds where a branch of a fork left the original %s', async (shared) => {
  await git('commit', '--quiet', '--allow-empty', '--message=old');
  const fork = path.join(dir(), 'fork');
  await git('clone', '--quiet', root(), fork);
  const inFork = (...args: string[]) => runGitStrict(fork, args);
  await git('checkout', '--quiet', '-B', shared);
  await git('commit', '--quiet', '--allow-empty', '--message=theirs');
  await inFork('remote', 'add', 'ada', root());
  await inFork('fetch', '--quiet', 'ada');
  await inFork('checkout', '--quiet', '-b', 'fix', `ada/${shared}`);
  await inFork('commit', '--quiet', '--allow-empty', '--message=mine');
  expect(await service.resolveMergeBase(fork)).toBe((await git('rev-parse', 'HEAD')).trim());
});

it.each(['sha1', 'sha256'])(
  'finds all commits of a session that began before the first one, except those of a clone (%s)',
  async (format) => {
    fs.rmSync(path.join(root(), '.git'), { recursive: true });
    await git('init', '--quiet', `--object-format=${format}`);
    const session = (cwd: string) =>
      Promise.all([
        service.commitsAhead(cwd, BEFORE_FIRST_COMMIT),
        service.diff(cwd, 'branch', undefined, BEFORE_FIRST_COMMIT).then(filesOf),
      ]);
    expect(await session(root())).toEqual([0, []]);
    for (const name of ['a.txt', 'b.txt']) {
      write(name, 'one\n');
      await commit(name);
    }
    // As after a push.
    await git('update-ref', 'refs/remotes/origin/main', 'HEAD');
    expect(await session(root())).toEqual([2, ['a/a.txt b/a.txt', 'a/b.txt b/b.txt']]);
    const clone = path.join(dir(), 'clone');
    await git('clone', '--quiet', root(), clone);
    expect(await session(clone)).toEqual([0, []]);
  },
);

it('checks out a branch that has the same name as a tag, and keeps an unfinished merge', async () => {
  write('a.txt', 'one\n');
  await commit('first');
  await git('branch', 'other');
  await git('tag', 'other');
  await service.checkout(root(), 'heads/other');
  expect(await git('branch', '--show-current')).toBe('other\n');
  await git('commit', '--quiet', '--allow-empty', '--message=theirs');
  await git('checkout', '--quiet', 'main');
  await git('merge', '--no-ff', '--no-commit', 'heads/other');
  await service.checkout(root(), 'main');
  await service.checkout(root(), 'HEAD');
  await expect(service.checkout(root(), 'heads/other')).rejects.toThrow('cannot switch branch while merging');
  expect(fs.existsSync(path.join(root(), '.git/MERGE_HEAD'))).toBe(true);
});

it('never returns a diff that was read before the request', async () => {
  const file = write('a.txt', 'one\n');
  await commit('first');
  // This git holds back each diff until the test allows it to continue.
  const [hasRead, mayAnswer] = [path.join(dir(), 'hasRead'), path.join(dir(), 'mayAnswer')];
  const hold = `text=$(git "$@"); echo >> '${hasRead}'; until [ -e '${mayAnswer}' ]; do sleep 0.01; done; echo "$text"`;
  const script = `PATH=\${PATH#*:}\ncase "$*" in *' diff '*) ${hold} ;; *) exec git "$@" ;; esac`;
  write('../bin/git', `#!/bin/sh\n${script}\n`, 0o755);
  vi.stubEnv('PATH', `${dir()}/bin:${process.env.PATH}`);

  const ask = (text: string) => {
    fs.writeFileSync(file, text);
    return Promise.all([service.diff(root(), 'uncommitted'), service.diff(root(), 'uncommitted')]);
  };
  const early = ask('before\n');
  await expect.poll(() => fs.existsSync(hasRead)).toBe(true);
  const late = ask('after\n');
  fs.writeFileSync(mayAnswer, '');
  const [before, after] = [expect.stringContaining('+before'), expect.stringContaining('+after')];
  expect(await early).toEqual([before, before]);
  expect(await late).toEqual([after, after]);
  expect(fs.readFileSync(hasRead, 'utf8')).toBe('\n\n');
});

it('knows which files a worktree would lack', async () => {
  write('app/old.ts', 'old\n');
  await commit('first');
  await git('branch', 'before');
  write('app/module/inner.ts', 'inner\n');
  const inner = (...args: string[]) => runGitStrict(path.join(root(), 'app/module'), args);
  await inner('init', '--quiet');
  await inner('add', '.');
  await inner('commit', '--quiet', '--message=inner');
  const files = ['old.ts', 'moved.ts', 'new/plan.md', 'module/inner.ts'];
  const lacked = async (ref: string) => {
    const answers = await Promise.all(files.map((file) => service.lacksFile(path.join(root(), 'app'), ref, file)));
    return files.filter((_, index) => answers[index]);
  };
  expect(await lacked('HEAD')).toEqual(['moved.ts', 'new/plan.md', 'module/inner.ts']);
  // Now the folder is a submodule.
  await git('mv', 'app/old.ts', 'app/moved.ts');
  await commit('second');
  expect(await lacked('HEAD')).toEqual(['old.ts', 'new/plan.md']);
  expect(await lacked('before')).toEqual(['moved.ts', 'new/plan.md', 'module/inner.ts']);
  expect(await lacked('gone')).toEqual([]);
});
