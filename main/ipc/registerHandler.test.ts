// Checks what all operations have in common, with requests from different senders.
import { afterEach, expect, it, vi } from 'vitest';
import { z } from 'zod';
import { type OperationName, PAYLOADS } from '@/bridge/operations';
import { GitWorktreeError } from '@/main/core/errors';
import type { Channels, ChannelSender } from '@/shell/contract';
import { on, registerHandlers } from './registerHandler';
import { allHandlers } from './registerIpcHandlers';

afterEach(() => vi.unstubAllEnvs());

const OWN = 'vexel://app/index.html';
const handlers = new Map<string, Parameters<Channels['handle']>[1]>();
const registry = {
  handle: (channel: string, handler: never) => void handlers.set(channel, handler),
  on: (channel: string, listener: never) => void handlers.set(channel, listener),
} as unknown as Channels;
const ask = (channel: string, payload?: unknown, frameUrl: string | null = OWN) =>
  handlers.get(channel)!({ frameUrl } as ChannelSender, payload) as Promise<unknown>;
const failure = (code: string, message: string) => ({ ok: false, error: { code, message } });

it('replies only to the application’s own page', async () => {
  const handler = vi.fn(() => 'pong');
  registerHandlers(registry, { ping: handler });
  const server = 'http://127.0.0.1:5173/index.html';
  for (const frameUrl of [
    null,
    'data:text/html,x',
    'vexel://oauth/index.html',
    'https://app/index.html',
    'vexel-file://app/x',
    server,
  ]) {
    expect(await ask('ping', undefined, frameUrl)).toEqual(failure('UNKNOWN', 'Invalid IPC sender for channel "ping"'));
  }
  expect(handler).not.toHaveBeenCalled();
  expect(await ask('ping')).toEqual({ ok: true, data: 'pong' });
  vi.stubEnv('VEXEL_DEV_SERVER_URL', 'http://127.0.0.1:5173/');
  expect(await ask('ping', undefined, server)).toEqual({ ok: true, data: 'pong' });
});

it('checks the arguments, and turns the result or error of a handler into the reply', async () => {
  registerHandlers(registry, { ping: () => Promise.reject(GitWorktreeError.from('taken')) });
  expect(await ask('ping')).toEqual(failure('GIT_WORKTREE', 'taken'));
  registerHandlers(registry, { ping: () => 'pong' });
  expect(await ask('ping', 'a payload')).toEqual({ ok: true, data: 'pong' });
  registerHandlers(registry, { readArtifact: on(z.object({ path: z.string() }), ({ path }) => path) });
  expect(await ask('readArtifact', { path: 'a.html', other: 1 })).toEqual({ ok: true, data: 'a.html' });
  expect(await ask('readArtifact')).toMatchObject({
    ok: false,
    error: { message: expect.stringMatching(/^Invalid IPC payload for channel "readArtifact": path: /) },
  });
});

it('accepts one-way messages only from its own page, and ignores errors of their listener', () => {
  const listener = vi.fn(() => {
    throw new Error('the terminal has just ended');
  });
  registerHandlers(registry, { terminalWrite: on(z.object({ input: z.string() }), listener) });
  void ask('terminal:write', { input: 'ls' }, 'https://app/index.html');
  void ask('terminal:write', { input: 1 });
  expect(listener).not.toHaveBeenCalled();
  void ask('terminal:write', { input: 'ls' });
  expect(listener).toHaveBeenCalledExactlyOnceWith({ input: 'ls' });
});

it('refuses two families that register the same channel', () => {
  const family = () => ({ ping: () => 'pong' });
  expect(() => allHandlers({} as never, [family, family])).toThrow(
    'Duplicate IPC channel registered: "ping". Each channel name must be unique across all handler groups.',
  );
});

it('has a handler for every operation, which accepts all of its arguments', () => {
  // This can replace all services, because creating a handler doesn't use any of them.
  const anything: unknown = new Proxy(() => anything, { get: () => anything });
  const handlers = allHandlers(anything as never);
  expect(Object.keys(handlers).sort()).toEqual(Object.keys(PAYLOADS).sort());
  const dropped = Object.entries(PAYLOADS).flatMap(([name, toPayload]) => {
    const payload = (toPayload as (...args: object[]) => object | undefined)({}, {}, {}, {}, {});
    const handler = handlers[name as OperationName]!;
    const accepted = 'schema' in handler && handler.schema instanceof z.ZodObject ? handler.schema.shape : {};
    const names = Object.keys(payload ?? {}).filter((argument) => !(argument in accepted));
    return names.map((argument) => `${name}: ${argument}`);
  });
  expect(dropped).toEqual([]);
});
