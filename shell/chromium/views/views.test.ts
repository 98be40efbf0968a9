// Checks the views with a real browser: where their pages may go, what they may read, and how they end.
import { execFileSync } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { SchemeRequest, View } from '../../contract';
import { servePages } from '../testing/servePages';
import { startShell, type ShellUnderTest } from '../testing/shellUnderTest';
import type { Session } from '../connection';
import { SchemeRegistry } from '../requests';
import { ViewAddresses } from './viewAddresses';
import { ViewBrowser } from './viewBrowser';
import { awaitValue } from '@/test/support/awaitValue';

const PAGES: Record<string, string> = {
  '/a': '<title>A</title><a href="/b">Said by the page</a>',
  '/b': '<title>B</title>',
  '/locked': '<title>Staff only</title>',
};

let test: ShellUnderTest;
let view: View;
let web = '';
let asked: string[] = [];
const files: { url: string; view: SchemeRequest['view'] }[] = [];
const server = createServer((request, response) => {
  asked.push(request.url!);
  if (request.url === '/locked') response.setHeader('www-authenticate', 'Basic realm="Staff"').statusCode = 401;
  response.setHeader('content-type', 'text/html').end(PAGES[request.url!] ?? '');
});

/** Records all events of a view as `name value`. */
function record(of: View): string[] {
  const reported: string[] = [];
  const names = ['navigated', 'navigated-within', 'title-changed', 'new-window', 'will-navigate', 'gone'] as const;
  for (const name of names) {
    of.on(name, (details: Partial<Record<'url' | 'title' | 'reason', string>>) =>
      reported.push(`${name} ${details.url ?? details.title ?? details.reason}`),
    );
  }
  return reported;
}

/** Returns the text of a page with nested web components. */
const deepText = `function text(node) {
  return (node.data ?? '') + [...node.childNodes, ...(node.shadowRoot ? [node.shadowRoot] : [])].map(text).join('');
}`;

const pageOf = (of: View) => (of as unknown as { page: Promise<Session> }).page;

/** Runs a script with the rights of a user's click. */
async function run(expression: string): Promise<unknown> {
  const script = { expression, userGesture: true, awaitPromise: true, returnByValue: true };
  const { result } = await (await pageOf(view)).send('Runtime.evaluate', script);
  return (result as { value?: unknown }).value;
}

async function load(url: string, title: string): Promise<void> {
  view.load(url);
  await expect.poll(() => [view.getUrl(), view.getTitle()]).toEqual([url, title]);
}

const processes = (...marks: string[]) =>
  execFileSync('ps', ['-eo', 'pid=,args='], { encoding: 'utf8' })
    .split('\n')
    .filter((line) => [test.dir, '/views', ...marks].every((mark) => line.includes(mark)))
    .map((line) => Number.parseInt(line, 10));

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, resolve));
  web = `http://localhost:${(server.address() as AddressInfo).port}`;
  test = await startShell();
  servePages(test.shell, { 'index.html': '<title>Application</title>' });
  test.shell.schemes.declare([{ scheme: 'files', privileges: { standard: true, views: true } }]);
  test.shell.schemes.handle('files', (request) => {
    if (!request.url.endsWith('.ico')) files.push({ url: request.url, view: request.view });
    const isPage = new URL(request.url).pathname.endsWith('.html');
    const type = isPage ? 'text/html' : 'text/javascript';
    const body = isPage ? `<title>File</title><script src="beside.js"></script><a href="/two/b.html">two</a>` : '';
    const isMissing = request.url.includes('missing');
    return { status: isMissing ? 404 : 200, headers: { 'content-type': type }, body: isMissing ? '' : body };
  });
  await test.window.page.load('vexel://app/index.html');
});

afterAll(async () => {
  await test.end();
  server.close();
});

beforeEach(() => {
  view?.destroy();
  view = test.shell.views.create(test.window);
  asked = [];
  files.length = 0;
});

it('has no address, title or history at first, and then always reports the current ones', async () => {
  const reported = record(view);
  expect([view.getUrl(), view.getTitle(), view.canGoBack(), view.canGoForward()]).toEqual(['', '', false, false]);
  const states: boolean[][] = [];
  view.on('navigated', () => states.push([view.canGoBack(), view.canGoForward()]));
  await load(`${web}/a`, 'A');
  await run('document.links[0].click()');
  await expect.poll(() => view.getTitle()).toBe('B');
  await run('location.hash = "part"');
  await expect.poll(() => reported).toContain(`navigated-within ${web}/b#part`);
  view.goBack();
  view.goBack();
  await expect.poll(() => [view.getUrl(), view.getTitle()]).toEqual([`${web}/a`, 'A']);
  await expect
    .poll(() => states)
    .toEqual([
      [false, false],
      [true, false],
      [false, true],
    ]);
  view.goBack();
  view.goForward();
  await expect.poll(() => view.getTitle()).toBe('B');
});

it('asks before the page opens another document, and opens no window or program', async () => {
  await load(`${web}/a`, 'A');
  const reported = record(view);
  view.on('will-navigate', (event) => event.preventDefault());
  await run('document.links[0].click()');
  await expect.poll(() => reported).toEqual([`will-navigate ${web}/b`]);
  await run('window.open("/window"); window.open("mailto:a@b.example"); location.href = "tel:123"');
  await run('document.links[0].dispatchEvent(new MouseEvent("click", { ctrlKey: true, cancelable: true }))');
  await expect
    .poll(() => reported.slice(1))
    .toEqual([
      `new-window ${web}/window`,
      'new-window mailto:a@b.example',
      'new-window tel:123',
      `new-window ${web}/b`,
    ]);
  // The page still exists, and has not requested anything.
  await expect(run('document.title')).resolves.toBe('A');
  expect(asked.filter((url) => url !== '/favicon.ico')).toEqual(['/a']);
});

it("serves files according to the view's actual document, with a site for each top-level folder", async () => {
  await load('files://local/one/a%20b.html?q=1#part', 'File');
  const one = await run('localStorage.secret = 1, location.origin');
  const page = 'files://local/one/a%20b.html?q=1';
  expect(files.slice(0, 2)).toEqual([
    { url: page, view: { documentUrl: '', isNavigation: true } },
    { url: 'files://local/one/beside.js', view: { documentUrl: page, isNavigation: false } },
  ]);
  await run('history.replaceState(0, "", "/two/b.html"), fetch("/two/secret.js").then(() => {})');
  expect(files.at(-1)).toMatchObject({ url: 'files://local/two/secret.js', view: { documentUrl: page } });
  // A service worker that outlives its document would no longer belong to any document.
  await expect(run('navigator.serviceWorker.register("/one/w.js").then(() => "registered", () => "")')).resolves.toBe(
    '',
  );

  await run('document.links[0].click()');
  await expect.poll(() => files.at(-1)?.url).toBe('files://local/two/beside.js');
  expect(files.at(-1)!.view!.documentUrl).toBe('files://local/two/b.html');
  expect(await run('location.origin')).not.toBe(one);
  await expect(run('String(localStorage.secret)')).resolves.toBe('undefined');

  // If a web page requests a file, the request is reported with the address of the web page. The application's own
  // address can't be reached.
  await load(`${web}/a`, 'A');
  files.length = 0;
  await run(`fetch("${String(one)}/one/a.js", { mode: "no-cors" }).catch(() => {})`);
  expect(files).toMatchObject([{ view: { documentUrl: `${web}/a`, isNavigation: false } }]);
  await expect(run('fetch("https://app.vexel.localhost/index.html").catch(() => "none")')).resolves.toBe('none');
});

it('keeps the address of a page that cannot be loaded', async () => {
  const reported = record(view);
  await load('files://local/one/missing.html', '');
  view.load('http://localhost:9/');
  await expect
    .poll(() => reported)
    .toEqual(['navigated files://local/one/missing.html', 'navigated http://localhost:9/']);
  // The button "Back to safety" on a certificate warning opens this address.
  view.load('chrome://newtab/');
  await expect.poll(() => [reported.at(-1), view.getUrl()]).toEqual(['navigated ', '']);
  view.load('http://newtab.localhost:9/');
  await expect.poll(() => view.getUrl()).toBe('http://newtab.localhost:9/');
});

it("shows the server's own response if it asks for a password", () => load(`${web}/locked`, 'Staff only'));

it('frees the memory of objects that its page has logged', async () => {
  await load(`${web}/a`, 'A');
  await run('for (let at = 0; at < 4000; at++) console.log({ list: new Array(5000).fill(at + 0.5) })');
  const session = await pageOf(view);
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  expect(usedSize).toBeLessThan(100_000_000);
});

it('is suspended while it is hidden', async () => {
  await load(`${web}/a`, 'A');
  view.setBounds({ x: 0, y: 0, width: 300, height: 200 });
  const isStill = () => run('document.hidden && !document.hasFocus()');
  await expect.poll(isStill).toBe(true);
  view.show();
  await expect.poll(isStill).toBe(false);
  view.hide();
  await expect.poll(isStill).toBe(true);
});

it('recovers after its process or the whole browser has died, and leaves nothing behind', async () => {
  const other = test.shell.views.create(test.window);
  await load(`${web}/a`, 'A');
  const reported = record(view);
  const otherReported = record(other);
  // If a view is closed while its process is being looked up, the processes of the other views must still be found.
  const closing = test.shell.views.create(test.window);
  closing.load(`${web}/b`);
  await expect.poll(() => closing.getTitle()).toBe('B');
  closing.getPid();
  closing.destroy();
  await expect.poll(() => view.getPid()).toBeTypeOf('number');
  process.kill(view.getPid()!, 'SIGKILL');
  await expect.poll(() => reported).toEqual(['gone killed']);
  expect(otherReported).toEqual([]);
  view.reload();
  await expect.poll(() => reported).toContain('title-changed A');

  reported.length = 0;
  const [browser] = processes('--remote-debugging-pipe').filter((pid) => !processes('--type=').includes(pid));
  process.kill(browser!, 'SIGKILL');
  await expect.poll(() => reported).toEqual(['gone crashed']);
  view.stop();
  view.reload();
  await expect.poll(() => reported).toContain('title-changed A');
  // Nothing is reported for a page that had no address yet.
  expect(otherReported).toEqual([]);

  // Even a page that has stopped responding must not be left behind.
  const pid = await awaitValue(() => view.getPid());
  void run('for (;;);').catch(() => {});
  view.destroy();
  await expect.poll(() => processes('--type=renderer')).not.toContain(pid);
  other.destroy();
});

it('reports once that its browser does not start, and tries again on the next request', async () => {
  const onEnded = vi.fn();
  const options = { program: '/bin/false', profileDir: `${test.dir}/none`, headless: true, scaleFactor: 1 };
  const schemes = new SchemeRegistry();
  const context = { schemes, addresses: new ViewAddresses(schemes), warn: () => {} };
  const browser = new ViewBrowser(() => options, context, onEnded);
  await Promise.all([browser.open(), browser.open()].map((opened) => expect(opened).rejects.toThrow()));
  await expect.poll(() => onEnded).toHaveBeenCalledTimes(1);
  await expect(browser.open()).rejects.toThrow();
  await expect.poll(() => onEnded).toHaveBeenCalledTimes(2);
  await browser.end();
});

it('shows the developer tools in a separate window, which closes with the view', async () => {
  await load(`${web}/a`, 'A');
  view.openDevTools();
  const tools = await awaitValue(() => (view as unknown as { devTools?: { page: Promise<Session> } }).devTools?.page);
  const read = async () => {
    const { result } = await tools.send('Runtime.evaluate', { expression: `(${deepText})(document)` });
    return (result as { value?: unknown }).value;
  };
  await expect.poll(read).toContain('Said by the page');
  view.destroy();
  await expect.poll(() => processes('-tools-')).toEqual([]);
});
