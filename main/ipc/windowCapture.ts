// A picture of the window for a bug report. An embedded view is no part of the window's page and comes beside it.
import { withDeadline } from '@/main/core/withDeadline';
import type { BrowserViewController } from '@/main/workspace/browserViews/browserViewController';
import type { WindowCapture } from '@/shared/types/telemetry';
import type { AppWindow } from '@/shell/contract';

/** The page of a view may hang, which can be just what the report is about. */
const VIEW_DEADLINE_MS = 5_000;

export async function captureWindow(
  window: Pick<AppWindow, 'getContentSize'> & { page: Pick<AppWindow['page'], 'capture' | 'getZoomFactor'> },
  view: Pick<BrowserViewController, 'captureScreenshot'> | undefined,
): Promise<WindowCapture> {
  // The first picture may still show what has just been closed.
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
  const picture = view && withDeadline(VIEW_DEADLINE_MS, view.captureScreenshot(), 'The view gave no picture.');
  const screenshot = await picture?.catch(() => null);
  if (!screenshot) return [];
  const { bounds, dataUrl } = screenshot;
  // Views stand in pixels of the desktop.
  const { x, y, width, height } = bounds;
  return [{ bounds: { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom }, dataUrl }];
}
