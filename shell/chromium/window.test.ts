// Checks the window with a real Chromium: messages, their order and their senders, and the user's actions.
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page as TestPage } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { AppWindow, PageEvents, Shell } from '../contract';
import { BODY_PART_BYTES } from '../wire';
import { startPage } from './browserArguments';
import type { ChromiumPage } from './page';
import { servePages } from './testing/servePages';
import { startShell, type ShellUnderTest } from './testing/shellUnderTest';

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

let test: ShellUnderTest;
let shell: Shell;
let window: AppWindow;

beforeAll(async () => {
  test = await startShell();
  ({ shell, window } = test);
  servePages(shell, {
    'index.html': `<!doctype html><title>Test</title><p>text</p><textarea id="field">some text</textarea>
      <a id="away" href="https://example.com/page">away</a> <a id="other" href="vexel://app/other.html">other</a>`,
    'other.html': '<!doctype html><p>other</p>',
    'frames.html':
      '<!doctype html><iframe src="/other.html"></iframe><iframe sandbox="allow-scripts" src="/other.html"></iframe><img src="attachment://pixel">',
  });
  shell.schemes.handle('attachment', () => ({ status: 200, headers: { 'content-type': 'image/png' }, body: PIXEL }));
  shell.channels.handle('echo', (_sender, value) => value);
  shell.channels.handle('who', (sender) => sender.frameUrl);
});

afterAll(() => test.end());

const inPage = (script: string) => window.page.evaluate(script);

it("ignores the browser's start page, which may appear after the shell has connected", async () => {
  const loaded: string[] = [];
  const stop = window.page.on('loaded', ({ url }) => loaded.push(url));
  // This waits until the shell has connected.
  await inPage('');
  const browser = await test.attach();
  await browser.contexts()[0]!.pages()[0]!.goto(startPage('Shell test'));
  await browser.close();
  await window.page.load('vexel://app/other.html');
  await expect.poll(() => loaded).not.toEqual([]);
  expect(loaded).toEqual(['vexel://app/other.html']);
  stop();
});

it('shows the application again if a reload brings back the start page', async () => {
  const title = () => inPage('document.title');
  await window.page.load('vexel://app/index.html');
  await expect.poll(title).toBe('Test');
  const browser = await test.attach();
  await browser.contexts()[0]!.pages()[0]!.goto(startPage('Shell test'));
  await expect.poll(title).toBe('Test');
  await browser.close();
});

it("shows the window's background colour until a page draws its own", async () => {
  await window.page.load('vexel://app/other.html');
  // The new page is not captured before it has drawn something.
  await inPage('new Promise(requestAnimationFrame)');
  const capture = async () => Buffer.from(await window.page.capture()).toString('base64');
  const undecided = await capture();
  await inPage("void (document.body.style.background = '#1a1a23')");
  await expect.poll(capture).toBe(undecided);
});

describe('values and their order', () => {
  beforeAll(() => window.page.load('vexel://app/index.html'));

  it('keeps bytes, null, undefined and NaN at any depth, in both directions', async () => {
    const received = vi.fn();
    shell.channels.on('received', (_sender, value) => received(value));
    const value = {
      none: undefined,
      nothing: null,
      bytes: new Uint8Array([0, 255]),
      deep: [{ buffer: new Uint8Array([7]).buffer, $: 'mine', not: NaN }, undefined],
    };
    const script = `bridge.subscribe('value', (value) => {
      bridge.send('received', [value, 'none' in value, value.bytes instanceof Uint8Array, value.deep[0].buffer instanceof ArrayBuffer]);
    })`;
    await inPage(`void ${script}`);
    window.page.send('value', value);
    await expect.poll(() => received).toHaveBeenCalledWith([value, true, true, true]);
  });

  it('delivers pushes and replies in the order in which they were sent, however large', async () => {
    const large = 'x'.repeat(BODY_PART_BYTES);
    shell.channels.handle('snapshot', () => {
      for (let at = 0; at < 5000; at += 1) window.page.send('count', at);
      window.page.send('count', large);
      // The reply is sent after this handler has returned, and before this event.
      setImmediate(() => window.page.send('count', 'after'));
      return { large: large.slice(-1_000_000) };
    });
    const seen = await inPage(`new Promise((done) => {
      const seen = [];
      const add = (item) => { seen.push(item); if (item === 'after') done(seen); };
      bridge.subscribe('count', (value) => add(value.length > 9 ? 'large push' : value));
      bridge.invoke('snapshot').then(({ large }) => add('reply ' + large.length));
    })`);
    expect(seen).toEqual([...Array(5000).keys(), 'large push', 'reply 1000000', 'after']);
  });

  it('replaces a waiting value that has the same key', async () => {
    for (let at = 0; at < 10; at += 1) window.page.send('output', `${at}`.padEnd(BODY_PART_BYTES), 'key');
    window.page.send('output', 'end');
    const seen = (await inPage(`new Promise((done) => {
      const seen = [];
      bridge.subscribe('output', (value) => { seen.push(value.trim()); if (value === 'end') done(seen); });
    })`)) as string[];
    // The first ones may have been sent immediately.
    expect(seen.slice(-2)).toEqual(['9', 'end']);
    expect(seen.length).toBeLessThan(5);
  });

  it('frees the memory of values that the page has processed', async () => {
    const browser = await test.attach();
    const [context] = browser.contexts();
    const session = await context!.newCDPSession(context!.pages()[0]!);
    const heapAfterOutput = async () => {
      for (let at = 0; at < 600; at += 1) window.page.send('output', `${at}`.padEnd(200_000));
      window.page.send('output', 'end');
      await inPage(`new Promise((done) => {
        bridge.subscribe('output', (value) => { if (value === 'end') done(); });
      })`);
      return (await session.send('Runtime.getHeapUsage')).usedSize;
    };
    // The browser may free the memory only while it processes the next output. Memory that it keeps would grow each time.
    await expect.poll(heapAfterOutput).toBeLessThan(100_000_000);
    await browser.close();
  });

  it('delivers all other messages while the page fetches a large file', async () => {
    shell.channels.handle('file', () => new Uint8Array(4 * BODY_PART_BYTES).fill(7));
    const seen = await inPage(`(async () => {
      const seen = [];
      const file = bridge.invoke('file').then((bytes) => seen.push(bytes.length, bytes.at(-1)));
      await bridge.invoke('echo', 'small').then((value) => seen.push(value));
      await file;
      return seen;
    })()`);
    expect(seen).toEqual(['small', 4 * BODY_PART_BYTES, 7]);
  });

  it('lets the caller handle a reply before a later push is delivered, even if both arrive together', async () => {
    shell.channels.handle('list', () => {
      // While the page is busy, later messages wait and are sent as one batch.
      for (const filler of ['busy', 'busy']) window.page.send('list', filler);
      setImmediate(() => window.page.send('list', 'newer'));
      return 'older';
    });
    const seen = await inPage(`new Promise((done) => {
      const seen = [];
      const add = (item) => seen.push(item) === 2 && done(seen);
      bridge.subscribe('list', (value) => {
        if (value !== 'busy') return add(value);
        for (const until = performance.now() + 100; performance.now() < until; );
      });
      bridge.invoke('list').then(async (value) => value).then(add);
    })`);
    expect(seen).toEqual(['older', 'newer']);
  });

  it('rejects immediately if there is no handler, and passes on the error of a handler', async () => {
    shell.channels.handle('fails', () => Promise.reject(new Error('not today')));
    await expect(inPage(`bridge.invoke('nobody')`)).rejects.toThrow('There is no handler for channel "nobody"');
    await expect(inPage(`bridge.invoke('fails')`)).rejects.toThrow('not today');
  });

  it('keeps values that are sent during loading for all subscriptions that the new page makes at startup', async () => {
    const loaded = window.page.load('vexel://app/other.html');
    window.page.send('early', 1);
    await loaded;
    window.page.send('early', 2);
    await delay(100);
    // The parts of a page subscribe one after the other, and each needs all values.
    const script = `new Promise((done) => {
      const seen = [];
      for (const name of ['a', 'b']) bridge.subscribe('early', (value) => seen.push(name + value) === 4 && done(seen));
    })`;
    await expect(inPage(script)).resolves.toEqual(['a1', 'b1', 'a2', 'b2']);
  });
});

it('reports the actual address of a sender, and sends nothing to inner documents and foreign pages', async () => {
  await window.page.load('vexel://app/frames.html');
  await expect(inPage(`bridge.invoke('who')`)).resolves.toBe('vexel://app/frames.html');
  await expect(inPage(`frames[0].bridge.invoke('who')`)).rejects.toThrow('no connection');
  await expect(
    inPage(
      `Object.getOwnPropertyNames(globalThis).concat(Object.getOwnPropertyNames(frames[0])).filter((name) => /shell/i.test(name))`,
    ),
  ).resolves.toEqual([]);
  await expect(inPage(`document.images[0].decode().then(() => document.images[0].naturalWidth)`)).resolves.toBe(1);

  const stranger = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end('<p>hello'),
  ).listen(0, '127.0.0.1');
  await new Promise((ready) => stranger.once('listening', ready));
  const address = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}/`;
  await window.page.load(address);
  await expect(inPage(`bridge.invoke('who')`)).resolves.toBe(address);
  await inPage(`globalThis.heard = []; void bridge.subscribe('secret', (value) => heard.push(value))`);
  window.page.send('secret', 1);
  await delay(100);
  await expect(inPage('heard')).resolves.toEqual([]);
  stranger.close();

  await window.page.load('data:text/html,<p>no origin');
  await expect(inPage(`bridge.invoke('who')`)).resolves.toBeNull();
});

describe("the user's actions", () => {
  let user: TestPage;

  beforeAll(async () => {
    await window.page.load('vexel://app/index.html');
    const browser = await test.attach();
    user = browser.contexts()[0]!.pages()[0]!;
    // `load` resolves before the document has been read.
    await user.locator('#other').waitFor();
    return () => browser.close();
  });

  it('passes keys to the page, but prevents the browser from handling them', async () => {
    const pressed = vi.fn();
    const stop = window.page.interceptKey({ key: 'r', ctrlOrCmd: true, alt: false }, pressed);
    await inPage(`globalThis.kept = true; globalThis.keys = []; addEventListener('keydown', (event) => keys.push(event.key));
      document.querySelector('textarea').addEventListener('keydown', (event) => event.stopPropagation())`);
    await user.locator('p').click();
    for (const key of ['F5', 'Control+r', 'Control+Shift+R']) await user.keyboard.press(key);
    // The page stops the propagation of this key, but still must not be reloaded.
    await user.locator('textarea').click();
    await user.keyboard.press('F5');
    await expect.poll(() => pressed).toHaveBeenCalledTimes(2);
    await expect(inPage('[kept, ...keys]')).resolves.toEqual([true, 'F5', 'Control', 'Control', 'Shift']);
    stop();
  });

  it('reports links to the application and follows only those that it allows', async () => {
    const asked: string[] = [];
    const stops = [
      window.page.on('will-navigate', (event) => {
        asked.push(`go ${event.url}`);
        if (!event.url.startsWith('vexel:')) event.preventDefault();
      }),
      window.page.on('new-window', ({ url }) => asked.push(`open ${url}`)),
    ];
    await user.locator('#away').click();
    await user.locator('#away').click({ modifiers: ['Control'] });
    await user.locator('#other').click({ button: 'middle' });
    await inPage(`void window.open('https://example.org/'); location.href = 'mailto:a@example.com'`);
    await user.locator('#other').click();
    await expect.poll(() => window.page.getUrl()).toBe('vexel://app/other.html');
    expect(asked).toEqual([
      'go https://example.com/page',
      'open https://example.com/page',
      'open vexel://app/other.html',
      'open https://example.org/',
      'go mailto:a@example.com',
      'go vexel://app/other.html',
    ]);
    expect(user.context().pages()).toHaveLength(1);
    for (const stop of stops) stop();
    await window.page.load('vexel://app/index.html');
    await user.locator('#other').waitFor();
  });

  it('opens nothing if a file is dropped where the page accepts none', async () => {
    const devTools = await user.context().newCDPSession(user);
    const data = { items: [], files: [`${test.dir}/bridge.js`], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await devTools.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data });
    await delay(500);
    const urls = () =>
      user
        .context()
        .pages()
        .map((page) => page.url());
    await expect.poll(urls).toEqual(['https://app.vexel.localhost/index.html']);
    // A simulated drop always includes a second movement, but a user may drop the file without one.
    const isTaken = await inPage(`(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([], 'a.txt'));
      return document.body.dispatchEvent(new DragEvent('dragenter', { bubbles: true, cancelable: true, dataTransfer }));
    })()`);
    expect(isTaken).toBe(false);
  });

  it.each([
    ['a notification whose page is gone', () => 'https://app.vexel.localhost/'],
    ['a file that was dropped on a new page', () => `file://${test.dir}/bridge.js`],
  ])('closes the window that the browser opens for %s', async (_, url) => {
    const devTools = await user.context().newCDPSession(user);
    const { targetId } = await devTools.send('Target.createTarget', { url: url() });
    const targets = async () => (await devTools.send('Target.getTargets')).targetInfos.map((target) => target.targetId);
    await expect.poll(targets).not.toContain(targetId);
  });

  it("shows the application's context menu, and runs the selected item", async () => {
    const requests: PageEvents['context-menu'][] = [];
    const chosen = vi.fn();
    const stop = window.page.on('context-menu', (request) => {
      requests.push(request);
      shell.menus.popup(window, [{ label: 'First', click: chosen }, { type: 'separator' }, { role: 'cut' }], request);
    });
    await inPage(`document.querySelector('textarea').select()`);
    const { x, y } = (await user.locator('textarea').boundingBox())!;
    await user.mouse.click(x + 15, y + 10, { button: 'right' });
    await expect.poll(() => requests).toHaveLength(1);
    expect(requests[0]).toMatchObject({
      isEditable: true,
      selectionText: 'some text',
      pageUrl: 'vexel://app/index.html',
      inputKind: 'mouse',
    });
    await user.locator('html > div').waitFor({ state: 'attached' });
    for (const key of ['ArrowUp', 'Enter']) await user.keyboard.press(key);
    await expect.poll(() => inPage(`document.querySelector('textarea').value`)).toBe('');
    expect(chosen).not.toHaveBeenCalled();
    stop();
  });

  it('selects an item with a click, but not with the one that opens the menu, even if the hand moves', async () => {
    const chosen = vi.fn();
    const stop = window.page.on('context-menu', (request) => {
      shell.menus.popup(
        window,
        ['One', 'Two', 'Three'].map((label) => ({ label, click: chosen })),
        request,
      );
    });
    const [width, height] = (await inPage('[innerWidth, innerHeight]')) as [number, number];
    await user.mouse.move(width - 40, height - 30);
    await user.mouse.down({ button: 'right' });
    await user.locator('html > div').waitFor({ state: 'attached' });
    await user.mouse.move(width - 50, height - 45);
    await user.mouse.up({ button: 'right' });
    await inPage(`bridge.invoke('echo')`);
    expect(chosen).not.toHaveBeenCalled();
    await user.mouse.click(width - 80, height - 50);
    await expect.poll(() => chosen).toHaveBeenCalledOnce();
    stop();
  });

  it('returns the path of a selected file', async () => {
    await inPage(`document.body.append(Object.assign(document.createElement('input'), { type: 'file' }))`);
    const devTools = await user.context().newCDPSession(user);
    const { result } = await devTools.send('Runtime.evaluate', { expression: `document.querySelector('input')` });
    await devTools.send('DOM.setFileInputFiles', { files: [`${test.dir}/bridge.js`], objectId: result.objectId! });
    await expect(inPage(`bridge.pathForFile(document.querySelector('input').files[0])`)).resolves.toBe(
      `${test.dir}/bridge.js`,
    );
    await expect(inPage(`bridge.pathForFile(new File(['x'], 'made.txt'))`)).resolves.toBe('');
  });

  it('returns the folder whose path was typed, and keeps asking if there is none', async () => {
    const devTools = await user.context().newCDPSession(user);
    // The dialog is in a closed shadow root, which only the accessibility tree shows.
    const focusedRole = async () => {
      const { nodes } = await devTools.send('Accessibility.getFullAXTree');
      const focused = nodes.findLast(({ properties }) => properties?.some(({ name }) => name === 'focused'));
      return focused?.role?.value as unknown;
    };
    const openTyped = async (path: string) => {
      for (const key of ['ControlOrMeta+A', 'Backspace']) await user.keyboard.press(key);
      await user.keyboard.type(path);
      for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Enter']) await user.keyboard.press(key);
    };
    const chosen = shell.dialogs.showOpenDialog({ directories: true, defaultPath: test.dir });
    await expect.poll(focusedRole).toBe('listbox');
    for (const key of ['Shift+Tab', 'Shift+Tab']) await user.keyboard.press(key);
    for (const unusable of ['', 'missing']) {
      await openTyped(unusable);
      await expect.poll(focusedRole).toBe('textbox');
    }
    await openTyped('data');
    await expect(chosen).resolves.toEqual([join(test.dir, 'data')]);
  });

  it("closes the desktop's file dialog if the user returns to the window and types, and loses no character", async () => {
    const field = user.locator('#field');
    await field.fill('');
    const page = window.page as ChromiumPage;
    const onLeave = vi.fn();
    page.own.set('wait-left', onLeave);
    page.sendOwn('wait', true);
    await field.and(user.locator(':focus')).waitFor({ state: 'detached' });
    await user.keyboard.type('for the dialog');
    await inPage(`dispatchEvent(new Event('focus'))`);
    await user.keyboard.type('for the page');
    await expect.poll(() => onLeave).toHaveBeenCalledOnce();
    await expect(field.inputValue()).resolves.toBe('for the page');
    page.own.delete('wait-left');
  });
});

it('notices a page that hangs, can crash it, and loads it again', async () => {
  const events: string[] = [];
  window.page.on('unresponsive', () => events.push('unresponsive'));
  window.page.on('gone', ({ reason }) => events.push(reason));
  window.page.on('loaded', ({ url }) => events.push(url));
  inPage('while (true) {}').catch(() => {});
  await expect.poll(() => events).toEqual(['unresponsive']);
  window.page.crash();
  await expect.poll(() => events).toEqual(['unresponsive', 'crashed']);
  expect(window.page.isCrashed()).toBe(true);
  await window.page.load('vexel://app/index.html');
  await expect(inPage(`bridge.invoke('echo', 1)`)).resolves.toBe(1);
  await expect.poll(() => events).toEqual(['unresponsive', 'crashed', 'vexel://app/index.html']);
});

it('passes the notifications of a crashed page on to the next one, and closes them when a page is left', async () => {
  await window.page.load('vexel://app/index.html');
  const events: string[] = [];
  const notification = shell.notifications.show({ title: 'Title', body: 'Text' });
  for (const event of ['shown', 'click', 'close', 'failed'] as const) notification.on(event, () => events.push(event));
  await expect.poll(() => events).toEqual(['shown']);
  window.page.crash();
  await expect.poll(() => window.page.isCrashed()).toBe(true);
  await window.page.load('vexel://app/index.html');
  await expect.poll(() => events).toEqual(['shown', 'shown']);
  window.page.reload();
  await expect.poll(() => events).toEqual(['shown', 'shown', 'close']);
});

it('loads a page completely, even if the user presses Escape', async () => {
  const browser = await test.attach();
  const [context] = browser.contexts();
  const user = await context!.newCDPSession(context!.pages()[0]!);
  const requested = new Set<string>();
  shell.schemes.handle('vexel', async ({ url }) => {
    // With a display, the browser does the same when it receives the key.
    if (!requested.has(url)) await user.send('Page.stopLoading');
    requested.add(url);
    const isScript = url.endsWith('.js');
    const body = isScript ? 'globalThis.isComplete = true' : '<!doctype html><script src="/script.js"></script>';
    return { status: 200, headers: { 'content-type': isScript ? 'text/javascript' : 'text/html' }, body };
  });
  await window.page.load('vexel://app/index.html');
  await expect.poll(() => inPage('globalThis.isComplete')).toBe(true);
  await browser.close();
});
