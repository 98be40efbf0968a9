// Everything that the main process sends to one document: pushes and replies in one stream, delivered in the order in
// which they were sent. A message that is large for the pipe waits for the page to fetch it, and the ones behind it
// wait with it. Only a reply that carries bytes lets them pass: it is a file, which no other message depends on.
import { randomUUID } from 'node:crypto';
import { BODY_PART_BYTES, BODY_PATH, joinBody, pack } from '../wire';

/** A longer message is fetched by the page, which takes a third of the time. */
const LARGE = 256 * 1024;
/** Messages that queue up behind a busy page travel together, up to this length. */
const BATCH = 256 * 1024;
/** Batches under way at a time; the next one leaves when the page has taken one. */
const WINDOW = 2;
/** A page that falls this far behind is worth a warning, and again at each doubling. */
const BEHIND = 64 * 1024 * 1024;

export const toBase64 = (bytes: Uint8Array): string =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');

export interface StreamOptions {
  /** Hands a text to the document's inbox; settles when the page has taken all of it. */
  deliver(batch: string): Promise<unknown>;
  warn(message: string, properties: Record<string, unknown>): void;
}

export class PageStream {
  private queue: { text: string; bytes: number }[] = [];
  private readonly bodies = new Map<string, Uint8Array>();
  private underWay = 0;
  private waitingBytes = 0;
  private warnAt = BEHIND;
  private closed = false;
  private deliver?: StreamOptions['deliver'];

  constructor(private readonly warn: StreamOptions['warn']) {}

  push(channel: string, value: unknown): void {
    this.add({ push: channel }, value);
  }

  reply(id: number, value: unknown): void {
    this.add({ reply: id }, value);
  }

  refuse(id: number, message: string): void {
    this.enqueue(JSON.stringify({ refuse: id, message }), 0);
  }

  /** The document can receive now. */
  open(deliver: StreamOptions['deliver']): void {
    this.deliver = deliver;
    this.flush();
  }

  /** The document is gone, and what was meant for it with it. */
  close(): void {
    this.closed = true;
    this.queue = [];
    this.bodies.clear();
  }

  /** The next part of the large message that the page asks for by this path; each is handed out once. */
  takeBody(path: string): Uint8Array | undefined {
    const body = this.bodies.get(path);
    const part = body?.subarray(0, BODY_PART_BYTES);
    if (body && part?.length === BODY_PART_BYTES) this.bodies.set(path, body.subarray(BODY_PART_BYTES));
    else this.bodies.delete(path);
    return part;
  }

  private add(head: { push: string } | { reply: number }, value: unknown): void {
    const { json, tagged, bytes } = pack(value);
    const text = `${JSON.stringify(head).slice(0, -1)},"value":${json}${tagged ? ',"tagged":true' : ''}`;
    const size = bytes.reduce((sum, part) => sum + part.byteLength, text.length);
    if (size > LARGE) {
      const path = BODY_PATH + randomUUID();
      if (!this.closed) this.bodies.set(path, joinBody(Buffer.from(`${text}}`), bytes));
      const unordered = 'reply' in head && bytes.length > 0;
      this.enqueue(JSON.stringify({ fetch: path, ...('reply' in head && head), unordered }), size);
    } else {
      const inline = bytes.length ? `,"bytes":${JSON.stringify(bytes.map(toBase64))}` : '';
      this.enqueue(`${text}${inline}}`, size);
    }
  }

  private enqueue(text: string, bytes: number): void {
    if (this.closed) return;
    this.queue.push({ text, bytes });
    this.waitingBytes += bytes;
    if (this.waitingBytes > this.warnAt) {
      const backlog = { waitingBytes: this.waitingBytes, messages: this.queue.length };
      this.warn('the page takes messages more slowly than they come', backlog);
      this.warnAt *= 2;
    }
    this.flush();
  }

  private flush(): void {
    while (this.deliver && !this.closed && this.underWay < WINDOW && this.queue.length > 0) {
      let length = 0;
      const beyond = this.queue.findIndex(({ text }, at) => (length += text.length) > BATCH && at > 0);
      const batch = this.queue.splice(0, beyond < 0 ? this.queue.length : beyond);
      const bytes = batch.reduce((sum, message) => sum + message.bytes, 0);
      this.underWay += 1;
      const done = () => {
        this.underWay -= 1;
        this.waitingBytes -= bytes;
        if (this.waitingBytes < BEHIND) this.warnAt = BEHIND;
        this.flush();
      };
      // A failure means that the document is going; what it should have got goes with it.
      this.deliver(`[${batch.map(({ text }) => text).join(',')}]`).then(done, done);
    }
  }
}
