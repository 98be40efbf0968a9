// Calls the conversation's operations as the page does, with real files and test doubles for the services behind them.
import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { IpcResult } from '@/bridge/operations';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { SessionManager } from '@/main/orchestration/sessionManager';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { MAX_ATTACHMENT_CONTENT_CHARS } from '@/shared/types/attachment';
import type { Session } from '@/shared/types/session';
import type { Channels, ChannelSender } from '@/shell/contract';
import { useTempDir } from '@/test/support/tempDir';
import { messageHandlers } from './messageHandlers';
import { registerHandlers } from './registerHandler';
import type { IpcServices } from './services';

const dir = useTempDir();
let channels: Map<string, (sender: ChannelSender, payload: unknown) => unknown>;
let events: MainEvent[];
let store: SessionStore;
let services: IpcServices;

const registry = {
  handle: (channel: string, handler: (sender: ChannelSender, payload: unknown) => unknown) =>
    void channels.set(channel, handler),
} as unknown as Channels;

beforeEach(() => {
  channels = new Map();
  events = [];
  const projectStore = new ProjectStore(path.join(dir(), 'projects.json'));
  store = new SessionStore(path.join(dir(), 'sessions'), projectStore);
  const unsentPrompts = new UnsentPrompts(path.join(dir(), 'unsent.json'));
  services = {
    emit: (event: MainEvent) => events.push(event),
    host: {
      paths: { artifactsDir: () => path.join(dir(), 'artifacts') },
      fs: { exists: async (file: string) => existsSync(file) },
    },
    getDefaultCwd: () => dir(),
    sessionStore: store,
    projectStore,
    attachmentBlobStore: new AttachmentBlobStore(path.join(dir(), 'blobs')),
    sessionCwdResolver: { resolve: async () => ({ cwd: dir(), isWorktree: false }) },
    acpHandler: {
      resolveSessionStartDecision: async () => ({ kind: 'local', tracked: null }),
      getSessionState: () => null,
    },
    messageSender: { isBusy: () => false },
    sessionManager: new SessionManager(store, { get: () => undefined, set: async () => {} }, unsentPrompts),
    unsentPrompts,
    sessionSwitch: { enqueue: (task: () => unknown) => task(), pageCount: 0 },
  } as unknown as IpcServices;
});

async function call(channel: string, payload?: unknown): Promise<unknown> {
  registerHandlers(registry, messageHandlers(services));
  const result = (await channels.get(channel)!(
    { frameUrl: 'vexel://app/index.html' } as ChannelSender,
    payload,
  )) as IpcResult;
  return result.ok ? result.data : result.error.message;
}

describe('send', () => {
  const context = { permissionMode: 'default', modelId: '', cwd: '', scope: 'chat' };

  it('replaces attached text that is too long with a reference, to the original file if that still exists', async () => {
    const there = path.join(dir(), 'notes.txt');
    writeFileSync(there, 'short');
    const send = vi.fn(async () => 'delivered' as const);
    services.messageSender = { send } as never;
    const content = 'é'.repeat(MAX_ATTACHMENT_CONTENT_CHARS);
    const attachments = [there, '/gone/notes.txt'].map((file) => ({ path: file, startLine: 2, content }));
    expect(await call('send', { message: { text: 'Hi', attachments }, context, sessionId: 's' })).toBe('delivered');

    const size = 2 * content.length;
    const blobId = expect.stringMatching(/^[0-9a-f]{64}$/);
    const [message] = send.mock.calls[0] as unknown as [{ attachments: { path: string }[] }];
    expect(message.attachments).toEqual([
      { path: there, startLine: 2, mimeType: 'text/plain', name: 'notes.txt', blobId, size },
      {
        path: expect.stringContaining(path.join(dir(), 'blobs')),
        mimeType: 'text/plain',
        name: 'notes.txt',
        blobId,
        size,
      },
    ]);
  });

  it('chooses the folder of a session; that of a design session is always inside the artifacts folder', async () => {
    const resolved: string[] = [];
    services.messageSender = {
      send: async (
        _message: unknown,
        _context: unknown,
        id: string,
        resolveCwd: (session: Session) => Promise<string>,
      ) => {
        resolved.push(await resolveCwd((await store.get(id))!));
        return 'delivered';
      },
    } as never;
    const design = await store.createSession({ scope: 'design' });
    const code = await store.createSession({ scope: 'code' });
    await call('send', { message: { text: '' }, context: { ...context, projectId: '..' }, sessionId: design.id });
    await call('send', { message: { text: '' }, context, sessionId: code.id });
    expect(resolved).toEqual([path.join(dir(), 'artifacts', design.id), dir()]);
    expect(await store.get(design.id)).toMatchObject({ cwd: resolved[0], isWorktree: false });

    services.sessionCwdResolver.resolve = () => Promise.reject(new Error('no such branch'));
    const failing = await store.createSession({ scope: 'code' });
    expect(await call('send', { message: { text: '' }, context, sessionId: failing.id })).toBe('no such branch');
    expect(events).toEqual([
      { type: 'cwd', sessionId: design.id, scope: 'design', cwd: resolved[0] },
      { type: 'cwd', sessionId: code.id, scope: 'code', cwd: dir() },
      { type: 'notify', level: 'error', message: 'Could not resolve workspace: no such branch.' },
    ]);
  });
});

describe('newSession', () => {
  it('names the session after its draft and reports its folder', async () => {
    const { sessionId } = (await call('newSession', {
      draft: '\n Fix the loader \nsoon',
      scope: 'code',
      isWorktree: false,
    })) as { sessionId: string };
    expect(await store.get(sessionId)).toMatchObject({
      title: 'Fix the loader',
      firstPrompt: '\n Fix the loader \nsoon',
      cwd: dir(),
      environment: { kind: 'local' },
    });
    expect(events).toMatchObject([
      { type: 'cwd', sessionId, scope: 'code', cwd: dir() },
      { type: 'tabState', scope: 'code', tabs: [{ id: sessionId, cwd: dir() }], activeSessionId: sessionId },
    ]);
  });

  it('leaves nothing behind if no folder can be found for the session', async () => {
    services.sessionCwdResolver.resolve = () => Promise.reject(new Error('no such branch'));
    expect(await call('newSession', { scope: 'code', isWorktree: true })).toBe('no such branch');
    expect(store.listMeta()).toEqual([]);
  });
});

it('never begins a new conversation for an operation on the stored one', async () => {
  const session = await store.createSession({ scope: 'code' });
  await store.updateSessionId(session.id, 'stored');
  const closeSession = vi.fn(async () => {});
  const open = async () => ({ kind: 'local', state: { acpSessionId: 'another' } });
  services.messageSender = { open, isBusy: () => false } as never;
  Object.assign(services.acpHandler, { closeSession });
  expect(await call('compactSession', { sessionId: session.id })).toBe(`no active ACP session for ${session.id}`);
  expect(closeSession).toHaveBeenCalledExactlyOnceWith(session.id, 'another');
});

it.each([
  [
    'approveToolCall',
    { toolCallId: 't', kind: 'always' },
    'kind: expected one of allow_once, allow_always, reject_once, reject_always, got "always"',
  ],
  ['elicitationResponse', { id: 'e', value: { value: null, cancelled: false } }, 'value.value: '],
  ['newSession', undefined, 'isWorktree: '],
  ['newSession', { isWorktree: true, baseRef: '--upload-pack=x' }, 'baseRef: not a valid git ref'],
])('%s refuses %j', async (channel, payload, issue) => {
  expect(await call(channel, payload)).toContain(`Invalid IPC payload for channel "${channel}": ${issue}`);
});
