// Speaks Chromium's debugging protocol over two pipes: JSON messages, each terminated by a NUL byte.
import type { Readable, Writable } from 'node:stream';

export type Params = Record<string, unknown>;
type Listener = (params: Params) => void;

interface Waiting {
  method: string;
  sessionId: string;
  resolve(result: Params): void;
  reject(error: Error): void;
}

/** With an id, this is the reply to a command; without one, it is an event. */
interface Incoming {
  id?: number;
  result?: Params;
  error?: { message: string };
  method?: string;
  params?: Params;
  sessionId?: string;
}

export class Connection {
  private readonly waiting = new Map<number, Waiting>();
  private readonly sessions = new Map<string, Session>();
  private parts: Buffer[] = [];
  private lastId = 0;
  private ended = false;
  /** For commands and events of the browser itself. */
  readonly browser = new Session(this, '');

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    input.on('data', (chunk: Buffer) => this.read(chunk));
    input.on('close', () => this.end());
    input.on('error', () => this.end());
    // The pipe breaks when the browser exits; the process's `exit` event handles the rest.
    output.on('error', () => this.end());
  }

  session(id: string): Session {
    const known = this.sessions.get(id) ?? new Session(this, id);
    this.sessions.set(id, known);
    return known;
  }

  send(method: string, params: Params, sessionId: string): Promise<Params> {
    if (this.ended) return Promise.reject(new Error(`${method}: the browser has exited`));
    return new Promise((resolve, reject) => {
      const id = ++this.lastId;
      this.waiting.set(id, { method, sessionId, resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`);
    });
  }

  private read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.parts.push(chunk.subarray(start, end));
      const text = (this.parts.length === 1 ? this.parts[0]! : Buffer.concat(this.parts)).toString();
      this.parts = [];
      start = end + 1;
      this.take(JSON.parse(text));
    }
    if (start < chunk.length) this.parts.push(chunk.subarray(start));
  }

  private take(message: Incoming): void {
    if (message.id === undefined) {
      const session = message.sessionId ? this.sessions.get(message.sessionId) : this.browser;
      session?.receive(message.method ?? '', message.params ?? {});
      if (message.method === 'Target.detachedFromTarget') this.forget(String(message.params?.sessionId));
      return;
    }
    const call = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else call?.resolve(message.result ?? {});
  }

  /** Rejects the pending commands of a page that was closed, because the browser doesn't answer them. */
  private forget(sessionId: string): void {
    this.sessions.delete(sessionId);
    this.refuse('the page is gone', (call) => call.sessionId === sessionId);
  }

  private end(): void {
    if (this.ended) return;
    this.ended = true;
    this.refuse('the browser has exited', () => true);
  }

  private refuse(reason: string, concerns: (call: Waiting) => boolean): void {
    for (const [id, call] of this.waiting) {
      if (!concerns(call)) continue;
      this.waiting.delete(id);
      call.reject(new Error(`${call.method}: ${reason}`));
    }
  }
}

/** The connection to a page, a frame, a worker, or the browser itself. */
export class Session {
  private readonly listeners = new Map<string, Listener>();

  constructor(
    private readonly connection: Connection,
    readonly id: string,
  ) {}

  send(method: string, params: Params = {}): Promise<Params> {
    return this.connection.send(method, params, this.id);
  }

  /**
   * Sends a command and ignores its failure. Use this if the command can fail only because the browser or page was
   * closed.
   */
  tell(method: string, params: Params = {}): void {
    this.send(method, params).catch(() => {});
  }

  on(method: string, listener: Listener): void {
    const earlier = this.listeners.get(method);
    this.listeners.set(method, earlier ? (params) => (earlier(params), listener(params)) : listener);
  }

  receive(method: string, params: Params): void {
    // After an error in a listener, the messages that arrived together with this one must still be processed.
    try {
      this.listeners.get(method)?.(params);
    } catch (error) {
      queueMicrotask(() => {
        throw error;
      });
    }
  }

  /** Opens a session for one of the browser's pages. */
  async attach(targetId: string): Promise<Session> {
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    return this.sibling(String(sessionId));
  }

  /** Returns another session of the same browser. */
  sibling(id: string): Session {
    return this.connection.session(id);
  }
}
