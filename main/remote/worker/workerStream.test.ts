import { once } from 'node:events';
import { type IncomingMessage, createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { type CloseRecord, dialWorkerStream, type WorkerStream } from './workerStream';

const MIB = 1024 * 1024;

let server: WebSocketServer;
let workspaceUri: string;
let closes: CloseRecord[];

beforeEach(async () => {
  server = new WebSocketServer({ port: 0, host: '127.0.0.1', autoPong: false });
  await once(server, 'listening');
  workspaceUri = `http://127.0.0.1:${(server.address() as AddressInfo).port}/pod`;
  closes = [];
});
afterEach(() => {
  vi.useRealTimers();
  for (const client of server.clients) client.terminate();
  server.close();
});

const dial = () =>
  dialWorkerStream({ workspaceUri, sessionName: 'tavrin-a/b', token: 't', onClosed: (close) => closes.push(close) });

async function connect() {
  const connection = once(server, 'connection') as Promise<[WebSocket, IncomingMessage]>;
  const link = await dial();
  const [worker, request] = await connection;
  const received: string[] = [];
  worker.on('message', (data, isBinary) => received.push(isBinary ? 'binary' : String(data)));
  const closed = once(worker, 'close').then(([code, reason]: unknown[]) => `${String(code)} ${String(reason)}`);
  return { link, worker, request, received, closed };
}

const write = ({ stream }: WorkerStream, chunk: string | Buffer) =>
  new Promise<string>((resolve) => stream.writable.write(chunk, (error) => resolve(error?.message ?? 'sent')));

async function readAll({ stream }: WorkerStream): Promise<string> {
  let text = '';
  try {
    for await (const chunk of stream.readable) text += String(chunk);
  } catch (error) {
    return `${text}failed: ${(error as Error).message}`;
  }
  return text;
}

describe('an open link', () => {
  it('transfers complete lines in both directions', async () => {
    const { link, worker, request, received } = await connect();
    expect([request.url, request.headers.authorization]).toEqual(['/pod/session/tavrin-a%2Fb/connect', 'Bearer t']);

    const text = Buffer.from('{"a":"é"}\n{"b":1}\n{"c"');
    const inCharacter = text.indexOf(0xc3) + 1;
    await write(link, text.subarray(0, inCharacter));
    await write(link, text.subarray(inCharacter));
    await expect.poll(() => received).toEqual(['{"a":"é"}\n', '{"b":1}\n']);

    worker.send('{"one":1}');
    worker.send(Buffer.from('binary'));
    worker.send('{"two":"é"}\n{"three":3}\n');
    worker.close(1011, 'trouble');
    expect(await readAll(link)).toBe('{"one":1}\n{"two":"é"}\n{"three":3}\n');
    expect(closes).toEqual([{ code: 1011, reason: 'trouble' }]);
    expect(await write(link, '}\n')).toBe('the worker connection is closed');
  });

  it('sends a line of one MiB, and closes for a longer one', async () => {
    const { link, received, closed } = await connect();
    expect(await write(link, `${'é'.repeat(MIB / 2 - 1)}x\n`)).toBe('sent');
    expect(await write(link, `first\n${'é'.repeat(MIB / 2)}\n`)).toBe(
      "client message exceeds the worker's 1 MiB line cap",
    );
    expect(await closed).toBe('1000 client line exceeds the worker cap');
    expect(received.map(({ length }) => length)).toEqual([MIB / 2 + 1, 6]);
    await expect
      .poll(() => closes)
      .toMatchObject([{ code: 1000, error: { message: expect.stringContaining('1 MiB line cap') as string } }]);
  });

  it('doesn’t report a close by its owner, and accepts no more data', async () => {
    const { link, closed } = await connect();
    link.close();
    expect(await write(link, 'late\n')).toBe('the worker connection is closed');
    expect(await closed).toBe('1000 client closed');
    expect(await readAll(link)).toBe('');
    link.kill('late');
    expect(closes).toEqual([]);
  });

  it.each([
    [4002, 'laptop', 'RemoteSessionTakenOverError', 'the remote session was taken over by another client: laptop'],
    [4003, '', 'RemoteSessionHarnessExitedError', "the remote session's harness exited"],
  ])('reports why the worker closed it with %i "%s"', async (code, reason, name, message) => {
    const { worker } = await connect();
    worker.close(code, reason);
    await expect.poll(() => closes).toMatchObject([{ code, reason, error: { name, message } }]);
  });

  it('makes the worker wait while nothing reads the data, without closing or losing anything', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    const { link, worker, closed } = await connect();
    const line = `${'x'.repeat(64 * 1024 - 1)}\n`;
    for (let sent = 0; sent < 400; sent++) worker.send(line);
    await expect.poll(() => link.stream.readable.readableLength).toBeGreaterThan(0);
    const left = [0];
    await expect.poll(() => left.push(worker.bufferedAmount) > 2 && left.at(-1) === left.at(-2)).toBe(true);
    expect(left.at(-1)).toBeGreaterThan(MIB);
    expect(link.stream.readable.readableLength).toBeLessThan(MIB);
    vi.advanceTimersByTime(60_000);
    const text = readAll(link);
    await expect.poll(() => worker.bufferedAmount).toBe(0);
    link.close();
    expect(await closed).toBe('1000 client closed');
    expect(await text).toHaveLength(400 * line.length);
  });
});

describe('a check of the link', () => {
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] }));
  const nextCheck = () => vi.advanceTimersByTime(15_000);
  const LOST = { code: 1006, reason: 'keepalive: pong timeout' };

  it('succeeds while pings are answered or anything arrives, even a part of a message', async () => {
    const { link, worker, closed } = await connect();
    const say = async (text: string, fin: boolean) => {
      const before = link.bytesReceived();
      worker.send(text, { fin });
      await expect.poll(link.bytesReceived).toBeGreaterThan(before);
    };
    for (let pings = 0; pings < 3; pings++) {
      const ping = once(worker, 'ping');
      nextCheck();
      await ping;
      const before = link.bytesReceived();
      worker.pong();
      // What arrives after the pong shows that the pong has been received.
      await say('{}', true);
      expect(link.bytesReceived() - before).toBe(4);
    }
    nextCheck();
    for (let parts = 0; parts < 3; parts++) {
      await say('a part', false);
      nextCheck();
    }
    expect(closes).toEqual([]);
    nextCheck();
    expect(closes).toEqual([LOST]);
    expect(await closed).toBe('1000 keepalive: pong timeout');
    expect(closes).toHaveLength(1);
  });

  it('gives a long message enough time to be sent', async () => {
    const { link } = await connect();
    await write(link, `${'x'.repeat(MIB - 1)}\n`);
    for (let checks = 0; checks < 8; checks++) nextCheck();
    expect(closes).toEqual([]);
    for (let checks = 0; checks < 2; checks++) nextCheck();
    expect(closes).toEqual([LOST]);
  });
});

describe('a dial', () => {
  const refusal = (words: string) => ({
    name: 'RemoteSessionError',
    message: expect.stringContaining(words) as string,
  });

  it('reports why it failed', async () => {
    const refusing = createServer((_request, response) => response.writeHead(403).end());
    refusing.on('upgrade', (_request, socket) => socket.end('HTTP/1.1 403 Forbidden\r\n\r\n'));
    refusing.listen(0, '127.0.0.1');
    await once(refusing, 'listening');
    workspaceUri = `http://127.0.0.1:${(refusing.address() as AddressInfo).port}`;
    await expect(dial()).rejects.toMatchObject(refusal("for session 'tavrin-a/b': Unexpected server response: 403"));
    refusing.close();
    await once(refusing, 'close');
    await expect(dial()).rejects.toMatchObject(refusal('did not accept the connection'));
    workspaceUri = 'http://pod.example';
    await expect(dial()).rejects.toMatchObject(refusal('url could not be derived'));
  });

  it('times out if the worker doesn’t respond', async () => {
    const silent = createServer();
    silent.on('upgrade', () => {});
    silent.listen(0, '127.0.0.1');
    await once(silent, 'listening');
    workspaceUri = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const upgrade = once(silent, 'upgrade') as Promise<[unknown, Socket]>;
    const link = dial().catch((error: unknown) => error);
    const [, socket] = await upgrade;
    vi.advanceTimersByTime(5000);
    expect(await link).toMatchObject(refusal('did not answer within 5s'));
    await once(socket.resume(), 'end');
    socket.destroy();
    silent.close();
  });
});
