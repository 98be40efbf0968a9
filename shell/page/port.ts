// The page's connection to the main process: requests and replies, pushed values in order, and large messages.
import { BODY_PART_BYTES, OWN_CHANNEL, pack, splitBody, unpack, type MessageToMain, type MessageToPage } from '../wire';
import { fromBase64, toBase64 } from './base64';

type Fetched = Extract<MessageToPage, { fetch: string }>;

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/**
 * Resolves in the next task, after the callbacks of all promises that are already settled. This is faster than a timer.
 */
function nextTask(): Promise<unknown> {
  const { port1, port2 } = new MessageChannel();
  port2.postMessage(null);
  return new Promise((resolve) => (port1.onmessage = resolve)).finally(() => port1.close());
}

/** The connection itself. The shell's own features use it too, with channel names that begin with `#`. */
export class Port {
  private readonly waiting = new Map<number, Waiting>();
  private readonly listeners = new Map<string, Set<(value: unknown) => void>>();
  /** Values for channels without a subscription yet. */
  private readonly early = new Map<string, unknown[]>();
  private readonly files = new Map<number, File>();
  private readonly backlog: MessageToPage[] = [];
  private taking: Promise<void> | undefined;
  private lastId = 0;
  // Stored now, because the page may replace it later.
  private readonly fetch = window.fetch.bind(window);

  constructor(private readonly binding: (message: string) => void) {}

  /** The object that the main process uses: `take` receives a batch of messages, `file` returns a file by its id. */
  readonly inbox = Object.freeze({
    take: (batch: string): Promise<void> | undefined => {
      this.backlog.push(...(JSON.parse(batch) as MessageToPage[]));
      this.taking ??= this.takeAll();
      return this.taking;
    },
    file: (id: number): File | undefined => this.files.get(id),
  });

  invoke(channel: string, payload: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const ask = ++this.lastId;
      this.post({ channel, ask }, payload);
      this.waiting.set(ask, { resolve, reject });
    });
  }

  send(channel: string, payload?: unknown): void {
    this.post({ channel }, payload);
  }

  subscribe(channel: string, listener: (value: unknown) => void): () => void {
    // Use a separate wrapper for each call, so that the same function can subscribe twice and unsubscribe once.
    const entry = (value: unknown) => listener(value);
    const all = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, all.add(entry));
    if (this.early.has(channel)) queueMicrotask(() => this.deliverEarly(channel));
    return () => void all.delete(entry);
  }

  private deliverEarly(channel: string): void {
    const early = this.early.get(channel) ?? [];
    this.early.delete(channel);
    for (const value of early) this.hand(channel, value);
  }

  async pathForFile(file: File): Promise<string> {
    const id = ++this.lastId;
    this.files.set(id, file);
    try {
      return String(await this.invoke(`${OWN_CHANNEL}path`, id));
    } finally {
      this.files.delete(id);
    }
  }

  private post(head: { channel: string; ask?: number }, payload: unknown): void {
    const { json, tagged, bytes } = pack(payload);
    const message: MessageToMain = {
      ...head,
      ...(tagged && { tagged }),
      ...(bytes.length > 0 && { bytes: bytes.map(toBase64) }),
    };
    this.binding(`${JSON.stringify(message).slice(0, -1)},"value":${json}}`);
  }

  /**
   * Processes the messages synchronously, with two exceptions: while an ordered message is being fetched, later ones
   * wait, and after a reply, they wait for the next task. A reply only settles a promise. If a later push were
   * delivered in the same task, its listeners would run before the caller of the request, which would then overwrite
   * the newer state with the older one.
   */
  private takeAll(): Promise<void> | undefined {
    const processRest = () => (this.taking = this.takeAll());
    for (let message = this.backlog.shift(); message; message = this.backlog.shift()) {
      if ('fetch' in message) {
        const fetched = this.fetchMessage(message);
        if (message.unordered) continue;
        return fetched.then(nextTask).then(processRest);
      }
      this.receive(message, (message as { bytes?: string[] }).bytes?.map(fromBase64) ?? []);
      if (!('push' in message) && this.backlog.length > 0) return nextTask().then(processRest);
    }
    this.taking = undefined;
    return undefined;
  }

  /** Fetches a large message that the main process provides under this path. */
  async fetchBody(path: string): Promise<{ head: unknown; bytes: Uint8Array<ArrayBuffer>[] }> {
    const parts = [await this.fetchPart(path)];
    while (parts.at(-1)!.byteLength === BODY_PART_BYTES) parts.push(await this.fetchPart(path));
    const { text, bytes } = splitBody(parts.length > 1 ? await new Blob(parts).arrayBuffer() : parts[0]!);
    return { head: JSON.parse(new TextDecoder().decode(text)), bytes };
  }

  private async fetchPart(path: string): Promise<ArrayBuffer> {
    const response = await this.fetch(path);
    if (!response.ok) throw new Error(`status ${response.status}`);
    return response.arrayBuffer();
  }

  private async fetchMessage({ fetch: path, reply }: Fetched): Promise<void> {
    try {
      const { head, bytes } = await this.fetchBody(path);
      this.receive(head as Exclude<MessageToPage, Fetched>, bytes);
    } catch (error) {
      console.error('[shell] a large message from the main process was lost', error);
      if (reply !== undefined) this.settle(reply)?.reject(new Error('The reply could not be read.'));
    }
  }

  private receive(message: Exclude<MessageToPage, Fetched>, bytes: Uint8Array[]): void {
    if ('refuse' in message) {
      this.settle(message.refuse)?.reject(new Error(message.message));
      return;
    }
    const value = unpack(message.value, message.tagged, bytes);
    if ('reply' in message) this.settle(message.reply)?.resolve(value);
    else if (this.listeners.has(message.push) && !this.early.has(message.push)) this.hand(message.push, value);
    else {
      const early = this.early.get(message.push) ?? [];
      early.push(value);
      this.early.set(message.push, early);
    }
  }

  private settle(id: number): Waiting | undefined {
    const waiting = this.waiting.get(id);
    this.waiting.delete(id);
    return waiting;
  }

  private hand(channel: string, value: unknown): void {
    for (const listener of [...(this.listeners.get(channel) ?? [])]) {
      try {
        listener(value);
      } catch (error) {
        // The other listeners and the later messages must still be processed.
        reportError(error);
      }
    }
  }
}
