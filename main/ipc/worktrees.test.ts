// Checks sessions in worktrees through the page's operations: what they create and leave behind in the user's folders.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { WorktreeDirt } from '@/shared/types/git';
import { gateIn } from '@/test/doubles/harness/gate';
import { useGitRepository } from '@/test/support/gitRepository';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { isRunning } from '@/test/support/processes';

const { dir, root, git, write, commit } = useGitRepository();
let main: MainProcess;

beforeEach(async () => {
  write('a.txt', 'one');
  await commit('One');
  main = await startMainProcess(dir());
  await main.ask('createProject', { name: 'Shop', folderPath: root() });
});
afterEach(() => main.stop());

const create = (title: string, fields: { isWorktree?: boolean; baseRef?: string } = {}) =>
  main.ask('createAndOpenSession', {
    projectId: 'shop',
    title,
    firstPrompt: title,
    scope: 'code',
    isWorktree: true,
    baseRef: 'main',
    ...fields,
  });
/** Returns the folders of the worktrees, and checks that git and the disk agree on them. */
const worktrees = async () => {
  const anchor = main.root.worktreeService.worktreeAnchorFor(root());
  const known = [...(await git('worktree', 'list', '--porcelain')).matchAll(/^worktree (.*)$/gm)].slice(1);
  const onDisk = fs.existsSync(anchor) ? fs.readdirSync(anchor) : [];
  expect(known.map(([, folder]) => path.basename(folder!)).sort()).toEqual(onDisk.sort());
  return onDisk;
};
const titles = async () => (await main.ask('listSessionsMeta')).map(({ title }) => title).sort();

describe('deleting', () => {
  it('deletes the worktree too, unless the user keeps it or the session stays', async () => {
    const [kept, stuck, tab, last] = [
      await create('Kept'),
      await create('Stuck'),
      await create('Tab'),
      await create('L'),
    ];
    const plain = await create('Plain', { isWorktree: false });
    expect([kept.cwd, plain.cwd]).toEqual([main.root.worktreeService.worktreePathFor(kept.id, root()), root()]);

    const refuse = vi.spyOn(main.root.sessionStore, 'delete').mockRejectedValue(new Error('read-only disk'));
    await expect(main.ask('deleteSession', 'shop', stuck.id)).rejects.toThrow('could not be deleted');
    refuse.mockRestore();
    await main.ask('deleteSession', 'shop', kept.id, { deleteWorktree: false });
    await main.ask('deleteSession', 'shop', plain.id);
    const leave = vi.spyOn(main.root.acpHandler, 'disposeDiscoverySession');
    await main.ask('deleteSessionTab', tab.id);
    expect(leave).toHaveBeenCalledExactlyOnceWith(tab.cwd);
    expect(await worktrees()).toEqual([kept.id, stuck.id, last.id].sort());
    await main.ask('deleteProject', 'shop');
    expect([await worktrees(), await titles()]).toEqual([[kept.id], []]);
    expect(fs.readFileSync(path.join(root(), 'a.txt'), 'utf8')).toBe('one');
  });

  it('ends a server that the agent has left running in the worktree', async () => {
    const { id, cwd } = await create('Server');
    const command = 'while sleep 0.1; do mkdir -p "$PWD/cache"; done & echo $!';
    const terminal = main.root.terminalManager.create(command, { cwd: cwd!, sessionId: id });
    await expect.poll(() => main.root.terminalManager.get(terminal)?.exitCode).toBe(0);
    const server = Number(main.root.terminalManager.get(terminal)!.output);
    main.root.terminalManager.release(terminal);
    expect(isRunning(server)).toBe(true);
    await main.ask('deleteSession', 'shop', id);
    expect([isRunning(server), await worktrees()]).toEqual([false, []]);
  });

  it('names the folder of a worktree that could not be deleted, because nothing else shows it any more', async () => {
    const [stuck, gone] = [await create('Stuck'), await create('Gone')];
    await main.ask('deleteSession', 'shop', gone.id);
    vi.spyOn(main.root.worktreeService, 'deleteWorktree').mockResolvedValue();
    await main.ask('deleteSession', 'shop', stuck.id);
    const notices = main.events.filter(({ type }) => type === 'notify');
    expect(notices).toEqual([{ type: 'notify', level: 'warn', message: expect.stringContaining(stuck.cwd!) }]);
  });

  it('follows the choice for each session of an archive', async () => {
    const [kept, gone] = [await create('Kept'), await create('Gone')];
    for (const { id } of [kept, gone]) await main.ask('updateSession', 'shop', id, { archived: true });
    const choice = { deleteWorktrees: true, deleteWorktreesById: { [kept.id]: false } };
    expect(await main.ask('clearArchivedSessions', 'shop', 'code', choice)).toEqual({ deletedCount: 2 });
    expect(await worktrees()).toEqual([kept.id]);
  });

  it('loses nothing of an unchanged worktree, even if the commit that it started from has been amended', async () => {
    const { id } = await create('Fresh');
    await git('commit', '--quiet', '--amend', '--message', 'Amended');
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([]);
  });

  it('reports work in a submodule, because its repository is deleted with the worktree', async () => {
    vi.stubEnv('GIT_ALLOW_PROTOCOL', 'file');
    const part = path.join(dir(), 'part');
    await git('clone', '--quiet', root(), part);
    await git('submodule', '--quiet', 'add', part, 'part');
    await git('config', '--file', '.gitmodules', 'submodule.part.ignore', 'dirty');
    await git('add', '.gitmodules');
    await git('commit', '--quiet', '--message', 'Part');
    const { id, cwd } = await create('Submodule');
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([]);
    const inPart = (...args: string[]) => git('-C', path.join(cwd!, 'part'), ...args);
    await inPart('switch', '--quiet', '--create', 'mine');
    await inPart('commit', '--quiet', '--allow-empty', '--message', 'Mine');
    await git('-C', cwd!, 'commit', '--quiet', '--all', '--message', 'Mine');
    await git('-C', cwd!, 'branch', 'pushed');
    const lost = { sessionId: id, dirtyFiles: 0, unpushedCommits: 1, hasUpstream: true };
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([lost]);
    fs.writeFileSync(path.join(cwd!, 'part', 'new.txt'), '');
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([{ ...lost, dirtyFiles: 1 }]);
  });

  it('reports a repository that the agent has created and committed in the worktree', async () => {
    const { id, cwd } = await create('Service');
    const inService = (...args: string[]) => git('-C', path.join(cwd!, 'service'), ...args);
    await git('init', '--quiet', path.join(cwd!, 'service'));
    await inService('commit', '--quiet', '--allow-empty', '--message', 'The only copy');
    await git('-C', cwd!, 'add', '.');
    await git('-C', cwd!, 'commit', '--quiet', '--message', 'Mine');
    await git('-C', cwd!, 'branch', 'mine');
    const unknown = { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([{ sessionId: id, ...unknown }]);
    fs.writeFileSync(path.join(cwd!, 'new.txt'), '');
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([{ sessionId: id, ...unknown, dirtyFiles: 1 }]);
  });

  it("reports a repository that the agent has created in the worktree's place", async () => {
    const { id, cwd } = await create('Afresh');
    fs.rmSync(path.join(cwd!, '.git'));
    await git('init', '--quiet', cwd!);
    await git('-C', cwd!, 'add', '.');
    await git('-C', cwd!, 'commit', '--quiet', '--message', 'Mine');
    const unknown = { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
    expect(await main.ask('checkDirtyWorktrees', [id])).toEqual([{ sessionId: id, ...unknown }]);
  });

  it('can report beforehand which work would be lost', async () => {
    const names = [
      'Fresh',
      'Changed',
      'Pushed',
      'Ahead',
      'Gone',
      'Loose',
      'Left',
      'Switched',
      'Orphaned',
      'Deleted',
      'Rebasing',
    ];
    const sessions = await Promise.all(names.map((name) => create(name)));
    const [, changed, pushed, ahead, gone, loose, left, switched, orphaned, deleted, rebasing] = sessions.map(
      ({ cwd }) => cwd!,
    );
    fs.writeFileSync(path.join(changed!, 'a.txt'), 'two');
    fs.mkdirSync(path.join(changed!, 'new'));
    for (const name of ['b', 'c']) fs.writeFileSync(path.join(changed!, 'new', name), '');
    await git('-C', pushed!, 'checkout', '--quiet', '-b', 'pushed', '--track', 'main');
    await git('-C', ahead!, 'checkout', '--quiet', '-b', 'ahead', '--track', 'main');
    await git('-C', ahead!, 'commit', '--quiet', '--allow-empty', '--message', 'Mine');
    // The first version of the commit isn't lost, but replaced.
    for (const ref of ['HEAD~', 'ahead']) await git('-C', ahead!, 'checkout', '--quiet', ref);
    await git('-C', ahead!, 'commit', '--quiet', '--allow-empty', '--amend', '--message', 'Better');
    fs.rmSync(gone!, { recursive: true });
    await git('-C', deleted!, 'checkout', '--quiet', '-b', 'deleted');
    for (const cwd of [loose!, left!, switched!, orphaned!, deleted!, rebasing!]) {
      for (const title of ['First', 'Second'])
        await git('-C', cwd, 'commit', '--quiet', '--allow-empty', '--message', title);
    }
    await git('-C', left!, 'checkout', '--quiet', 'HEAD~2');
    await git('-C', switched!, 'checkout', '--quiet', '-b', 'switched', '--track', 'main');
    await git('-C', orphaned!, 'switch', '--quiet', '--orphan', 'pages');
    await git('-C', orphaned!, 'commit', '--quiet', '--allow-empty', '--message', 'Pages');
    await git('-C', orphaned!, 'branch', '--quiet', '--set-upstream-to', 'main');
    await git('-C', deleted!, 'checkout', '--quiet', 'HEAD~2');
    await git('branch', '--quiet', '--delete', '--force', 'deleted');
    // Stops after the first commit, because the command fails.
    await expect(git('-C', rebasing!, 'rebase', '--exec', 'false', 'main')).rejects.toThrow('false');

    const ask = async () => {
      const found = await main.ask('checkDirtyWorktrees', [...sessions.map(({ id }) => id), 'unknown']);
      const nameOf = ({ sessionId }: WorktreeDirt) => names[sessions.findIndex(({ id }) => id === sessionId)];
      return Object.fromEntries(
        found.map((dirt) => [nameOf(dirt), [dirt.dirtyFiles, dirt.unpushedCommits, dirt.hasUpstream]]),
      );
    };
    const unknown = [0, 0, false];
    const commits = (count: number) => [0, count, true];
    expect(await ask()).toEqual({
      Changed: [3, 0, true],
      Loose: commits(2),
      Left: commits(2),
      Switched: commits(2),
      Orphaned: commits(2),
      Deleted: commits(2),
      Rebasing: commits(2),
    });
    fs.renameSync(root(), `${root()}-moved`);
    const existing = names.filter((name) => name !== 'Gone');
    expect(await ask()).toEqual(Object.fromEntries(existing.map((name) => [name, unknown])));
    fs.renameSync(`${root()}-moved`, root());
  });

  it('leaves the worktree of a remote session to its workspace, and ignores a local folder with the same path', async () => {
    const environment = { kind: 'remote', workspaceId: 'harbour' } as const;
    const remote = async (title: string, isWorktree: boolean) => {
      const input = { projectId: 'shop', title, scope: 'code', environment, isWorktree: false } as const;
      const { id } = await main.ask('createSession', input);
      await main.root.sessionStore.update(id, { cwd: root(), isWorktree });
      return id;
    };
    const [gone, kept, plain] = [await remote('Gone', true), await remote('Kept', true), await remote('Plain', false)];
    write('unsaved.txt', 'here');
    const unknown = { dirtyFiles: 0, unpushedCommits: 0, hasUpstream: false };
    expect(await main.ask('checkDirtyWorktrees', [gone, plain])).toEqual([{ sessionId: gone, ...unknown }]);

    const clean = vi.spyOn(main.root.remoteWorktreeCleanup, 'delete').mockReturnValue();
    await main.ask('deleteSession', 'shop', kept, { deleteWorktree: false });
    await main.ask('deleteSession', 'shop', plain);
    await main.ask('deleteSession', 'shop', gone);
    const request = { appSessionId: gone, workspaceId: 'harbour', projectId: 'shop', sessionCwd: root() };
    expect(clean).toHaveBeenCalledExactlyOnceWith(request);
  });
});

describe('while a worktree is being created', () => {
  let made: ReturnType<typeof create>;
  let release: () => void;

  beforeEach(async () => {
    const gate = gateIn(dir());
    const reached = path.join(dir(), 'reached');
    const hook = `#!/bin/sh\ntouch ${reached}\n${gate.command}\n[ ! -e ${dir()}/broken ]\n`;
    write('.git/hooks/post-checkout', hook, 0o755);
    made = create('Slow');
    made.catch(() => {});
    release = gate.open;
    await expect.poll(() => fs.existsSync(reached)).toBe(true);
  });
  afterEach(() => release());

  const active = () => main.root.sessionManager.activeSessionIdForScope('code');
  const slowId = async () => (await main.ask('listSessionsMeta')).find(({ title }) => title === 'Slow')!.id;

  it('another session that is opened in the meantime stays on the screen', async () => {
    const other = await create('Other', { isWorktree: false, baseRef: '' });
    expect(active()).toBe(other.id);
    release();
    expect(await made).toMatchObject({ isWorktree: true });
    expect(active()).toBe(other.id);
  });

  it.each([
    ['the session', async () => main.ask('deleteSession', 'shop', await slowId())],
    ['its project', () => main.ask('deleteProject', 'shop')],
  ])('%s can be deleted, and nothing is left', async (_name, remove) => {
    const removed = remove();
    await expect.poll(titles).toEqual([]);
    release();
    await removed;
    await expect(made).rejects.toThrow('deleted');
    expect([await worktrees(), await titles()]).toEqual([[], []]);
  });

  it('a failure leaves nothing behind', async () => {
    fs.writeFileSync(path.join(dir(), 'broken'), '');
    release();
    await expect(made).rejects.toMatchObject({ code: 'GIT_WORKTREE' });
    expect([await worktrees(), await titles()]).toEqual([[], []]);
  });

  it.each([
    ['happens after a reload', () => main.root.sessionSwitch.pageReplaced()],
    ['happens after the session was opened', async () => main.ask('openSession', await slowId())],
  ])('a failure that %s keeps the session, and the prompt can be sent there again', async (_name, prepare) => {
    await prepare();
    fs.writeFileSync(path.join(dir(), 'broken'), '');
    release();
    await expect(made).rejects.toMatchObject({ code: 'GIT_WORKTREE' });
    const id = await slowId();
    fs.rmSync(path.join(dir(), 'broken'));
    const context = { permissionMode: 'default', modelId: '', cwd: '', scope: 'code' } as const;
    expect(await main.ask('send', { text: 'Slow' }, context, id)).toBe('delivered');
    expect(await worktrees()).toEqual([id]);
  });
});

it('a session that could not start is deleted without git, because git may hang', async () => {
  const program = path.join(dir(), 'bin/git');
  fs.mkdirSync(path.dirname(program));
  fs.writeFileSync(program, '#!/bin/sh\necho "$*" >> "$0.log"\nexit 128\n', { mode: 0o755 });
  vi.stubEnv('PATH', `${path.dirname(program)}:${process.env.PATH}`);
  await expect(create('Refused')).rejects.toMatchObject({ code: 'GIT_WORKTREE' });
  expect(await titles()).toEqual([]);
  expect(fs.readFileSync(`${program}.log`, 'utf8')).not.toContain('worktree remove');
});

it('trusts a project together with the worktrees of its sessions', async () => {
  write('.vexel/mcp.json', '{}');
  expect(await main.ask('checkProjectTrust', { projectId: 'shop' })).toMatchObject({ trusted: false });
  expect(await main.ask('trustProject', { projectId: 'shop' })).toEqual({
    trusted: true,
    blocked: [],
    decisionSource: 'user',
  });
  const anchor = main.root.worktreeService.worktreeAnchorFor(root());
  expect(await main.root.acpHandler.getPathTrust(anchor)).toMatchObject({ decisionSource: 'user' });
  await expect(main.ask('trustProject', { projectId: 'none' })).rejects.toThrow(
    'Project not found or has no folderPath: none',
  );
});
