// JSON-RPC over two streams, one message per line. This doesn't use the application's protocol library, so that tests
// notice mistakes in that library.
import { StringDecoder } from 'node:string_decoder';
import type { Readable, Writable } from 'node:stream';

export type Params = Record<string, unknown>;
type Id = number | string;
interface Message {
  id?: Id;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { code: number; message: string; data?: unknown };
}

/** Sends an error with a code as the response. Anything else that is thrown becomes an internal error. */
export class RpcError extends Error {
  constructor(
    readonly code: number,
    message: string,
    readonly data?: unknown,
  ) {
    super(message);
  }
}
export const METHOD_NOT_FOUND = -32601;
export const INVALID_PARAMS = -32602;

export interface Handlers {
  request(method: string, params: Params): unknown;
  notification(method: string, params: Params): void;
  /** Receives every message before it is handled. */
  received?(message: Message): void;
}

export class Peer {
  #nextId = 0;
  /** Incremented for each new client that uses this connection. */
  #client = 0;
  /** The requests to the client that have no response yet, in the order in which they were sent. */
  #waiting = new Map<Id, { message: Message; resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  #outgoing = '';
  #room: Promise<void> = Promise.resolve();

  constructor(
    input: Readable,
    private readonly output: Writable,
    private readonly handlers: Handlers,
  ) {
    const decoder = new StringDecoder('utf8');
    let pieces: string[] = [];
    input.on('data', (chunk: Buffer) => {
      const lines = decoder.write(chunk).split('\n');
      const rest = lines.pop() ?? '';
      for (const line of lines) {
        this.#receive(pieces.join('') + line);
        pieces = [];
      }
      pieces.push(rest);
    });
  }

  notify(method: string, params: unknown): void {
    this.#send({ method, params });
  }

  /** If the signal fires, the other side is notified that the answer is no longer needed. */
  async request(method: string, params: unknown, signal?: AbortSignal): Promise<Params> {
    const id = ++this.#nextId;
    const message = { id, method, params };
    const answer = new Promise<unknown>((resolve, reject) => this.#waiting.set(id, { message, resolve, reject }));
    const withdraw = () => this.notify('$/cancel_request', { requestId: id });
    signal?.addEventListener('abort', withdraw, { once: true });
    this.#send(message);
    try {
      return asParams(await answer);
    } finally {
      signal?.removeEventListener('abort', withdraw);
    }
  }

  /** Sends the open requests to a new client, because the last one can no longer respond to them. */
  repeatRequests(): void {
    for (const { message } of this.#waiting.values()) this.#send(message);
  }

  /** Resolves when the reader has received everything, or immediately if it keeps up. */
  async room(): Promise<void> {
    this.#flush();
    await this.#room;
  }

  /** Resolves when everything written so far has left this process. */
  async flushed(): Promise<void> {
    this.#flush();
    await new Promise<void>((resolve) => this.output.write('', () => resolve()));
  }

  writeLine(line: string): void {
    // Combine the messages of one turn of the event loop into one write.
    if (!this.#outgoing) queueMicrotask(() => this.#flush());
    this.#outgoing += `${line}\n`;
  }

  #send(message: Message): void {
    this.writeLine(JSON.stringify({ jsonrpc: '2.0', ...message }));
  }

  #flush(): void {
    if (!this.#outgoing) return;
    const text = this.#outgoing;
    this.#outgoing = '';
    if (!this.output.write(text)) this.#room = new Promise((resolve) => this.output.once('drain', resolve));
  }

  #receive(line: string): void {
    if (!line.trim()) return;
    let message: Message;
    try {
      message = JSON.parse(line) as Message;
    } catch {
      this.#send({ error: { code: -32700, message: 'Parse error' } });
      return;
    }
    this.handlers.received?.(message);
    const { id, method } = message;
    if (method === undefined) {
      const waiter = id === undefined ? undefined : this.#waiting.get(id);
      if (!waiter || id === undefined) return;
      this.#waiting.delete(id);
      if (message.error) waiter.reject(new RpcError(message.error.code, message.error.message, message.error.data));
      else waiter.resolve(message.result);
    } else if (id === undefined) {
      this.handlers.notification(method, asParams(message.params));
    } else {
      void this.#answer(id, method, asParams(message.params));
    }
  }

  async #answer(id: Id, method: string, params: Params): Promise<void> {
    // A new client has replaced the last one, whose requests no longer get a response.
    if (method === 'initialize') this.#client += 1;
    const client = this.#client;
    const answer = await this.#result(method, params);
    if (client === this.#client) this.#send({ id, ...answer });
  }

  async #result(method: string, params: Params): Promise<Pick<Message, 'result' | 'error'>> {
    try {
      return { result: (await this.handlers.request(method, params)) ?? {} };
    } catch (error) {
      const { code, message, data } = error instanceof RpcError ? error : new RpcError(-32603, String(error));
      return { error: { code, message, ...(data !== undefined && { data }) } };
    }
  }
}

export const asParams = (value: unknown): Params =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Params) : {};
