// Checks the page's requests about sessions, projects and attached files with the complete main process.
import fs from 'node:fs/promises';
import path from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { RecordKeeper } from '@/main/sessions/recordKeeper';
import type { FileAttachment } from '@/shared/types/attachment';
import { isFileReference } from '@/shared/utils/attachments';
import { type MainProcess, startMainProcess } from '@/test/support/mainProcess';
import { useTempDir } from '@/test/support/tempDir';

const dir = useTempDir();
let main: MainProcess;

beforeEach(async () => {
  main = await startMainProcess(dir());
});
afterEach(() => {
  vi.restoreAllMocks();
  return main.stop();
});

const exists = (file: string) =>
  fs.access(file).then(
    () => true,
    () => false,
  );

async function projectSession(title: string, name = 'Parser'): Promise<string> {
  const folderPath = path.join(dir(), name);
  await fs.mkdir(folderPath, { recursive: true });
  const { id: projectId } = await main.ask('createProject', { name, folderPath });
  const session = await main.ask('createAndOpenSession', { projectId, title, scope: 'code', isWorktree: false });
  expect(session).toMatchObject({ projectId, title, scope: 'code', cwd: folderPath, codeMode: 'chat' });
  return session.id;
}

describe('deleting', () => {
  it('removes a session with everything that belongs to it, and shows the next tab', async () => {
    const [first, second] = [await projectSession('One'), await projectSession('Two')];
    const panels = { instances: [], activeTabId: '' };
    await main.ask('setUiState', 'codeWorkPanelTabs', { [first]: panels, [second]: panels });
    const dropToken = vi.spyOn(main.root.tavrinMcp, 'dropSession');
    const from = main.events.length;
    await main.ask('deleteSessionTab', second);
    // The page must be told about the next session before the deleted one disappears from the lists. Otherwise, it
    // would show the composer.
    const reported = () =>
      main.events.slice(from).flatMap((event) => {
        if (event.type === 'sessionMetasChanged') return `${event.sessions.length} listed`;
        return event.type === 'tabState' && event.activeSessionId === first ? 'next tab' : [];
      });
    await expect.poll(reported).toContain('1 listed');
    expect(reported()[0]).toBe('next tab');
    expect((await main.ask('getUiState')).codeWorkPanelTabs).toEqual({ [first]: panels });

    const artifacts = path.join(dir(), 'data', 'artifacts', 'parser', first);
    await fs.mkdir(path.join(artifacts, 'cache/module'), { recursive: true });
    // Some tools do this to their caches.
    await fs.chmod(path.join(artifacts, 'cache'), 0o500);
    await main.ask('deleteSession', '', first);
    expect(await main.ask('listSessions', 'parser')).toHaveLength(1);
    await main.ask('deleteSession', 'parser', first);
    expect(await main.ask('listSessionsMeta')).toEqual([]);
    expect([await exists(artifacts), await exists(main.root.sessionStore.filePath(first))]).toEqual([false, false]);
    expect(dropToken.mock.calls).toEqual([[second], [first]]);
  });

  it('empties the archive of one project and mode, and reports a failure', async () => {
    const [kept, archived] = [await projectSession('Kept'), await projectSession('Archived')];
    await main.ask('updateSession', 'parser', archived, { archived: true });
    expect(await main.ask('clearArchivedSessions', 'parser', 'chat')).toEqual({ deletedCount: 0 });
    vi.spyOn(main.root.sessionStore, 'delete').mockRejectedValueOnce(new Error('read-only disk'));
    await expect(main.ask('clearArchivedSessions', 'parser')).rejects.toThrow('could not be deleted');
    expect(await main.ask('clearArchivedSessions', 'parser', 'code')).toEqual({ deletedCount: 1 });
    expect(await main.ask('listSessions', 'parser')).toMatchObject([{ id: kept }]);
    expect(main.root.sessionManager.activeSessionIdForScope('code')).toBe(kept);
  });

  it('keeps a session that the user takes out of the archive while others are deleted', async () => {
    for (let count = 0; count < 9; count++)
      await main.ask('updateSession', 'parser', await projectSession(`Session ${count}`), { archived: true });
    const { sessionManager, sessionStore } = main.root;
    const { id: last } = sessionStore.listProjectSessionMetas('parser').at(-1)!;
    const deleteTab = sessionManager.deleteSessionTab.bind(sessionManager);
    vi.spyOn(sessionManager, 'deleteSessionTab').mockImplementationOnce(async (id) => {
      await main.ask('updateSession', 'parser', last, { archived: false });
      return deleteTab(id);
    });
    expect(await main.ask('clearArchivedSessions', 'parser')).toEqual({ deletedCount: 8 });
    expect(await main.ask('listSessions', 'parser')).toMatchObject([{ id: last, archived: false }]);
  });

  it('removes a session whose file is damaged', async () => {
    const id = await projectSession('Damaged');
    await fs.truncate(main.root.sessionStore.filePath(id), 700);
    await main.ask('deleteSession', 'parser', id);
    expect(await main.ask('listSessionsMeta')).toEqual([]);
  });

  it('keeps a project and its session when the session cannot be deleted', async () => {
    const id = await projectSession('Stuck');
    const refuse = vi.spyOn(main.root.sessionStore, 'delete').mockRejectedValue(new Error('read-only disk'));
    await expect(main.ask('deleteSession', 'parser', id)).rejects.toThrow('could not be deleted');
    await expect(main.ask('deleteProject', 'parser')).rejects.toThrow(`Failed to delete session ${id}`);
    expect(await main.ask('listProjects')).toMatchObject([{ id: 'parser' }]);
    expect(main.root.sessionManager.tabsForScope('code')).toEqual([id]);
    refuse.mockRestore();
    await main.ask('deleteProject', 'parser');
    expect([await main.ask('listProjects'), await main.ask('listSessionsMeta')]).toEqual([[], []]);
  });
});

it('does not show a session as working if its turn ended while it was archived', async () => {
  const id = await projectSession('Archived');
  const status = () => main.root.sessionStore.findMetaSync(id)?.status;
  await main.root.sessionStatusPolicy.sendAccepted(id);
  await main.ask('updateSession', 'parser', id, { archived: true });
  await main.root.sessionStatusPolicy.turnCompleted(id);
  expect(status()).toBe('in-progress');
  await main.ask('updateSession', 'parser', id, { archived: false });
  await expect.poll(status).toBe('review');
});

describe('while a conversation is still loading', () => {
  let slow: string, left: string, middle: string, right: string;
  let clicks: Promise<unknown>[];
  let release: () => void;

  beforeEach(async () => {
    const create = async (title: string) => {
      const id = await projectSession(title);
      // The tab bar shows the newest session first.
      await setTimeout(2);
      return id;
    };
    [right, middle, left, slow] = [
      await create('Right'),
      await create('Middle'),
      await create('Left'),
      await create('Slow'),
    ];
    const { sessionManager } = main.root;
    const open = sessionManager.openSession.bind(sessionManager);
    const released = new Promise<void>((resolve) => (release = resolve));
    vi.spyOn(sessionManager, 'openSession').mockImplementationOnce((...args) => released.then(() => open(...args)));
    clicks = [main.ask('openSession', slow)];
  });

  /**
   * Performs the user's actions while the first conversation is still loading, with a pause after each, and then lets
   * the loading finish.
   */
  async function perform(...acts: (() => Promise<unknown>)[]): Promise<void> {
    for (const act of acts) {
      clicks.push(act());
      await setTimeout(30);
    }
    release();
    await Promise.all(clicks);
  }

  const active = () => main.root.sessionManager.activeSessionIdForScope('code');

  it.each([
    ['from the tab bar', (id: string) => main.ask('deleteSessionTab', id)],
    ['from its project', (id: string) => main.ask('deleteSession', 'parser', id)],
  ])('a session that was clicked and then deleted %s does not come back empty', async (_name, remove) => {
    await perform(
      () => main.ask('openSession', middle),
      () => remove(middle),
    );
    expect((await main.ask('listSessionsMeta')).map(({ title }) => title).sort()).toEqual(['Left', 'Right', 'Slow']);
  });

  it('a tab that was clicked and then closed stays closed', async () => {
    await perform(
      () => main.ask('openSession', middle),
      () => main.ask('closeTab', middle),
    );
    expect(main.root.sessionManager.tabsForScope('code')).toEqual([right, left, slow]);
    expect(active()).toBe(right);
  });

  it('closing that conversation does not override the next click', async () => {
    await perform(
      () => main.ask('openSession', right),
      () => main.ask('closeTab', slow),
    );
    expect(active()).toBe(right);
  });
});

it('lets the page set only the fields of a session that it may change', async () => {
  const mode = 'everything' as 'yolo';
  const input = { projectId: 'shop', title: 'Fix', scope: 'design', isWorktree: false, permissionMode: mode } as const;
  const { id, acpSessionId, permissionMode } = await main.ask('createSession', input);
  expect(permissionMode).toBe('default');
  const patch = { id: null, acpSessionId: null, pinned: true };
  expect(await main.ask('updateSession', 'shop', id, patch)).toMatchObject({ id, pinned: true });
  expect(main.root.sessionStore.findMetaSync(id)?.acpSessionId).toBe(acpSessionId);
  const forbidden = { status: 'closed' } as object;
  await expect(main.ask('updateSession', 'shop', id, forbidden)).rejects.toThrow('status');
  expect(main.root.sessionStore.findMetaSync(id)?.status).toBe('backlog');
});

it('reports when a title or a queue could not be stored', async () => {
  const id = await projectSession('Full disk');
  vi.spyOn(RecordKeeper.prototype, 'writeSessionFile').mockRejectedValue(new Error('no space left'));
  await expect(main.ask('renameSession', id, 'New')).rejects.toThrow('could not be saved');
  await expect(main.ask('updateQueuedMessages', id, [])).rejects.toThrow('could not be saved');
  await expect(main.ask('updateQueuedMessages', 'deleted', [])).resolves.toBeUndefined();
});

it('uses no local file for a remote session, even if its folder has the same path in its workspace', async () => {
  const cwd = path.join(dir(), 'Parser');
  const local = await projectSession('Here');
  const { id: remote } = await main.ask('createAndOpenSession', {
    projectId: 'parser',
    title: 'There',
    scope: 'code',
    isWorktree: true,
    environment: { kind: 'remote', workspaceId: 'ws-1' },
  });
  const log = path.join(dir(), '.config/vexel/harness/sessions', encodeCwdDir(cwd), '2026_acp-1.jsonl');
  await fs.mkdir(path.dirname(log), { recursive: true });
  await fs.writeFile(log, '{"type":"session","id":"acp-1"}\n');
  const place = { cwd, acpSessionId: 'acp-1' };
  await main.root.sessionStore.update(local, place);
  expect(String(await main.ask('readHarnessSessionJsonl', local))).toContain('acp-1');
  await main.root.sessionStore.update(local, { acpSessionId: 'another' });

  await main.root.sessionStore.update(remote, place);
  expect(await main.ask('readHarnessSessionJsonl', remote)).toBeNull();
  expect(await main.root.resolveSessionRoot(remote)).toBeUndefined();
  await main.ask('renameSession', remote, 'Over there');
  expect(await fs.readFile(log, 'utf8')).not.toContain('Over there');
  expect(await main.root.sessionStore.get(remote)).toMatchObject({ title: 'Over there', isTitleUnsent: true });
});

it("reads only the agent's own logs as transcripts of subagents", async () => {
  const logs = path.join(dir(), '.config/vexel/harness/sessions');
  await fs.mkdir(logs, { recursive: true });
  const line = {
    type: 'message',
    timestamp: '2026-01-01T00:00:00Z',
    message: { role: 'user', content: [{ type: 'text', text: 'Find it' }] },
  };
  await fs.writeFile(path.join(logs, 'child.JSONL'), `${JSON.stringify(line)}\n`);
  await fs.writeFile(path.join(dir(), 'other.jsonl'), `${JSON.stringify(line)}\n`);
  await fs.symlink(path.join(dir(), 'other.jsonl'), path.join(logs, 'link.jsonl'));
  expect(await main.ask('readSubagentTranscript', path.join(logs, 'child.JSONL'))).toMatchObject([
    { type: 'user', content: 'Find it' },
  ]);
  for (const name of ['link.jsonl', '../../../../../other.jsonl', 'none.jsonl']) {
    expect(await main.ask('readSubagentTranscript', `${logs}/${name}`)).toBeNull();
    expect(await main.ask('subagentTranscriptVersion', `${logs}/${name}`)).toBeNull();
  }
  const version = () => main.ask('subagentTranscriptVersion', path.join(logs, 'child.JSONL'));
  const before = await version();
  expect(await version()).toBe(before);
  await fs.appendFile(path.join(logs, 'child.JSONL'), '\n');
  expect(await version()).not.toBe(before);
});

it('returns the type of the file at a path, and its path relative to the session', async () => {
  await fs.writeFile(path.join(dir(), 'notes.md'), '# Notes');
  expect(await main.ask('probePath', '~/notes.md', dir())).toEqual({
    kind: 'file',
    mimeType: 'text/markdown',
    cwdRelative: 'notes.md',
  });
  expect(await main.ask('probePath', '~/notes.md', path.dirname(dir()))).toMatchObject({
    kind: 'file',
    cwdRelative: null,
  });
  expect(await main.ask('probePath', '/nowhere/at/all')).toEqual({ kind: null, mimeType: null, cwdRelative: null });
  await expect(main.ask('probePath', 'notes.md')).rejects.toThrow('path must be absolute');
});

describe('attaching a file', () => {
  const png = Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  );
  let sessionId: string;
  let workspace: string;

  beforeEach(async () => {
    sessionId = await projectSession('Attach');
    workspace = path.join(dir(), 'Parser');
  });

  async function attach(file: string, content: string | Uint8Array, ...lines: number[]): Promise<FileAttachment> {
    await fs.writeFile(file, content);
    return main.ask('readFileForAttachment', sessionId, file, ...lines);
  }

  it('includes short text in the message and refers to files that the agent can read itself', async () => {
    const file = path.join(workspace, 'log.txt');
    expect(await attach(file, 'short')).toEqual({ path: file, content: 'short' });
    const late = await attach(file, Buffer.from(`${'x'.repeat(9000)} 12 \x80`, 'latin1'));
    expect(late.content).toMatch(/x 12 €$/);
    expect((await attach(file, `${'x'.repeat(8191)}é`)).content).toMatch(/xé$/);
    expect(await attach(file, 'a\nb\nc\nd'.padEnd(500_000, '\n'), 2, 3)).toEqual({
      path: file,
      startLine: 2,
      endLine: 3,
      content: 'b\nc',
    });
    expect(await attach(file, 'ü'.repeat(64_000))).toEqual({
      path: file,
      mimeType: 'text/plain',
      name: 'log.txt',
      size: 128_000,
    });
    // The first 192,000 bytes contain one character less than the limit.
    expect(await attach(file, `\uFEFF${'漢'.repeat(70_000)}`)).toMatchObject({ size: 210_003 });
    expect(await attach(path.join(workspace, 'dot'), png)).toMatchObject({ mimeType: 'image/png', size: png.length });
  });

  it('reports why a folder or a missing file cannot be attached', async () => {
    await expect(main.ask('readFileForAttachment', sessionId, workspace)).rejects.toThrow("It's a folder.");
    const gone = path.join(workspace, 'gone.ts');
    await expect(main.ask('readFileForAttachment', sessionId, gone)).rejects.toThrow('The file no longer exists.');
  });

  it('accepts only content for a remote session, because its agent cannot read local files', async () => {
    const environment = { kind: 'remote', workspaceId: 'ws-1' } as const;
    await main.root.sessionStore.update(sessionId, { environment });
    const file = path.join(workspace, 'report');
    expect(await attach(file, 'short')).toEqual({ path: file, content: 'short' });
    for (const content of ['x'.repeat(64_000), Buffer.from('%PDF-1.7\0')])
      await expect(attach(file, content)).rejects.toThrow('The agent runs on another machine');
  });

  it('copies files from other folders, even if a link points to them', async () => {
    const outside = path.join(dir(), 'outside.log');
    const copy = await attach(outside, 'x'.repeat(300_000));
    expect(copy).toMatchObject({ path: outside, mimeType: 'text/plain', name: 'outside.log', size: 300_000 });
    expect(await fs.readFile(main.root.attachmentBlobStore.blobPath(copy.blobId!), 'utf8')).toHaveLength(300_000);
    await fs.symlink(outside, path.join(workspace, 'link.log'));
    const linked = await main.ask('readFileForAttachment', sessionId, path.join(workspace, 'link.log'));
    expect(linked.blobId).toBe(copy.blobId);
    // Only the selected lines are copied, so this is the same copy again.
    const excerpt = await attach(outside, `Before\n${'x'.repeat(300_000)}\nAfter`, 2, 2);
    expect(excerpt).toEqual({ ...copy, startLine: 2, endLine: 2 });
  });

  it('takes the type of an image from its content, and lets the agent open a HEIC photo itself', async () => {
    const photo = path.join(dir(), 'photo.jpg');
    await fs.writeFile(photo, png);
    expect(await main.ask('readImageForAttachment', sessionId, photo)).toMatchObject({ mimeType: 'image/png' });
    expect(await main.ask('stageImageAttachment', png, 'photo.jpg')).toMatchObject({ mimeType: 'image/png' });
    await fs.writeFile(photo, '\0\0\0\x18ftypheic\0\0\0\0mif1heic');
    const heic = await main.ask('readImageForAttachment', sessionId, photo);
    expect(heic).toMatchObject({ path: photo, name: 'photo.jpg', mimeType: 'image/heic' });
    expect(isFileReference(heic)).toBe(true);
  });

  it('stages pasted bytes', async () => {
    const unknown = Buffer.from([1, 0, 255]);
    expect(await main.ask('stageImageAttachment', unknown, 'photo.JPG')).toMatchObject({ mimeType: 'image/jpeg' });
    expect(await main.ask('stageImageAttachment', unknown, 'paste', 'text/html')).toMatchObject({
      mimeType: 'image/png',
    });
    expect(await main.ask('stageFileAttachment', Buffer.from('text'), 'a.txt')).toEqual({
      path: 'a.txt',
      content: 'text',
    });
    expect(await main.ask('stageFileAttachment', Buffer.from([1, 0, 255]), 'a.bin')).toMatchObject({
      name: 'a.bin',
      mimeType: 'application/octet-stream',
      size: 3,
    });
    await expect(main.ask('stageFileAttachment', new Uint8Array(), 'a.txt')).rejects.toThrow('bytes: empty file bytes');
    await expect(main.ask('stageImageAttachment', new Uint8Array(25 * 1024 * 1024 + 1), 'a.png')).rejects.toThrow(
      '25 MB',
    );
  });
});
