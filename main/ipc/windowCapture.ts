// Takes a screenshot of the window for a bug report. An embedded view isn't part of the window's page, so it has its
// own image.
import { withDeadline } from '@/main/core/withDeadline';
import type { BrowserViewController } from '@/main/workspace/browserViews/browserViewController';
import type { WindowCapture } from '@/shared/types/telemetry';
import type { AppWindow } from '@/shell/contract';

/** The page in a view may hang, which may be the very reason for the report. */
const VIEW_DEADLINE_MS = 5_000;

export async function captureWindow(
  window: Pick<AppWindow, 'getContentSize'> & { page: Pick<AppWindow['page'], 'capture' | 'getZoomFactor'> },
  view: Pick<BrowserViewController, 'captureScreenshot'> | undefined,
): Promise<WindowCapture> {
  // The first image may still show something that has just been closed, such as a menu.
  await window.page.capture();
  const png = await window.page.capture();
  return {
    main: `data:image/png;base64,${Buffer.from(png).toString('base64')}`,
    contentSize: window.getContentSize(),
    browserViews: await captureView(view, window.page.getZoomFactor()),
  };
}

async function captureView(
  view: Pick<BrowserViewController, 'captureScreenshot'> | undefined,
  zoom: number,
): Promise<WindowCapture['browserViews']> {
  const picture = view && withDeadline(VIEW_DEADLINE_MS, view.captureScreenshot(), 'The view returned no image.');
  const screenshot = await picture?.catch(() => null);
  if (!screenshot) return [];
  const { bounds, dataUrl } = screenshot;
  // The bounds of views are in pixels of the screen, not of the page.
  const { x, y, width, height } = bounds;
  return [{ bounds: { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom }, dataUrl }];
}
