// Streams the images of a view into the window. While two images are unacknowledged, the browser sends no more, and it
// never sends the changes that it has skipped. So each image is acknowledged immediately, and after several images in
// quick succession, the current one is requested again.
import type { Rectangle, Unsubscribe } from '../../contract';
import type { ViewPlace } from '../../viewWire';
import type { Params, Session } from '../connection';
import type { ChromiumPage } from '../page';
import { ViewPictures } from './viewPictures';

/** PNG keeps text as sharp as in the window itself, and is even smaller for pages with text. */
const LOSSLESS = { format: 'png' };
/** For photos and videos, which would be ten times as large as PNG. */
const SMALL = { format: 'jpeg', quality: 92 };
/** If a PNG image has more bytes per pixel than this, JPEG is used instead. Dense text needs 0.45, a photo 1.5. */
const LARGE_PICTURE = 0.75;

/** If two images arrive within this time, a third one may have been skipped. */
const BURST_MS = 100;
/** After a burst, the time until the current image is requested again. */
const REFRESH_DELAY_MS = 200;

export class ViewScreen {
  private session?: Session;
  private scaleFactor = 1;
  private bounds?: Rectangle;
  private isOn = false;
  private format: Params = LOSSLESS;
  private isLoading = false;
  private lastPictureAt = 0;
  private restartTimer?: NodeJS.Timeout;
  private readonly pictures: ViewPictures;
  private readonly stopWatching: Unsubscribe[];

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
  ) {
    this.pictures = new ViewPictures(page);
    const placeAgain = () => this.place(this.bounds);
    // Send the position again to a new page in the window, because it doesn't know the views yet.
    this.stopWatching = [page.on('zoom-changed', placeAgain), page.on('navigated', placeAgain)];
  }

  /** Sets the position of the view in the window; undefined while it is hidden. */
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
      this.restartAfterBurst();
      if (picture.length > width * height * scaleFactor ** 2 * LARGE_PICTURE && this.format !== SMALL) {
        this.format = SMALL;
        this.restartScreencast();
      }
    });
    session.on('Page.loadEventFired', () => (this.format = LOSSLESS));
    // Don't restart the stream while the page is loading. If an image is requested while documents are being replaced,
    // the browser may never send one again.
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === mainFrame) this.isLoading = true;
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== mainFrame) return;
      this.isLoading = false;
      this.restartScreencast();
    });
    this.apply();
  }

  disconnect(): void {
    clearTimeout(this.restartTimer);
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
    if (this.isOn === Boolean(bounds)) {
      // A running stream may omit the last of several sizes in quick succession, and a page that doesn't change sends
      // no other image.
      this.restartScreencast();
      return;
    }
    this.isOn = Boolean(bounds);
    if (this.isOn) session.tell('Page.startScreencast', this.format);
    else session.tell('Page.stopScreencast');
  }

  private restartAfterBurst(): void {
    const now = performance.now();
    clearTimeout(this.restartTimer);
    if (now - this.lastPictureAt < BURST_MS)
      this.restartTimer = setTimeout(() => this.restartScreencast(), REFRESH_DELAY_MS);
    this.lastPictureAt = now;
  }

  /** Restarts the stream, which sends the current image. */
  private restartScreencast(): void {
    if (!this.isOn || this.isLoading) return;
    this.session?.tell('Page.stopScreencast');
    this.session?.tell('Page.startScreencast', this.format);
  }
}
