// What is to be known of the page's program from outside: whether it answers, where it is stuck when it does not, which
// process runs it, and what its heap holds.
import type { CallFrame, Unsubscribe } from '../contract';
import { toAppUrl } from './addresses';
import type { Session } from './connection';
import { Heartbeat, signOfLife } from './heartbeat';
import { PageProcess } from './pageProcess';

/** Whoever recovers a hung page gives it half a minute more, and each sign of life wakes a computer that is idle. */
const HUNG_AFTER_MS = 10_000;

/** As the browser tells it, lines and columns counted from 0. */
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
  /** Those who wait to hear where the page is stuck. */
  private readonly blocked = new Set<(frames: CallFrame[]) => void>();
  /** The addresses of the page's scripts. */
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
      // Also where the program itself asks for a pause: nobody is there who could end it.
      session.tell('Debugger.resume');
      // Nobody waits for a pause that came too late, either.
      if (this.blocked.size === 0) return;
      this.holdBlockWatches(session);
      const frames = (callFrames as PausedFrame[]).map((frame) => this.toCallFrame(frame));
      const waiting = [...this.blocked];
      this.blocked.clear();
      for (const tell of waiting) tell(frames);
    });
    this.begin();
  }

  /** A page is there, the first one or one after a crash. */
  begin(): void {
    this.isAlive = true;
    for (const heartbeat of this.heartbeats) heartbeat.begin(this.session!);
    if (this.blockWatches.size > 0) this.session!.tell('Debugger.enable');
  }

  /** The page's process has ended. */
  end(): void {
    this.isAlive = false;
    this.process.forget();
    this.blocked.clear();
    for (const heartbeat of this.heartbeats) heartbeat.end();
  }

  getPid(): number | undefined {
    return this.isAlive ? this.process.read() : undefined;
  }

  /** One after the other, since the parts don't tell whose they are. */
  takeHeapSnapshot(onChunk: (chunk: string) => void): Promise<void> {
    const taken = this.snapshot.then(async () => {
      if (!this.session || !this.isAlive) throw new Error('There is no page to take a heap snapshot of.');
      // A page that hangs would not begin, and must go on counting as hung. No timer runs before it is free.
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
      // Now, since a page that is stuck would not hear it any more.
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

  /** A page that is paused answers, though its program is as stuck as before: only a new answer tells that it is free. */
  private holdBlockWatches(session: Session): void {
    const hold = (isHeld: boolean) => {
      for (const heartbeat of this.blockWatches) heartbeat.isHeld = isHeld;
    };
    hold(true);
    const release = () => hold(false);
    signOfLife(session).then(release, release);
  }

  private toCallFrame({ functionName, location }: PausedFrame): CallFrame {
    const url = this.scripts.get(location.scriptId) ?? '';
    return { functionName, url, line: location.lineNumber + 1, column: (location.columnNumber ?? 0) + 1 };
  }
}
