// Observes the page from outside: whether it responds, which process runs it, and what its heap contains.
import type { Session } from './connection';
import { Heartbeat } from './heartbeat';
import { PageProcess } from './pageProcess';

/**
 * After this time, the page counts as unresponsive. A shorter time would not help, because the application waits
 * another half minute before it recovers the page, and each heartbeat wakes an idle computer.
 */
const HUNG_AFTER_MS = 10_000;

export class PageInspection {
  private session?: Session;
  private isAlive = false;
  private readonly process = new PageProcess();
  private readonly heartbeat: Heartbeat;
  private snapshot: Promise<unknown> = Promise.resolve();
  private onChunk?: (chunk: string) => void;

  constructor(onHung: (isHung: boolean) => void) {
    this.heartbeat = new Heartbeat(HUNG_AFTER_MS, onHung);
  }

  connect(session: Session, mainFrame: string): void {
    this.session = session;
    this.process.connect(session, mainFrame);
    session.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => this.onChunk?.(String(chunk)));
    this.begin();
  }

  /** Called when the page has a process: at the beginning, and again when a page is loaded after a crash. */
  begin(): void {
    this.isAlive = true;
    this.heartbeat.begin(this.session!);
  }

  /** Called when the page's process has ended. */
  end(): void {
    this.isAlive = false;
    this.process.forget();
    this.heartbeat.end();
  }

  getPid(): number | undefined {
    return this.isAlive ? this.process.read() : undefined;
  }

  /** Snapshots are taken one after the other, because the chunks don't contain the request that they belong to. */
  takeHeapSnapshot(onChunk: (chunk: string) => void): Promise<void> {
    const taken = this.snapshot.then(async () => {
      if (!this.session || !this.isAlive) throw new Error('There is no page to take a heap snapshot of.');
      // Wait until the page is free before pausing the heartbeat. A hung page can't start the snapshot anyway, and
      // must still be reported as hung. A timer runs only when the page is free.
      const whenFree = 'new Promise((resolve) => setTimeout(resolve))';
      await this.session.send('Runtime.evaluate', { expression: whenFree, awaitPromise: true });
      this.onChunk = onChunk;
      this.heartbeat.isHeld = true;
      try {
        await this.session.send('HeapProfiler.takeHeapSnapshot', { reportProgress: false });
      } finally {
        this.onChunk = undefined;
        this.heartbeat.isHeld = false;
      }
    });
    this.snapshot = taken.catch(() => {});
    return taken;
  }
}
