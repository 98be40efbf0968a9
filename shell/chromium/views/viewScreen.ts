// Brings a view's picture into the window. Frames take a road of their own beside the stream of messages. The browser
// has at most two of them on the way, so the window is never behind by more.
import type { Rectangle, Unsubscribe } from '../../contract';
import type { ViewPlace } from '../../wire';
import type { Params, Session } from '../connection';
import type { ChromiumPage } from '../page';

/** Keeps text as sharp as the window's own, and a page of text is even smaller so. */
const LOSSLESS = { format: 'png' };
/** For photos and films, which would be ten times as large. */
const SMALL = { format: 'jpeg', quality: 92 };
/** Characters of base64 for each pixel; dense text has 0.6, a photo 2. */
const LARGE = 1;

export class ViewScreen {
  private session?: Session;
  private scaleFactor = 1;
  private bounds?: Rectangle;
  private isOn = false;
  private format: Params = LOSSLESS;
  private readonly stopWatchingZoom: Unsubscribe;

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
  ) {
    this.stopWatchingZoom = page.on('zoom-changed', () => this.place(this.bounds));
  }

  /** Where the view stands in the window; nowhere while it is hidden. */
  place(bounds: Rectangle | undefined): void {
    this.bounds = bounds && bounds.width > 0 && bounds.height > 0 ? bounds : undefined;
    const place: ViewPlace = { id: this.id, bounds: this.bounds, zoom: this.page.getZoomFactor() };
    this.page.sendOwn('view', place);
    this.apply();
  }

  connect(session: Session, scaleFactor: number): void {
    this.session = session;
    this.scaleFactor = scaleFactor;
    this.isOn = false;
    session.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
      const { deviceWidth: width, deviceHeight: height } = metadata as { deviceWidth: number; deviceHeight: number };
      const drawn = this.page.drawView({ id: this.id, data: String(data), width, height });
      void drawn.then(() => session.tell('Page.screencastFrameAck', { sessionId }));
      if (String(data).length > width * height * scaleFactor ** 2 * LARGE) this.setFormat(SMALL);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if ((frame as { parentId?: string }).parentId === undefined) this.setFormat(LOSSLESS);
    });
    this.apply();
  }

  disconnect(): void {
    this.session = undefined;
  }

  end(): void {
    this.disconnect();
    this.stopWatchingZoom();
    this.page.sendOwn('view-gone', this.id);
  }

  private apply(): void {
    const { session, bounds, scaleFactor } = this;
    if (!session) return;
    if (bounds) {
      const { width, height } = bounds;
      const metrics = { width, height, deviceScaleFactor: scaleFactor, mobile: false };
      session.tell('Emulation.setDeviceMetricsOverride', metrics);
    }
    if (this.isOn === Boolean(bounds)) return;
    this.isOn = Boolean(bounds);
    if (this.isOn) session.tell('Page.startScreencast', this.format);
    else session.tell('Page.stopScreencast');
  }

  private setFormat(format: Params): void {
    if (format === this.format) return;
    this.format = format;
    if (this.isOn) this.session?.tell('Page.startScreencast', format);
  }
}
