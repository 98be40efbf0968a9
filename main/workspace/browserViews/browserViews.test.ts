import fs from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { ContextMenuRequest, MenuItem } from '@/shell/contract';
import { fakeViews, type FakeView } from '@/test/support/fakeViews';
import { fakeWindow } from '@/test/support/fakeWindow';
import { useTempDir } from '@/test/support/tempDir';
import { BrowserViewManager } from './browserViewManager';
import type { ViewShell } from './browserViewController';

const dir = useTempDir();
let events: MainEvent[];
let opened: string[];
let menus: MenuItem[][];
let created: FakeView[];
let manager: BrowserViewManager;
let zoom: number;
let rootFound: Promise<void>;

const openWindow = () =>
  fakeWindow(
    { isDestroyed: () => false, getContentSize: () => ({ width: 1000 / zoom, height: 600 / zoom }) },
    { getZoomFactor: () => zoom },
  );
let window: ReturnType<typeof openWindow>;

beforeEach(() => {
  [events, opened, menus, zoom, rootFound] = [[], [], [], 1, Promise.resolve()];
  const fake = fakeViews();
  created = fake.created;
  const shell = {
    views: fake.views,
    system: { openUrl: async (url: string) => void opened.push(url) },
    menus: { popup: (_window: unknown, items: MenuItem[]) => menus.push(items) },
  } as unknown as ViewShell;
  const resolveRoot = () => rootFound.then(() => dir());
  manager = new BrowserViewManager({ shell, emit: (event) => events.push(event), resolveRoot });
  window = openWindow();
  manager.attach(window);
});
afterEach(() => manager.disposePreviewWatches());

const show = (viewId: string): FakeView => {
  manager.setActiveSession(viewId);
  return created.at(-1)!;
};
const living = () => [...manager.getSessionTags().values()].map((tag) => tag.session_id);

describe('the views of all tabs', () => {
  it('keeps eight alive and never closes the visible one', () => {
    const ids = Array.from({ length: 8 }, (_, index) => `s1:${index}`);
    ids.forEach(show);
    manager.setActiveSession('s1:0');
    show('s1:8');
    expect(living().sort()).toEqual([...ids.filter((id) => id !== 's1:1'), 's1:8']);
    expect(created.map((view) => view.isDestroyed())).toEqual([false, true, ...Array(7).fill(false)]);
  });

  it('closes only the views of the given session', () => {
    ['s1:a', 's10:a', 's1', 's1:b'].forEach(show);
    manager.closeViewsForSession('s1');
    expect(living()).toEqual(['s10:a']);
    expect([manager.active(), created.filter((view) => view.isDestroyed())]).toEqual([
      undefined,
      [0, 2, 3].map((at) => created[at]),
    ]);
  });

  it('leaves the visible view alone until another one is shown or the page reloads', () => {
    const first = show('s1:a');
    manager.setActiveSession('s1:a');
    expect(first.turns).toEqual([true]);
    const second = show('s1:b');
    expect([first.turns, second.turns]).toEqual([[true, false], [true]]);
    window.page.raise('navigated');
    expect(second.turns).toEqual([true, false]);
  });

  it('creates new views in the next window', () => {
    const view = show('s1:a');
    window.raise('closed');
    expect([view.isDestroyed(), living()]).toEqual([true, []]);
    manager.attach(openWindow());
    expect(show('s1:a')).not.toBe(view);
  });
});

it("converts the page's pixels to the view's position, and keeps it inside the window", () => {
  const view = show('s1:a');
  const cases: [number, [number, number, number, number], [number, number, number, number]][] = [
    [1.25, [10.2, 20, 100, 50], [13, 25, 125, 63]],
    [1, [-20, 0, 100, 50], [0, 0, 80, 50]],
    [1, [900, 500, 400, 400], [900, 500, 100, 100]],
    [2, [450, 0, 400, 100], [900, 0, 100, 200]],
    [1, [2000, 0, 100, 100], [1000, 0, 0, 100]],
  ];
  const rectangle = ([x, y, width, height]: number[]) => ({ x: x!, y: y!, width: width!, height: height! });
  for (const [factor, given, expected] of cases) {
    zoom = factor;
    manager.active()!.setBounds(rectangle(given));
    expect(view.getBounds()).toEqual(rectangle(expected));
  }
  manager.active()!.setBounds(rectangle([10, 10, 100, 100]));
  zoom = 1.5;
  window.page.raise('zoom-changed');
  expect(view.getBounds()).toEqual(rectangle([15, 15, 150, 150]));
});

it('opens at most one address outside for each click or key press', () => {
  const view = show('s1:a');
  const go = (url: string) => {
    let stays = false;
    view.raise('will-navigate', { url, preventDefault: () => (stays = true) });
    return stays;
  };
  const openWindows = (...urls: string[]) => urls.forEach((url) => view.raise('new-window', { url }));

  view.navigate('http://localhost:3000/');
  openWindows('https://a.example/');
  expect([go('https://b.example/'), opened]).toEqual([false, []]);
  view.raise('gesture', undefined);
  openWindows('javascript:alert(1)', 'vexel://app/index.html', 'mailto:a@b.example', 'https://a.example/');
  expect(opened.splice(0)).toEqual(['mailto:a@b.example']);

  // A click on the previous page doesn't count for the next one.
  view.raise('gesture', undefined);
  view.navigate('vexel-file://local/s1/index.html');
  expect([go('HTTPS://b.example/'), opened]).toEqual([true, []]);
  view.raise('gesture', undefined);
  expect([go('vexel-file://local/s1/two.html'), go('https://b.example/'), go('https://c.example/')]).toEqual([
    false,
    true,
    true,
  ]);
  expect(opened).toEqual(['https://b.example/']);
});

it('treats typed text as an address, and sends events with the id of the view', () => {
  const view = show('s1:a');
  for (const text of [' localhost:3000 ', 'https://a.example', 'about:blank']) manager.active()!.loadURL(text);
  view.raise('loading', { isLoading: false });
  view.raise('gone', { reason: 'crashed', exitCode: 1 });
  manager.active()!.reload();
  const loading = (isLoading: boolean) => ({ type: 'browserLoading', isLoading, sessionId: 's1:a' });
  const state = (url: string) => ({
    type: 'browserNavState',
    sessionId: 's1:a',
    url,
    canGoBack: false,
    canGoForward: false,
  });
  expect(events).toEqual([
    loading(true),
    state('http://localhost:3000'),
    state('https://a.example'),
    state('http://about:blank'),
    loading(false),
    state('http://about:blank'),
    loading(false),
    { ...state('http://about:blank'), isGone: true },
    loading(true),
    state('http://about:blank'),
  ]);
});

describe('a preview', () => {
  const write = (name: string) => {
    const file = path.join(dir(), name);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(`${file}.new`, String(Math.random()));
    fs.renameSync(`${file}.new`, file);
  };
  /** Saving the page's file reloads the page. */
  const expectFollowed = async (view: FakeView, name: string) => {
    const { reloads } = view;
    // The watch starts when the session's folder is known, which takes a single turn of the event loop here.
    await new Promise(setImmediate);
    write(name);
    await expect.poll(() => view.reloads).toBe(reloads + 1);
  };

  it('reloads when its file is saved, even after a navigation or in a folder that was created again', async () => {
    for (const name of ['site/index.html', 'site/two.html', 'site/a.css']) write(name);
    const view = show('s1:a');
    view.navigate('vexel-file://local/s1/site/index.html');
    await expectFollowed(view, 'site/index.html');

    for (const name of ['site/a.css', 'site/two.html', 'site/index.html', 'site/index.html']) write(name);
    await expect.poll(() => view.reloads).toBe(2);
    fs.rmSync(path.join(dir(), 'site'), { recursive: true });
    await expect.poll(() => view.reloads).toBe(3);
    write('site/index.html');
    await expect.poll(() => view.reloads).toBe(4);

    view.navigate('vexel-file://local/s1/site/two.html');
    await expectFollowed(view, 'site/two.html');
    expect(view.reloads).toBe(5);
  });

  it("reloads if its file was saved before the session's folder was found", async () => {
    write('index.html');
    let find = () => {};
    rootFound = new Promise((resolve) => (find = resolve));
    const view = show('s1:a');
    view.navigate('vexel-file://local/s1/index.html');
    // The clock of the file system can be several milliseconds late.
    await delay(20);
    write('index.html');
    find();
    await expect.poll(() => view.reloads).toBe(1);
  });

  it('reloads when its file is a link, and the file that it leads to is saved', async () => {
    write('build/index.html');
    fs.symlinkSync('build/index.html', path.join(dir(), 'index.html'));
    const view = show('s1:a');
    view.navigate('vexel-file://local/s1/index.html');
    await expectFollowed(view, 'build/index.html');
  });

  it('reloads in each view that shows it, until the view shows something else', async () => {
    write('index.html');
    const [one, two] = [show('s1:a'), show('s1:b')];
    for (const view of [one, two]) view.navigate('vexel-file://local/s1/index.html');
    await expectFollowed(two, 'index.html');
    await expect.poll(() => one.reloads).toBe(1);
    one.navigate('http://localhost:3000/');
    await expectFollowed(two, 'index.html');
    manager.closeSession('s1:b');
    expect([one.reloads, two.reloads]).toEqual([1, 2]);
  });
});

it.each<[string, Partial<ContextMenuRequest>, string[]]>([
  ['the background of a web page', { pageUrl: 'http://localhost/' }, ['Reload', 'separator', 'Copy page URL']],
  ['the background of a preview', { pageUrl: 'vexel-file://local/s1/a.html' }, ['Reload']],
  ['a selection', { selectionText: 'a' }, ['Copy']],
  [
    'a selected link to another file of the session',
    { selectionText: 'a', linkUrl: 'vexel-file://local/s1/b.html' },
    ['Copy', 'separator', 'Open hyperlink', 'Copy link'],
  ],
  ['a link that must not be opened outside', { linkUrl: 'custom:x' }, ['Copy link']],
  ['a field', { isEditable: true }, ['cut', 'copy', 'paste', 'separator', 'selectAll']],
])('has a menu for %s', (_name, request, labels) => {
  const view = show('s1:a');
  view.raise('context-menu', {
    ...{ x: 1, y: 2, isEditable: false, selectionText: '', linkUrl: '', pageUrl: '', inputKind: 'mouse' },
    editFlags: { canCut: true, canCopy: true, canPaste: true, canSelectAll: true },
    ...request,
  });
  expect(menus.flat().map(({ label, role, type }) => label ?? role ?? type)).toEqual(labels);
  menus
    .flat()
    .find(({ label }) => label === 'Open hyperlink')
    ?.click?.();
  expect([view.getUrl(), opened]).toEqual([request.linkUrl?.startsWith('vexel-file:') ? request.linkUrl : '', []]);
});
