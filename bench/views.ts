// Measures embedded views: how quickly the window shows what their pages draw, and whether they slow
// down the conversation.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { viewArguments } from '@/shell/chromium/browserArguments';
import { BrowserProcess } from '@/shell/chromium/browserProcess';
import type { Session } from '@/shell/chromium/connection';
import { findBrowser } from '@/shell/chromium/findBrowser.mjs';
import type { ChromiumPage } from '@/shell/chromium/page';
import { servePages } from '@/shell/chromium/testing/servePages';
import { startShell } from '@/shell/chromium/testing/shellUnderTest';
import { inTemporaryFolder, median, type Measurement } from './measurement';
import { timeChunks } from './streaming';
import { withNewApplication } from './windows';

const SIZE = { width: 640, height: 500 };
const KEYS = 40;
const SCROLLING_MS = 3000;

const SITE = `<!doctype html><title>Bench</title><style>textarea { caret-color: transparent }</style>
  <textarea autofocus></textarea><p>${'All work is done in small steps. '.repeat(2000)}
  <script>
    if (location.hash === '#scroll') (function scroll(now) {
      scrollTo(0, 1000 + 900 * Math.sin(now / 700));
      requestAnimationFrame(scroll);
    })(0);
  </script>`;

async function withSite<T>(work: (url: string) => Promise<T>): Promise<T> {
  const server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(SITE));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  try {
    return await work(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  } finally {
    server.closeAllConnections();
    server.close();
  }
}

interface Shown {
  load(url: string): Promise<unknown>;
  /** Receives the browser's own input events. */
  session: Session;
  /** Called for each frame that arrives. */
  onFrame: () => void;
}

interface Figures {
  key: number;
  /** The time between two frames. */
  frame: number;
}

async function measure(shown: Shown, url: string): Promise<Figures> {
  await shown.load(url);
  await delay(1500);
  const times: number[] = [];
  for (let count = 0; count < KEYS; count++) {
    const start = performance.now();
    const arrived = new Promise<void>((resolve) => (shown.onFrame = resolve));
    void shown.session.send('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key: 'a',
      text: 'a',
      code: 'KeyA',
      windowsVirtualKeyCode: 65,
    });
    await arrived;
    times.push(performance.now() - start);
    await delay(40 + Math.random() * 20);
  }
  await shown.load('about:blank');
  await shown.load(`${url}#scroll`);
  await delay(1000);
  let frames = 0;
  shown.onFrame = () => (frames += 1);
  await delay(SCROLLING_MS);
  return { key: median(times), frame: SCROLLING_MS / frames };
}

/** Measures a page in the same browser, but doesn't draw its frames. */
const measureBare = (url: string): Promise<Figures> =>
  inTemporaryFolder(async (dir) => {
    const process = await BrowserProcess.start({
      program: findBrowser() ?? '',
      profileDir: path.join(dir, 'bare'),
      args: viewArguments(1),
    });
    try {
      const { browser } = process.connection;
      const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', newWindow: true });
      const session = await browser.attach(String(targetId));
      const shown: Shown = { session, load: (to) => session.send('Page.navigate', { url: to }), onFrame: () => {} };
      session.on('Page.screencastFrame', ({ sessionId: frame }) => {
        session.tell('Page.screencastFrameAck', { sessionId: frame });
        shown.onFrame();
      });
      await session.send('Page.enable');
      await session.send('Emulation.setDeviceMetricsOverride', { ...SIZE, deviceScaleFactor: 1, mobile: false });
      await session.send('Page.startScreencast', { format: 'png' });
      return await measure(shown, url);
    } finally {
      await process.end();
    }
  });

/** Reports each drawn frame at the end of the window's own frame. */
const REPORT_DRAWING = `{
  const { drawImage } = CanvasRenderingContext2D.prototype;
  CanvasRenderingContext2D.prototype.drawImage = function (...drawn) {
    drawImage.apply(this, drawn);
    requestAnimationFrame(() => setTimeout(() => bridge.send('drawn')));
  };
}`;

async function measureView(url: string): Promise<Figures> {
  const { shell, window, end } = await startShell();
  try {
    servePages(shell, { 'index.html': '<!doctype html><main><p>text</main>' });
    await window.page.load('vexel://app/index.html');
    const page = window.page as ChromiumPage;
    const { session } = page as unknown as { session: Session };
    const view = shell.views.create(window);
    const shown: Shown = { session, load: async (to) => view.load(to), onFrame: () => {} };
    shell.channels.on('drawn', () => shown.onFrame());
    await page.evaluate(REPORT_DRAWING);
    view.setBounds({ x: 20, y: 20, ...SIZE });
    view.show();
    await delay(500);
    for (const type of ['mousePressed', 'mouseReleased'])
      await session.send('Input.dispatchMouseEvent', { type, x: 300, y: 300, button: 'left', clickCount: 1 });
    return await measure(shown, url);
  } finally {
    await end();
  }
}

export const benchViewInput = (): Promise<Measurement[]> =>
  withSite(async (url) => {
    const bare = await measureBare(url);
    const view = await measureView(url);
    const note = 'baseline: the frame arrives, but is not drawn';
    return [
      {
        name: 'typing a character in an embedded view',
        unit: 'ms',
        value: view.key,
        base: bare.key,
        aim: { ratio: 2 },
        note,
      },
      {
        name: 'time between two frames of a scrolling view',
        unit: 'ms',
        value: view.frame,
        base: bare.frame,
        aim: { ratio: 1.25 },
        note,
      },
    ];
  });

/** Measures the time until a chunk is on the screen, in a chat whose work panel shows this address. */
const timeBeside = (url?: string): Promise<number> =>
  withNewApplication(async ({ page }) => {
    const prompt = async (text: string) => {
      await page.getByRole('textbox', { name: /prompt input/i }).fill(text);
      await page.keyboard.press('Enter');
    };
    await prompt('Hello');
    await page.getByText('You wrote: “Hello”.').waitFor();
    await page.getByRole('button', { name: 'Expand work panel' }).click();
    await page.getByRole('button', { name: 'Open new tab' }).click();
    await page.getByRole('menuitem', { name: 'Browser' }).click();
    if (url) {
      await page.keyboard.type(url);
      await page.keyboard.press('Enter');
      await page.getByRole('tab', { name: 'Bench' }).waitFor();
    }
    const { delays } = await timeChunks(page, prompt);
    return median(delays.slice(10));
  });

export const benchBesideView = (): Promise<Measurement> =>
  withSite(async (url) => ({
    name: 'showing a streamed chunk beside a scrolling view',
    unit: 'ms',
    base: await timeBeside(),
    value: await timeBeside(`${url}#scroll`),
    aim: { ratio: 1.3 },
    note: 'baseline: beside an empty tab',
  }));
