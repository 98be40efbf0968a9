// Brings a view's picture into the window. The browser sends no more while two pictures wait for their word of receipt,
// and never again what has changed meanwhile: so each gets it at once, and after many the browser is asked once more.
import type { Rectangle, Unsubscribe } from '../../contract';
import type { ViewPlace } from '../../viewWire';
import type { Params, Session } from '../connection';
import type { ChromiumPage } from '../page';
import { ViewPictures } from './viewPictures';

/** Keeps text as sharp as the window's own, and a page of text is even smaller so. */
const LOSSLESS = { format: 'png' };
/** For photos and films, which would be ten times as large. */
const SMALL = { format: 'jpeg', quality: 92 };
/** Bytes for each pixel; dense text has 0.45, a photo 1.5. */
const LARGE = 0.75;

/** While two pictures that come closer together were on their way, a third may have been left out. */
const CLOSE_MS = 100;
/** So long after the last of them, the browser is asked what stands there now. */
const QUIET_MS = 200;

export class ViewScreen {
  private session?: Session;
  private scaleFactor = 1;
  private bounds?: Rectangle;
  private isOn = false;
  private format: Params = LOSSLESS;
  private isLoading = false;
  private lastPictureAt = 0;
  private lookingAgain?: NodeJS.Timeout;
  private readonly pictures: ViewPictures;
  private readonly stopWatching: Unsubscribe[];

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
  ) {
    this.pictures = new ViewPictures(page);
    const placeAnew = () => this.place(this.bounds);
    // A new page knows of no view.
    this.stopWatching = [page.on('zoom-changed', placeAnew), page.on('navigated', placeAnew)];
  }

  /** Where the view stands in the window; nowhere while it is hidden. */
  place(bounds: Rectangle | undefined): void {
    this.bounds = bounds && bounds.width > 0 && bounds.height > 0 ? bounds : undefined;
    const { id, page, pictures } = this;
    const place: ViewPlace = { id, bounds: this.bounds, zoom: page.getZoomFactor(), pictures: pictures.path };
    page.sendOwn('view', place);
    this.apply();
  }

  connect(session: Session, mainFrame: string, scaleFactor: number): void {
    this.session = session;
    this.scaleFactor = scaleFactor;
    this.isOn = false;
    this.isLoading = false;
    session.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
      session.tell('Page.screencastFrameAck', { sessionId });
      const { deviceWidth: width, deviceHeight: height } = metadata as { deviceWidth: number; deviceHeight: number };
      const picture = Buffer.from(String(data), 'base64');
      this.pictures.add({ width, height }, picture);
      this.lookAgainAfterMany();
      if (picture.length > width * height * scaleFactor ** 2 * LARGE && this.format !== SMALL) {
        this.format = SMALL;
        this.beginAnew();
      }
    });
    session.on('Page.loadEventFired', () => (this.format = LOSSLESS));
    // Not sooner: whoever asks for a picture while documents are being exchanged may never get one again.
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === mainFrame) this.isLoading = true;
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== mainFrame) return;
      this.isLoading = false;
      this.beginAnew();
    });
    this.apply();
  }

  disconnect(): void {
    clearTimeout(this.lookingAgain);
    this.session = undefined;
  }

  end(): void {
    this.disconnect();
    for (const stop of this.stopWatching) stop();
    this.pictures.end();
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

  private lookAgainAfterMany(): void {
    const now = performance.now();
    clearTimeout(this.lookingAgain);
    if (now - this.lastPictureAt < CLOSE_MS) this.lookingAgain = setTimeout(() => this.beginAnew(), QUIET_MS);
    this.lastPictureAt = now;
  }

  /** With a picture of what stands there now. */
  private beginAnew(): void {
    if (!this.isOn || this.isLoading) return;
    this.session?.tell('Page.stopScreencast');
    this.session?.tell('Page.startScreencast', this.format);
  }
}
