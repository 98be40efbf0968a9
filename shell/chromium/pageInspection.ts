// Observes the page from outside: whether it responds, where its code is stuck if it doesn't, which process runs it,
// and what its heap contains.
import type { CallFrame, Unsubscribe } from '../contract';
import { toAppUrl } from './addresses';
import type { Session } from './connection';
import { Heartbeat, whenResponsive } from './heartbeat';
import { PageProcess } from './pageProcess';

/**
 * After this time, the page counts as unresponsive. A shorter time would not help, because the application waits
 * another half minute before it recovers the page, and each heartbeat wakes an idle computer.
 */
const HUNG_AFTER_MS = 10_000;

/** As reported by the browser: lines and columns start at 0. */
interface PausedFrame {
  functionName: string;
  location: { scriptId: string; lineNumber: number; columnNumber?: number };
}

export class PageInspection {
  private session?: Session;
  private isAlive = false;
  private readonly process = new PageProcess();
  private readonly heartbeat: Heartbeat;
  private readonly blockWatches = new Set<Heartbeat>();
  /** The callbacks that are waiting for the position at which the page is stuck. */
  private readonly blocked = new Set<(frames: CallFrame[]) => void>();
  /** The addresses of the page's scripts, by script id. */
  private readonly scripts = new Map<string, string>();
  private snapshot: Promise<unknown> = Promise.resolve();
  private onChunk?: (chunk: string) => void;

  constructor(onHung: (isHung: boolean) => void) {
    this.heartbeat = new Heartbeat(HUNG_AFTER_MS, onHung);
  }

  connect(session: Session, mainFrame: string): void {
    this.session = session;
    this.process.connect(session, mainFrame);
    session.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => this.onChunk?.(String(chunk)));
    session.on('Runtime.executionContextsCleared', () => this.scripts.clear());
    session.on('Debugger.scriptParsed', ({ scriptId, url }) => {
      if (url) this.scripts.set(String(scriptId), toAppUrl(String(url)));
    });
    session.on('Debugger.paused', ({ callFrames }) => {
      // Always continue, even if the page's own `debugger` statement caused the pause, because nobody else could resume
      // it.
      session.tell('Debugger.resume');
      // If the page responded before the pause took effect, no callbacks are waiting any more.
      if (this.blocked.size === 0) return;
      this.holdBlockWatches(session);
      const frames = (callFrames as PausedFrame[]).map((frame) => this.toCallFrame(frame));
      const waiting = [...this.blocked];
      this.blocked.clear();
      for (const tell of waiting) tell(frames);
    });
    this.begin();
  }

  /** Called when the page has a process: at the beginning, and again when a page is loaded after a crash. */
  begin(): void {
    this.isAlive = true;
    for (const heartbeat of this.heartbeats) heartbeat.begin(this.session!);
    if (this.blockWatches.size > 0) this.session!.tell('Debugger.enable');
  }

  /** Called when the page's process has ended. */
  end(): void {
    this.isAlive = false;
    this.process.forget();
    this.blocked.clear();
    for (const heartbeat of this.heartbeats) heartbeat.end();
  }

  getPid(): number | undefined {
    return this.isAlive ? this.process.read() : undefined;
  }

  /** Snapshots are taken one after the other, because the chunks don't contain the request that they belong to. */
  takeHeapSnapshot(onChunk: (chunk: string) => void): Promise<void> {
    const taken = this.snapshot.then(async () => {
      if (!this.session || !this.isAlive) throw new Error('There is no page to take a heap snapshot of.');
      // Wait until the page is free before pausing the heartbeats. A hung page can't start the snapshot anyway, and
      // must still be reported as hung. A timer runs only when the page is free.
      const whenFree = 'new Promise((resolve) => setTimeout(resolve))';
      await this.session.send('Runtime.evaluate', { expression: whenFree, awaitPromise: true, disableBreaks: true });
      this.onChunk = onChunk;
      for (const heartbeat of this.heartbeats) heartbeat.isHeld = true;
      try {
        await this.session.send('HeapProfiler.takeHeapSnapshot', { reportProgress: false });
      } finally {
        this.onChunk = undefined;
        for (const heartbeat of this.heartbeats) heartbeat.isHeld = false;
      }
    });
    this.snapshot = taken.catch(() => {});
    return taken;
  }

  watchForBlocks(thresholdMs: number, onBlocked: (frames: CallFrame[]) => void): Unsubscribe {
    const heartbeat = new Heartbeat(thresholdMs, (isBlocked) => {
      if (!isBlocked) return this.blocked.delete(onBlocked);
      this.blocked.add(onBlocked);
      this.session?.tell('Debugger.pause');
    });
    this.blockWatches.add(heartbeat);
    if (this.isAlive) {
      heartbeat.begin(this.session!);
      // Enable the debugger in advance, because a page that is stuck would not receive this command any more.
      this.session!.tell('Debugger.enable');
    }
    return () => {
      heartbeat.end();
      this.blockWatches.delete(heartbeat);
    };
  }

  private get heartbeats(): Heartbeat[] {
    return [this.heartbeat, ...this.blockWatches];
  }

  /**
   * Suspends the block watches until the page is free again. The page responds to the watches while it is paused,
   * although its code is still stuck, so they would report the same block again.
   */
  private holdBlockWatches(session: Session): void {
    const hold = (isHeld: boolean) => {
      for (const heartbeat of this.blockWatches) heartbeat.isHeld = isHeld;
    };
    hold(true);
    const release = () => hold(false);
    whenResponsive(session).then(release, release);
  }

  private toCallFrame({ functionName, location }: PausedFrame): CallFrame {
    const url = this.scripts.get(location.scriptId) ?? '';
    return { functionName, url, line: location.lineNumber + 1, column: (location.columnNumber ?? 0) + 1 };
  }
}
