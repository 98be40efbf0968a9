// Tracks the frames in a view. Frames of other sites are separate targets, which must be prepared like the page itself.
// For each frame, this also records the address of its document as the browser reports it, because a document can claim
// another one.
import { setTimeout as delay } from 'node:timers/promises';
import type { Params, Session } from '../connection';

/** If a document hasn't arrived after this time, it has become a download or was cancelled. */
const ARRIVAL_TIMEOUT_MS = 1000;

interface Frame {
  parentId?: string;
  /** The address of its current document. */
  url: string;
}

export class ViewFrames {
  private readonly frames = new Map<string, Frame>();
  /** Resolves when the document that the page has just received has replaced the current one. */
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
      // When a frame moves to its own session, the browser reports it again. Keep its address.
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
        // Workers wait for the debugger in any case, so list them here to let them continue.
        filter: [{ type: 'iframe' }, { type: 'worker' }],
      }),
      this.prepare(session),
    ]);
  }

  /**
   * Called when the page receives its next document. This document may request images and scripts before the browser
   * reports it, so these requests wait for `arrival`.
   */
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
