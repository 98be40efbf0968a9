// Tracks the frames in a view. Frames of other sites are separate targets, which must be prepared like the page itself.
// For each frame, this also records the address of its actual document, whatever the document claims.
import { setTimeout as delay } from 'node:timers/promises';
import type { Params, Session } from '../connection';

/** A document that has not arrived after this time has become a download or was cancelled. */
const ARRIVAL_TIMEOUT_MS = 1000;

interface Frame {
  parentId?: string;
  /** The address of its current document. */
  url: string;
}

export class ViewFrames {
  private readonly frames = new Map<string, Frame>();
  /** Resolves when the page's next document, which has already been answered, has replaced the current one. */
  arrival: Promise<unknown> = Promise.resolve();
  private onArrival?: () => void;

  /** `prepare` runs for the page and for each frame that has its own session, before its document starts. */
  constructor(
    mainFrame: string,
    private readonly prepare: (session: Session) => Promise<unknown>,
  ) {
    this.frames.set(mainFrame, { url: '' });
  }

  async open(session: Session): Promise<void> {
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      // A frame that moves to its own session is attached a second time.
      if (!this.frames.has(String(frameId))) {
        this.frames.set(String(frameId), { parentId: String(parentFrameId), url: '' });
      }
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      const { id, parentId, url } = frame as Frame & { id: string };
      if (parentId === undefined) this.frames.clear();
      this.frames.set(id, { parentId, url });
      if (parentId === undefined) this.onArrival?.();
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.frames.delete(String(frameId));
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }: Params) => {
      const inner = session.sibling(String(sessionId));
      // This fails only if the frame has been removed in the meantime.
      if ((targetInfo as { type: string }).type === 'iframe') this.open(inner).catch(() => {});
      inner.tell('Runtime.runIfWaitingForDebugger');
    });
    await Promise.all([
      session.send('Page.enable'),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // Workers wait for the debugger even if they aren't listed here.
        filter: [{ type: 'iframe' }, { type: 'worker' }],
      }),
      this.prepare(session),
    ]);
  }

  /** The new document may request images and scripts before the browser has reported it. */
  expectDocument(): void {
    this.arrival = Promise.race([
      new Promise<void>((resolve) => (this.onArrival = resolve)),
      delay(ARRIVAL_TIMEOUT_MS),
    ]);
  }

  has(frameId: string): boolean {
    return this.frames.has(frameId);
  }

  /**
   * Returns the document that a frame belongs to. Frames without an address of their own (blank or written by a script)
   * belong to the surrounding document.
   */
  documentOf(frameId: string): string | undefined {
    const frame = this.frames.get(frameId);
    if (!frame?.parentId || /^https?:/.test(frame.url)) return frame?.url;
    return this.documentOf(frame.parentId);
  }
}
