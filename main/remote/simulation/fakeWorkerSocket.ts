// A worker's WebSocket without a network: the application holds one side, a scripted worker the other.
import type { WorkerSocket } from '../worker/workerSocket';

interface Close {
  code: number;
  reason: string;
}

const LOST = 1006;

export class FakeWorkerSocket implements WorkerSocket {
  onopen: WorkerSocket['onopen'] = null;
  onmessage: WorkerSocket['onmessage'] = null;
  onerror: WorkerSocket['onerror'] = null;
  onclose: WorkerSocket['onclose'] = null;
  onpong: WorkerSocket['onpong'] = null;

  readonly sent: string[] = [];
  pingsSent = 0;
  /** False is a network path that has died. */
  answerPongs = true;
  /** How the application closed it. */
  closedWith: Close | undefined;
  terminated = false;
  /** However often it is closed, one close is told. */
  deliveredClose: Close | undefined;
  /** The scripted agent. */
  onClientLine: ((line: string) => void) | null = null;

  /** Opens, and tells the application of its own close, by itself: as soon as the calling code has returned. */
  constructor(private readonly options: { autoOpen?: boolean; autoClose?: boolean } = {}) {
    if (options.autoOpen) queueMicrotask(() => this.serverOpen());
  }

  send(text: string): void {
    this.sent.push(text);
    for (const line of text.split('\n')) if (line) this.onClientLine?.(line);
  }

  close(code = 1000, reason = ''): void {
    if (code !== 1000 && (code < 3000 || code > 4999)) {
      throw new Error(`InvalidAccessError: invalid close code ${code}`);
    }
    this.closedWith = { code, reason };
    if (this.options.autoClose) queueMicrotask(() => this.flushClose());
  }

  ping(): void {
    this.pingsSent += 1;
    if (this.answerPongs) this.onpong?.();
  }

  terminate(): void {
    this.terminated = true;
    this.serverClose(LOST);
  }

  serverOpen(): void {
    if (!this.deliveredClose) this.onopen?.();
  }

  serverText(text: string): void {
    this.onmessage?.({ data: text });
  }

  serverBinary(): void {
    this.onmessage?.({ data: new Uint8Array([1, 2, 3]) });
  }

  serverClose(code: number, reason = ''): void {
    if (this.deliveredClose) return;
    this.deliveredClose = { code, reason };
    this.onclose?.(this.deliveredClose);
  }

  serverDialError(): void {
    this.onerror?.({ message: 'upgrade rejected', error: new Error('the upgrade was rejected') });
    this.serverClose(LOST);
  }

  /** Delivers the application's own close. */
  flushClose(): void {
    if (this.closedWith) this.serverClose(this.closedWith.code, this.closedWith.reason);
  }
}
