// The frames within a view. Those of other sites are targets of their own, which must be prepared like the page; and
// for every frame it is known which document speaks through it, whatever that document says of its own address.
import { setTimeout as delay } from 'node:timers/promises';
import type { Params, Session } from '../connection';

/** A document that is not there by then became a download, or was called off. */
const ARRIVAL_MS = 1000;

interface Frame {
  parentId?: string;
  /** Of the document that it committed last. */
  url: string;
}

export class ViewFrames {
  private readonly frames = new Map<string, Frame>();
  /** Settles when the page's next document, whose answer is on its way, has taken the place of the last. */
  arrival: Promise<unknown> = Promise.resolve();
  private onArrival?: () => void;

  /** `prepare` runs for the page and for each frame that has a session of its own, before its document begins. */
  constructor(
    mainFrame: string,
    private readonly prepare: (session: Session) => Promise<unknown>,
  ) {
    this.frames.set(mainFrame, { url: '' });
  }

  async open(session: Session): Promise<void> {
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      // A frame that moves to a session of its own is attached once more.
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
      // A frame that goes meanwhile needs nothing more.
      if ((targetInfo as { type: string }).type === 'iframe') this.open(inner).catch(() => {});
      inner.tell('Runtime.runIfWaitingForDebugger');
    });
    await Promise.all([
      session.send('Page.enable'),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // Workers wait too, named here or not.
        filter: [{ type: 'iframe' }, { type: 'worker' }],
      }),
      this.prepare(session),
    ]);
  }

  /** The new document may ask for its pictures and scripts before the browser has told that it is there. */
  expectDocument(): void {
    this.arrival = Promise.race([new Promise<void>((resolve) => (this.onArrival = resolve)), delay(ARRIVAL_MS)]);
  }

  has(frameId: string): boolean {
    return this.frames.has(frameId);
  }

  /** Frames that came without an address (blank, written by script) act for the document around them. */
  documentOf(frameId: string): string | undefined {
    const frame = this.frames.get(frameId);
    if (!frame?.parentId || /^https?:/.test(frame.url)) return frame?.url;
    return this.documentOf(frame.parentId);
  }
}
