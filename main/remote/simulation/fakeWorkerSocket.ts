// A worker's WebSocket without a network connection. The application uses one side, and a scripted worker the other.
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
  bytesReceived = 0;
  /** Set this to false to simulate a lost network connection. */
  answerPongs = true;
  /** The code and reason with which the application closed the socket. */
  closedWith: Close | undefined;
  terminated = false;
  /** The close event that was emitted. There is only one, however often the socket is closed. */
  deliveredClose: Close | undefined;
  /** Receives the lines that the application sends. Set by the scripted agent. */
  onClientLine: ((line: string) => void) | null = null;

  /** `autoOpen` and `autoClose` open the socket and confirm its close right after the calling code has returned. */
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
    this.bytesReceived += text.length;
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

  /** Emits the close event for the application's own close. */
  flushClose(): void {
    if (this.closedWith) this.serverClose(this.closedWith.code, this.closedWith.reason);
  }
}
