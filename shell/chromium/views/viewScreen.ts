// Brings a view's picture into the window. Frames take a road of their own beside the stream of messages; the browser
// sends the next one when the window has drawn the last.
import type { Rectangle } from '../../contract';
import type { ViewFrame, ViewPlace } from '../../wire';
import type { Session } from '../connection';
import type { ChromiumPage } from '../page';

/** Text must stay as sharp as the window's own. */
const JPEG_QUALITY = 92;

export class ViewScreen {
  private session?: Session;
  private scaleFactor = 1;
  private bounds?: Rectangle;

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
  ) {}

  /** Where the view stands in the window; nowhere while it is hidden. */
  place(bounds: Rectangle | undefined): void {
    this.bounds = bounds;
    const place: ViewPlace = { id: this.id, bounds: bounds && this.toPagePixels(bounds) };
    this.page.sendOwn('view', place);
    this.apply();
  }

  async connect(session: Session, scaleFactor: number): Promise<void> {
    this.session = session;
    this.scaleFactor = scaleFactor;
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      const frame: ViewFrame = { id: this.id, data: String(data) };
      void this.page.drawView(frame).finally(() => session.tell('Page.screencastFrameAck', { sessionId }));
    });
    this.apply();
  }

  disconnect(): void {
    this.session = undefined;
  }

  private apply(): void {
    const { session, bounds, scaleFactor } = this;
    if (!session) return;
    if (!bounds || bounds.width === 0 || bounds.height === 0) {
      session.tell('Page.stopScreencast');
      return;
    }
    const { width, height } = bounds;
    session.tell('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: scaleFactor,
      mobile: false,
    });
    session.tell('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY });
  }

  private toPagePixels({ x, y, width, height }: Rectangle): Rectangle {
    const zoom = this.page.getZoomFactor();
    return { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom };
  }
}
