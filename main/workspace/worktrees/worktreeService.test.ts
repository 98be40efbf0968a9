import fs from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { useGitRepository } from '@/test/support/gitRepository';
import { GitService } from '../git/gitService';
import { runGitStrict } from '../git/runGit';
import { inspectWorktree } from './worktreeDirt';
import { WorktreeService } from './worktreeService';

const { dir, root, git, write, commit } = useGitRepository();
const worktreesRoot = () => path.join(dir(), 'worktrees');
const serviceIn = (worktreesRoot: string, fetchTimeoutMs?: number) =>
  new WorktreeService({ worktreesRoot, gitService: new GitService(), fetchTimeoutMs });
const start = async (taskId: string, baseRef = 'main', fetchTimeoutMs?: number) =>
  (await serviceIn(worktreesRoot(), fetchTimeoutMs).ensureTaskWorktree({ taskId, repoPath: root(), baseRef }))
    .worktreePath;
const anchor = () => serviceIn(worktreesRoot()).worktreeAnchorFor(root());
const remove = (sessionId: string) => serviceIn(worktreesRoot()).deleteWorktree({ sessionId, repoPath: root() });

const at = (cwd: string, ...args: string[]) => runGitStrict(cwd, args);
const status = (cwd: string) => at(cwd, 'status', '--porcelain', '--untracked-files=all');
const registered = async () => (await git('worktree', 'list', '--porcelain')).match(/^worktree .*/gm)!.length - 1;

beforeEach(async () => {
  write('.gitignore', 'node_modules/\n');
  write('src/a.txt', 'one\n');
  await commit('first');
});

it('gives each session its own checkout, with links that git neither lists nor adds, and cleans up completely', async () => {
  const names = ['mein Bau', '#hash', '!bang', 'a\nb', 'grün', 'we[i]rd*?\\', 'end ', '"quoted"', '-x', ':(x'];
  const rules = path.join(dir(), 'rules');
  fs.writeFileSync(rules, `${names.map((name) => `/${name.replace(/[\\*?[\n ]/g, '?')}/`).join('\n')}\n*.log\n`);
  await git('config', 'core.excludesFile', rules);
  await git('config', 'status.showUntrackedFiles', 'no');
  const trace = path.join(dir(), 'trace');
  await git('config', 'core.fsmonitor', write('../monitor', `#!/bin/sh\ntouch '${trace}'\n`, 0o755));
  const exclude = path.join(root(), '.git/info/exclude');
  const own = Buffer.from('# gr\xfcn\n\n\n/mine', 'latin1');
  fs.writeFileSync(exclude, own);
  for (const name of ['node_modules', ...names]) write(`${name}/inner/file`, 'kept\n');
  write('mine', 'kept\n');
  write('logs/a.log', 'kept\n');
  write('src/a.txt', 'two\n');
  await git('commit', '--quiet', '--all', '--message=second');
  await git('branch', 'old', 'HEAD~');

  const worktrees = await Promise.all([start('s1', 'main'), start('s2', 'old')]);
  const read = (cwd: string, file: string) => fs.readFileSync(path.join(cwd, file), 'utf8');
  expect(worktrees.map((cwd) => read(cwd, 'src/a.txt'))).toEqual(['two\n', 'one\n']);
  for (const cwd of worktrees) {
    for (const name of ['mine', 'logs/a.log', ...names]) {
      expect(fs.readlinkSync(path.join(cwd, name))).toBe(path.join(root(), name));
    }
    // Only the ignored files in it are shared. What the agent adds to the folder stays in the worktree.
    expect(fs.lstatSync(path.join(cwd, 'logs')).isDirectory()).toBe(true);
    expect(await status(cwd)).toBe('');
    fs.writeFileSync(path.join(cwd, 'new.txt'), '');
    await at(cwd, 'add', '--all');
    expect(await at(cwd, 'diff', '--cached', '--name-only')).toBe('new.txt\n');
  }
  expect(await status(root())).toBe('');

  expect(fs.existsSync(trace)).toBe(false);

  await remove('s1');
  expect(await status(worktrees[1])).toBe('A  new.txt\n');
  await remove('s2');
  expect(fs.readFileSync(exclude)).toEqual(own);
  expect(fs.readdirSync(worktreesRoot())).toEqual([]);
  expect(await registered()).toBe(0);
  for (const name of ['node_modules', ...names]) expect(read(root(), `${name}/inner/file`)).toBe('kept\n');
});

it('keeps to its repository if the first line of a name with a line break is the name of another one', async () => {
  const repoPath = `${root()}\ncopy`;
  write('node_modules/file', '');
  fs.cpSync(root(), repoPath, { recursive: true });
  const before = fs.readdirSync(root());
  const worktree = await serviceIn(worktreesRoot()).ensureTaskWorktree({ taskId: 's1', repoPath, baseRef: 'main' });
  expect(await status(worktree.worktreePath)).toBe('');
  expect(fs.readdirSync(root())).toEqual(before);
});

it('hides nothing that the user keeps on a branch with other ignore rules', async () => {
  await git('branch', 'bare');
  write('node_modules/file', '');
  write('data/file', '');
  write('.gitignore', 'node_modules/\ndata/\n');
  await commit('data is ignored');
  const worktree = await start('s1');
  const onBare = await start('s2', 'bare');
  await git('checkout', '--quiet', 'bare');
  expect(await status(root())).toBe('?? data/file\n');
  await start('s1');
  await remove('s2');
  expect(await status(root())).toBe('?? data/file\n');
  expect(await status(worktree)).toBe('');
  expect(fs.existsSync(onBare)).toBe(false);
});

it('hides no file that the user stops ignoring, and creates no links that the branch does not ignore', async () => {
  const env = write('.env', '');
  await git('branch', 'bare');
  write('.gitignore', '.env\n');
  await commit('.env is ignored');
  const worktree = await start('s1');
  const onBare = await start('s2', 'bare');
  expect(fs.readlinkSync(path.join(worktree, '.env'))).toBe(env);
  expect([await status(worktree), await status(onBare)]).toEqual(['', '']);
  write('.gitignore', '');
  const changes = ' M .gitignore\n?? .env\n';
  expect(await status(root())).toBe(changes);

  // As earlier versions recorded it.
  const marker = '# vexel-tavrin: worktree ignored paths (managed)\n';
  for (const gitDir of ['.git', '.git/worktrees/s1']) write(`${gitDir}/info/exclude`, `${marker}/.env\n${marker}`);
  await remove('s2');
  expect(await status(root())).toBe(changes);
  expect(await status(worktree)).toBe('');
});

it('links from the top of the checkout for a project below it, but never to the folder of all worktrees', async () => {
  write('.gitignore', 'node_modules/\n/home/\n');
  write('node_modules/file', '');
  write('src/node_modules/file', '');
  const project = path.join(root(), 'src');
  const service = serviceIn(path.join(root(), 'home/worktrees'));
  await commit('home');
  // An empty folder belongs to the repository around it.
  fs.mkdirSync(service.worktreePathFor('s1', project), { recursive: true });
  const { worktreePath } = await service.ensureTaskWorktree({ taskId: 's1', repoPath: project, baseRef: 'main' });
  expect(fs.readdirSync(worktreePath).sort()).toEqual(['.git', '.gitignore', 'node_modules', 'src']);
  expect(fs.readdirSync(path.join(worktreePath, 'src/node_modules'))).toEqual(['file']);
});

it('repairs broken links, and leaves alone what the branch or the agent has put there', async () => {
  fs.symlinkSync('/nowhere', path.join(root(), 'tracked'));
  write('lib', 'a file');
  fs.symlinkSync(dir(), path.join(root(), 'outside'));
  await commit('links');
  await git('branch', 'old');
  await git('rm', '--quiet', 'tracked', 'lib', 'outside');
  write('.gitignore', '*.log\n/tracked/\n/cache/\n/real/\n');
  await commit('folders');
  for (const name of ['tracked/a', 'lib/a.log', 'outside/a.log', 'cache/a', 'real/a']) write(name, '');
  const worktree = await start('s1', 'old');
  const link = path.join(worktree, 'cache');
  fs.rmSync(link);
  fs.symlinkSync(path.join(worktreesRoot(), 'gone'), link);
  fs.rmSync(path.join(worktree, 'real'));
  fs.mkdirSync(path.join(worktree, 'real'));
  expect(await start('s1', 'old')).toBe(worktree);
  expect(fs.readlinkSync(link)).toBe(path.join(root(), 'cache'));
  expect(fs.lstatSync(path.join(worktree, 'real')).isDirectory()).toBe(true);
  expect(fs.existsSync(path.join(dir(), 'a.log'))).toBe(false);
  expect(await status(worktree)).toBe('');
});

it("gives a worktree the installed packages, in which links to the project's own code lead to the worktree's", async () => {
  write('.gitignore', 'node_modules/*\n');
  write('packages/money/index.js', '');
  await commit('packages');
  const modules = (cwd: string, name: string) => path.join(cwd, 'node_modules', name);
  const elsewhere = path.join(dir(), 'elsewhere');
  const changed = ['.package-lock.json', 'sqlite/build/sqlite.node'];
  const files = ['react/index.js', '.bin/vite', '.pnpm/vue@3/node_modules/vue/index.js', ...changed];
  for (const name of [...files, '@acme/icons/a.js', '.cache/a']) write(`node_modules/${name}`, "the user's");
  const links = { '@acme/money': '../../packages/money', vue: '.pnpm/vue@3/node_modules/vue', linked: elsewhere };
  for (const [name, target] of Object.entries(links)) {
    const link = modules(root(), name);
    fs.symlinkSync(path.relative(path.dirname(link), path.resolve(path.dirname(link), target)), link);
  }
  const worktree = await start('s1');
  const names = ['.bin', '.package-lock.json', '.pnpm', '@acme', 'linked', 'react', 'sqlite', 'vue'];
  expect(fs.readdirSync(modules(worktree, '')).sort()).toEqual(names);
  expect(fs.realpathSync(modules(worktree, '@acme/money'))).toBe(path.join(worktree, 'packages/money'));
  expect(fs.realpathSync(modules(worktree, 'vue'))).toBe(modules(worktree, '.pnpm/vue@3/node_modules/vue'));
  expect(fs.readlinkSync(modules(worktree, 'linked'))).toBe(elsewhere);
  expect(await status(worktree)).toBe('');

  // Package managers replace the files of packages, but change their own records and compiled modules.
  for (const name of changed) fs.writeFileSync(modules(worktree, name), "the agent's");
  fs.rmSync(modules(worktree, 'react'), { recursive: true });
  expect(await start('s1')).toBe(worktree);
  expect(fs.existsSync(modules(worktree, 'react'))).toBe(false);
  await remove('s1');
  for (const name of files) expect(fs.readFileSync(modules(root(), name), 'utf8')).toBe("the user's");
});

it("links to the installed packages on a branch that doesn't ignore them", async () => {
  write('.gitignore', '');
  await commit('rules');
  write('.gitignore', 'node_modules/\n');
  write('node_modules/react/index.js', '');
  const worktree = await start('s1');
  expect(fs.realpathSync(path.join(worktree, 'node_modules'))).toBe(path.join(root(), 'node_modules'));
  expect(await status(worktree)).toBe('');
});

it('completes an interrupted copy, and adds new settings when the session is opened again', async () => {
  write('.gitignore', 'node_modules/\ndata/\n*.local\n');
  await commit('rules');
  for (const name of ['node_modules/react/index.js', 'node_modules/vue/index.js', 'data/a']) write(name, 'kept');
  const worktree = await start('s1');
  const packages = path.join(worktree, 'node_modules');
  fs.rmSync(path.join(packages, 'react'), { recursive: true });
  fs.renameSync(packages, `${packages}.vexel-unfinished`);
  write('settings.local', '');
  await start('s1');
  expect(fs.readdirSync(packages).sort()).toEqual(['react', 'vue']);
  expect(fs.readdirSync(worktree)).toContain('settings.local');
  expect(await status(worktree)).toBe('');
});

it("shares settings and data, but nothing that is made from the code of the user's checkout", async () => {
  const hidden = ['.vexel/mcp.json', '.secrets/key', '.dvc/cache/a'];
  const shared = [
    '.env',
    'Makefile',
    'debug/page.html',
    'local.js',
    'src/a.egg-info/a',
    'src/data/a',
    'src/public/uploads/a',
    'src/vendor/.env.local',
    'src/vendor/bundle/a',
    ...hidden,
  ];
  const unshared = [
    '.next/a',
    '.pdm-python',
    'dist/a',
    'cmake-build-debug/a',
    'index.d.ts',
    'index.js',
    'public/a',
    '.direnv/python-3.14/bin/python',
    'src/.libs/a.so',
    'src/__pycache__/a.pyc',
    'src/a.d',
    'src/a.js',
    'src/b.js',
    'src/a.o',
    'src/a.pid',
    'src/autom4te.cache/requests',
    '.nx/data/a',
    'src/cache/packages.php',
    'src/dist/.env',
    'src/dist/a',
    'src/dist/sub/a',
    'src/generated/prisma/a',
    'src/lib/a',
    'src/vendor/acme/a.php',
    'var/cache/a',
  ];
  const hiddenRules = ['.*', '!.gitignore', '!.nx/', '!.dvc/', '.dvc/cache/'];
  const folderRules = ['/public/', 'data/', 'debug/', 'dist/', 'prisma/', 'uploads/', 'var/', '__pycache__/'];
  const otherRules = ['*-debug/', '*.egg-info/', '*.d.ts', '*.js', '*.[do]', '*.php', '*.pid', 'Makefile', 'target'];
  write('.gitignore', [...hiddenRules, ...folderRules, ...otherRules].join('\n'));
  write('src/.gitignore', 'vendor/*\nlib/\n*.cache/\n!dist/\ndist/*\n!dist/.gitkeep\n');
  write('src/dist/.gitkeep', '');
  for (const name of ['a.ts', 'b.tsx']) write(`src/${name}`, '');
  write('src/package.json', '{ "main": "./lib/a.js", "files": ["data/"] }');
  await commit('rules');
  for (const file of [...shared, ...unshared]) write(file, `${root()}-other\n`);
  fs.symlinkSync(dir(), path.join(root(), 'target'));
  // This folder ignores itself, so git lists what it contains.
  write('build/.gitignore', '*');
  write('build/a/b', '');
  const worktree = await start('s1');
  const names = ['.dvc', '.env', '.git', '.gitignore', '.secrets', '.vexel', 'Makefile', 'debug', 'local.js'];
  expect(fs.readdirSync(worktree).sort()).toEqual([...names, 'src']);
  expect(fs.readdirSync(path.join(worktree, 'src'))).toEqual([
    '.gitignore',
    'a.egg-info',
    'a.ts',
    'a.txt',
    'b.tsx',
    'data',
    'dist',
    'package.json',
    'public',
    'vendor',
  ]);
  expect(fs.readdirSync(path.join(worktree, 'src/dist'))).toEqual(['.gitkeep']);
  expect(fs.readdirSync(path.join(worktree, 'src/vendor'))).toEqual(['.env.local', 'bundle']);
  for (const file of shared) expect(fs.realpathSync(path.join(worktree, file))).toBe(path.join(root(), file));
  expect([await status(worktree), await status(root())]).toEqual(['', '']);
});

it('gives a worktree its own copy of a compiled program, because "go build" may write into it', async () => {
  write('.gitignore', 'app\ntool\n');
  await commit('rules');
  write('app', "\x7fELF the user's", 0o755);
  // A program from elsewhere may look for its libraries beside itself.
  fs.symlinkSync(process.execPath, path.join(root(), 'tool'));
  const copy = path.join(await start('s1'), 'app');
  expect(fs.readlinkSync(path.join(copy, '../tool'))).toBe(process.execPath);
  expect(fs.statSync(copy).mode & 0o777).toBe(0o755);
  fs.writeFileSync(copy, "the agent's");
  fs.rmSync(path.join(copy, '../tool'));
  fs.symlinkSync('app', path.join(copy, '../tool'));
  await start('s1');
  expect(fs.readlinkSync(path.join(copy, '../tool'))).toBe('app');
  expect(fs.readFileSync(copy, 'utf8')).toBe("the agent's");
  expect(fs.readFileSync(path.join(root(), 'app'), 'utf8')).toBe("\x7fELF the user's");
});

it("gives a worktree its own Python environment, in which the project is the worktree's", async () => {
  const packages = 'venv/lib/python3.14/site-packages';
  const text = (at: string) => `#!${at}/venv/bin/python\n${root()}-other/src\n${at}\n`;
  const files = ['venv/bin/pytest', `${packages}/project.pth`, `${packages}/project.dist-info/direct_url.json`];
  const database = `${packages}/server/server.db-wal`;
  const environments = ['env', 'myenv'].flatMap((name) => [`${name}/bin/python`, `${name}/pyvenv.cfg`]);
  for (const name of ['venv/bin/python', `${packages}/other.py`, database, ...environments]) write(name, '');
  // Some tools create environments that ignore themselves.
  write('venv/.gitignore', '*');
  write('.gitignore', '.venv/\nenv/*\nbin/\npyvenv.cfg');
  await commit('rules');
  fs.mkdirSync(path.join(root(), '.venv'));
  // Other projects may use the packages in a folder that is a link.
  const elsewhere = '../elsewhere/site-packages/project.pth';
  for (const name of [...files, 'venv/bin/pre-commit', elsewhere]) write(name, text(root()), 0o755);
  fs.symlinkSync(path.join(root(), '../elsewhere'), path.join(root(), 'venv/lib/python3.13'));
  const worktree = await start('s1');
  for (const [at, name] of [root(), worktree].flatMap((at) => files.map((name) => [at, name] as const))) {
    expect(fs.readFileSync(path.join(at, name), 'utf8')).toBe(text(at));
    expect(fs.statSync(path.join(at, name)).mode & 0o777).toBe(0o755);
  }
  expect(fs.readFileSync(path.join(root(), elsewhere), 'utf8')).toBe(text(root()));
  expect(fs.readFileSync(path.join(worktree, 'venv/bin/pre-commit'), 'utf8')).toBe(text(root()));
  expect(fs.existsSync(path.join(worktree, packages, 'other.py'))).toBe(true);
  // With a link to "myenv", git would hide what the user adds there, because the rules don't ignore the whole folder.
  const folders = ['.venv', 'env/bin', 'myenv'];
  expect(folders.filter((name) => !fs.lstatSync(path.join(worktree, name)).isDirectory())).toEqual([]);
  fs.writeFileSync(path.join(worktree, database), "the agent's");
  expect(fs.readFileSync(path.join(root(), database), 'utf8')).toBe('');
  expect([await status(worktree), await status(root())]).toEqual(['', '']);
});

it("starts at the remote's current commit, and names a branch that it cannot fetch", async () => {
  const remote = path.join(dir(), 'remote');
  await git('clone', '--quiet', '--bare', root(), remote);
  await git('remote', 'add', 'origin', remote);
  await git('fetch', '--quiet');
  await git('config', 'fetch.prune', 'true');
  // A tag with the same name as a branch.
  await git('push', '--quiet', remote, 'HEAD:refs/tags/main');
  const push = async (branch: string) => {
    await git('commit', '--quiet', '--allow-empty', `--message=${branch}`);
    await git('push', '--quiet', remote, `HEAD:refs/heads/${branch}`);
  };
  await push('main');
  await push('later');
  await git('branch', 'feature/local');
  await git('reset', '--quiet', '--hard', 'HEAD~2');
  const subject = async (id: string, baseRef: string) => at(await start(id, baseRef), 'log', '-1', '--format=%s');
  expect(await subject('s1', 'origin/main')).toBe('main\n');
  expect(await subject('s2', 'origin/later')).toBe('later\n');
  expect(await subject('s3', 'feature/local')).toBe('later\n');
  // These aren't branches. The second fetch must not delete the reference that the first one has created.
  await git('push', '--quiet', remote, 'feature/local:refs/tags/v1');
  for (const id of ['s4', 's5']) expect(await subject(id, 'origin/v1')).toBe('later\n');

  await git('push', '--quiet', remote, '--delete', 'later');
  expect(await subject('s6', 'origin/later')).toBe('later\n');

  await expect(start('s7', 'none')).rejects.toThrow('base ref "none" was not found locally or on its remote');
  await expect(start('s7', '--all')).rejects.toThrow('base ref "--all" was not found');
  await expect(start('s7', 'origin/none')).rejects.toThrow('base ref "origin/none" was not found');
  const failure = String.raw`printf 'Receiving: 66%% (2/3)\rNo access to "shop 2 (old)".\r\n' >&2; false`;
  await git('config', 'remote.origin.uploadpack', failure);
  await expect(start('s7', 'origin/main')).rejects.toThrow('toggle): No access to "shop 2 (old)".\r\n');
  await git('config', 'remote.origin.url', 'ext::sleep 1000');
  await git('config', 'protocol.ext.allow', 'always');
  await expect(start('s7', 'origin/main', 100)).rejects.toThrow(
    /^failed to fetch origin\/main \(.* disable the worktree toggle\): .* timed out after 100ms$/,
  );
  await git('checkout', '--quiet', '--orphan', 'empty');
  await expect(start('s7', 'empty')).rejects.toThrow('repository has no commits yet');
  expect(fs.readdirSync(anchor()).sort()).toEqual(['s1', 's2', 's3', 's4', 's5', 's6']);
  expect(fs.readdirSync(path.join(root(), '.git')).filter((name) => name.endsWith('.lock'))).toEqual([]);
});

it('starts even if something else fetches the branch at the same time', async () => {
  const remote = path.join(dir(), 'remote');
  await git('clone', '--quiet', '--bare', root(), remote);
  await git('remote', 'add', 'origin', remote);
  await git('fetch', '--quiet');
  const tip = (await at(remote, 'commit-tree', '-p', 'main', '-m', 'new', 'main^{tree}')).trim();
  await at(remote, 'update-ref', 'refs/heads/main', tip);
  const other = `git -C '${root()}' fetch --quiet --upload-pack=git-upload-pack`;
  const program = write('../program', `#!/bin/sh\ngit upload-pack "$@"\n${other}\n`, 0o755);
  await git('config', 'remote.origin.uploadpack', program);
  expect(await at(await start('s1', 'origin/main'), 'rev-parse', 'HEAD')).toBe(`${tip}\n`);
});

it('replaces a worktree that was never finished, and nothing else', async () => {
  const worktree = path.join(anchor(), 's1');
  const program = write('../slow', '#!/bin/sh\necho $PPID > "$HOME/pid"; cat; exec sleep 1000\n', 0o755);
  write('.gitattributes', 'src/* filter=slow\n');
  await commit('filter');
  await git('config', 'filter.slow.smudge', program);
  const killed = git('worktree', 'add', '--detach', worktree).catch(() => {});
  await expect
    .poll(() => fs.existsSync(path.join(dir(), 'pid')) && fs.readFileSync(path.join(dir(), 'pid'), 'utf8'))
    .toMatch(/\n/);
  process.kill(-groupOf(Number(fs.readFileSync(path.join(dir(), 'pid'), 'utf8'))), 'SIGKILL');
  await killed;
  expect(fs.existsSync(path.join(worktree, '.git'))).toBe(true);
  await git('config', '--unset', 'filter.slow.smudge');
  expect(await start('s1')).toBe(worktree);
  expect(await status(worktree)).toBe('');

  fs.writeFileSync(path.join(worktree, 'unsaved'), '');
  fs.renameSync(root(), path.join(dir(), 'moved'));
  fs.cpSync(path.join(dir(), 'moved'), root(), { recursive: true });
  fs.rmSync(path.join(root(), '.git/worktrees'), { recursive: true });
  await expect(start('s1')).rejects.toMatchObject({
    code: 'GIT_WORKTREE',
    message: `Worktree already exists at ${worktree}`,
  });
  expect(fs.existsSync(path.join(worktree, 'unsaved'))).toBe(true);
});

it('leaves no worktree behind if a hook fails, and adds submodules if it can', async () => {
  vi.stubEnv('GIT_ALLOW_PROTOCOL', 'file');
  const part = path.join(dir(), 'part');
  await git('clone', '--quiet', root(), part);
  await git('submodule', '--quiet', 'add', part, 'part');
  await commit('part');
  expect(fs.existsSync(path.join(await start('s1'), 'part/src/a.txt'))).toBe(true);
  fs.renameSync(part, `${part}-gone`);
  fs.rmSync(path.join(root(), '.git/modules'), { recursive: true });
  expect(fs.readdirSync(path.join(await start('s2'), 'part'))).toEqual([]);
  for (const id of ['s1', 's2']) await remove(id);
  expect(fs.existsSync(worktreesRoot()) && fs.readdirSync(worktreesRoot())).toEqual([]);

  const hook = write('.git/hooks/post-checkout', '#!/bin/sh\necho no tool >&2; exit 3\n', 0o755);
  await expect(start('s3')).rejects.toThrow('no tool');
  expect([fs.readdirSync(worktreesRoot()), await registered()]).toEqual([[], 0]);
  fs.rmSync(hook);
  await start('s3');
});

it('never takes back the version of a submodule, and leaves out what the user has left out', async () => {
  // By default, git refuses to clone submodules from local folders.
  await git('config', '--global', 'protocol.ext.allow', 'always');
  const names = ['local', 'lost', 'shared', 'unreachable', 'unused'];
  for (const name of names) {
    const remote = path.join(dir(), name);
    await git('clone', '--quiet', root(), remote);
    await git('submodule', '--quiet', 'add', `ext::git %s ${remote}`, name);
  }
  write('local/src/a.txt', 'not pushed\n');
  await at(path.join(root(), 'local'), 'commit', '--quiet', '--all', '--message=not pushed');
  await commit('submodules');
  // A colleague has recorded a commit without pushing it.
  await git('update-index', '--cacheinfo', `160000,${'1'.repeat(40)},lost`);
  await git('commit', '--quiet', '--message=lost');
  await git('submodule', '--quiet', 'deinit', 'unused');
  fs.rmSync(path.join(dir(), 'unreachable'), { recursive: true });

  const worktree = await start('s1');
  const files = names.map((name) => path.join(worktree, name, 'src/a.txt'));
  const texts = files.map((file) => (fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''));
  expect(texts).toEqual(['not pushed\n', '', 'one\n', '', '']);
  expect(await inspectWorktree(new GitService(), worktree)).toBeNull();

  // Without `--recurse-submodules`, git clones none.
  await git('submodule', '--quiet', 'deinit', '--all', '--force');
  expect(fs.existsSync(path.join(await start('s2'), 'shared/src/a.txt'))).toBe(true);
});

it('separates the worktrees of repositories whose folders have the same name, because the user may trust only one', () => {
  const service = serviceIn(worktreesRoot());
  expect(service.worktreeAnchorFor('/work/app')).not.toBe(service.worktreeAnchorFor('/downloads/app'));
});

it('deletes read-only folders, but changes no permissions outside the worktree', async () => {
  const [kept, worktree] = [path.join(dir(), 'kept'), await start('s1')];
  fs.mkdirSync(kept);
  fs.writeFileSync(path.join(kept, 'file'), '', { mode: 0o400 });
  fs.symlinkSync(kept, path.join(worktree, 'link'));
  const cache = path.join(worktree, 'cache/module');
  fs.mkdirSync(cache, { recursive: true });
  fs.linkSync(path.join(kept, 'file'), path.join(cache, 'file'));
  const readOnly = [kept, cache, path.dirname(cache)];
  for (const folder of readOnly) fs.chmodSync(folder, 0o500);
  // Git doesn't delete a worktree without this file.
  fs.rmSync(path.join(worktree, '.git'));
  await remove('s1');
  expect(fs.existsSync(anchor())).toBe(false);
  expect([kept, path.join(kept, 'file')].map((file) => fs.statSync(file).mode & 0o777)).toEqual([0o500, 0o400]);
  fs.chmodSync(kept, 0o700);
});

it('deletes nothing except worktrees, and follows no links', async () => {
  write('node_modules/file', 'kept');
  const foreign = path.join(dir(), 'foreign');
  await git('worktree', 'add', '--quiet', '--detach', path.join(foreign, 's1'));
  fs.mkdirSync(worktreesRoot());
  fs.symlinkSync(foreign, anchor());
  await remove('s1');
  fs.rmSync(anchor());
  fs.mkdirSync(anchor());
  fs.symlinkSync(path.join(foreign, 's1'), path.join(anchor(), 's1'));
  await remove('s1');
  for (const id of ['', '.', '..', '../..', '../../foreign/s1']) await remove(id);
  expect(fs.existsSync(path.join(foreign, 's1/src/a.txt'))).toBe(true);
  expect(fs.readdirSync(worktreesRoot())).toEqual([]);

  // A worktree that the user has created, on a disk that is currently missing.
  fs.renameSync(foreign, `${foreign}-away`);
  for (const older of ['s2/repo', 'repo/s2'])
    await git('worktree', 'add', '--quiet', '--detach', path.join(worktreesRoot(), older));
  await start('s2');
  fs.rmSync(path.join(anchor(), 's2'), { recursive: true });
  await start('s2');
  await start('s3');
  await remove('s2');
  fs.renameSync(root(), path.join(dir(), 'moved'));
  await remove('s3');
  expect(fs.readdirSync(worktreesRoot())).toEqual([]);
  fs.renameSync(path.join(dir(), 'moved'), root());
  await remove('s3');
  expect(await registered()).toBe(1);
  expect(fs.readFileSync(path.join(root(), 'node_modules/file'), 'utf8')).toBe('kept');
  expect(fs.readFileSync(path.join(root(), '.git/info/exclude'), 'utf8')).not.toContain('managed');
});

/** Returns the process group: git runs in its own. */
const groupOf = (pid: number) =>
  Number(
    fs
      .readFileSync(`/proc/${pid}/stat`, 'utf8')
      .replace(/^.*\) /, '')
      .split(' ')[2],
  );
