import { expect, it, vi } from 'vitest';
import { captureWindow } from './windowCapture';

const png = (text: string) => `data:image/png;base64,${Buffer.from(text).toString('base64')}`;

function windowAt(zoom: number) {
  const pictures = ['early', 'window'];
  return {
    getContentSize: () => ({ width: 800, height: 600 }),
    page: { getZoomFactor: () => zoom, capture: async () => Buffer.from(pictures.shift()!) },
  };
}

it("returns the position of an embedded view in the page's own pixels", async () => {
  const bounds = { x: 500, y: 60, width: 250, height: 500 };
  const view = { captureScreenshot: async () => ({ bounds, dataUrl: png('view') }) };
  expect(await captureWindow(windowAt(1.25), view)).toEqual({
    main: png('window'),
    contentSize: { width: 800, height: 600 },
    browserViews: [{ bounds: { x: 400, y: 48, width: 200, height: 400 }, dataUrl: png('view') }],
  });
});

it('leaves out a view that is hidden or hangs', async () => {
  vi.useFakeTimers();
  for (const captureScreenshot of [async () => null, () => new Promise<never>(() => {})]) {
    const captured = captureWindow(windowAt(1), { captureScreenshot });
    await vi.runAllTimersAsync();
    expect(await captured).toMatchObject({ main: png('window'), browserViews: [] });
  }
  vi.useRealTimers();
});
