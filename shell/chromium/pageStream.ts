// The stream of everything that the main process sends to a document: pushed values and replies, delivered in the order
// in which they were sent. Messages that are too large for the pipe are fetched by the page, and later messages wait
// for them. Only large replies that contain bytes may be overtaken, because they are files, and no other message
// depends on them.
import { randomUUID } from 'node:crypto';
import { BODY_PART_BYTES, BODY_PATH, joinBody, pack } from '../wire';

/** The page fetches longer messages, which takes only a third of the time that the pipe would need. */
const MAX_PIPED_LENGTH = 256 * 1024;
/** Messages that are waiting for a busy page are sent together, up to this length. */
const MAX_BATCH_LENGTH = 256 * 1024;
/** The maximum number of batches that the page has not processed yet. */
const MAX_PENDING_BATCHES = 2;
/** A warning is logged if the page falls this far behind, and again each time the amount has doubled. */
const WARNING_BYTES = 64 * 1024 * 1024;

export const toBase64 = (bytes: Uint8Array): string =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');

export interface StreamOptions {
  /** Passes a text to the document's inbox; resolves when the page has processed it. */
  deliver(batch: string): Promise<unknown>;
  warn(message: string, properties: Record<string, unknown>): void;
}

export class PageStream {
  private queue: { text: string; bytes: number; key?: string; path: string; batch: number }[] = [];
  private readonly bodies = new Map<string, Uint8Array>();
  /** The number of batches sent so far. */
  private batches = 0;
  private inFlight = 0;
  private waitingBytes = 0;
  private warnAt = WARNING_BYTES;
  private closed = false;
  private deliver?: StreamOptions['deliver'];

  constructor(private readonly warn: StreamOptions['warn']) {}

  push(channel: string, value: unknown, key?: string): void {
    if (key) this.discardOutdated(key);
    this.add({ push: channel }, value, key);
  }

  /**
   * Discards the last waiting message with this key, because a newer one is about to join the end of the queue. But if a
   * batch had no room for the message, it keeps its place, and only later ones are discarded. Otherwise, every batch could
   * leave out the command with the most updates.
   */
  private discardOutdated(key: string): void {
    const hasKey = (message: { key?: string }) => message.key === key;
    const last = this.queue.findLastIndex(hasKey);
    const message = this.queue[last];
    if (!message || (message.batch < this.batches && this.queue.findIndex(hasKey) === last)) return;
    this.queue.splice(last, 1);
    this.waitingBytes -= message.bytes;
    this.bodies.delete(message.path);
  }

  reply(id: number, value: unknown): void {
    this.add({ reply: id }, value);
  }

  refuse(id: number, message: string): void {
    this.enqueue(JSON.stringify({ refuse: id, message }), 0);
  }

  /** Called when the document is ready to receive messages. */
  open(deliver: StreamOptions['deliver']): void {
    this.deliver = deliver;
    this.flush();
  }

  /** Called when the document is gone; discards the messages for it. */
  close(): void {
    this.closed = true;
    this.queue = [];
    this.bodies.clear();
  }

  /**
   * Returns the next part of the large message that the page requests with this path. Each part is returned only once.
   */
  takeBody(path: string): Uint8Array | undefined {
    const body = this.bodies.get(path);
    const part = body?.subarray(0, BODY_PART_BYTES);
    if (body && part?.length === BODY_PART_BYTES) this.bodies.set(path, body.subarray(BODY_PART_BYTES));
    else this.bodies.delete(path);
    return part;
  }

  private add(head: { push: string } | { reply: number }, value: unknown, key?: string): void {
    const { json, tagged, bytes } = pack(value);
    const text = `${JSON.stringify(head).slice(0, -1)},"value":${json}${tagged ? ',"tagged":true' : ''}`;
    const size = bytes.reduce((sum, part) => sum + part.byteLength, text.length);
    if (size > MAX_PIPED_LENGTH) {
      const path = BODY_PATH + randomUUID();
      if (!this.closed) this.bodies.set(path, joinBody(Buffer.from(`${text}}`), bytes));
      const unordered = 'reply' in head && bytes.length > 0;
      this.enqueue(JSON.stringify({ fetch: path, ...('reply' in head && head), unordered }), size, key, path);
    } else {
      const inline = bytes.length ? `,"bytes":${JSON.stringify(bytes.map(toBase64))}` : '';
      this.enqueue(`${text}${inline}}`, size, key);
    }
  }

  private enqueue(text: string, bytes: number, key?: string, path = ''): void {
    if (this.closed) return;
    this.queue.push({ text, bytes, key, path, batch: this.batches });
    this.waitingBytes += bytes;
    if (this.waitingBytes > this.warnAt) {
      const backlog = { waitingBytes: this.waitingBytes, messages: this.queue.length };
      this.warn('the page receives messages more slowly than they are sent', backlog);
      this.warnAt *= 2;
    }
    this.flush();
  }

  private flush(): void {
    while (this.deliver && !this.closed && this.inFlight < MAX_PENDING_BATCHES && this.queue.length > 0) {
      let length = 0;
      const beyond = this.queue.findIndex(({ text }, at) => (length += text.length) > MAX_BATCH_LENGTH && at > 0);
      const batch = this.queue.splice(0, beyond < 0 ? this.queue.length : beyond);
      const bytes = batch.reduce((sum, message) => sum + message.bytes, 0);
      this.batches += 1;
      this.inFlight += 1;
      const done = () => {
        this.inFlight -= 1;
        this.waitingBytes -= bytes;
        if (this.waitingBytes < WARNING_BYTES) this.warnAt = WARNING_BYTES;
        this.flush();
      };
      // Delivery fails only if the document is being unloaded, and its messages are no longer needed then.
      this.deliver(`[${batch.map(({ text }) => text).join(',')}]`).then(done, done);
    }
  }
}
