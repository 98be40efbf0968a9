import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { buildVexelFileUrl } from '@/shared/constants/schemes';
import { type BrowserNavState, browserViewId } from '@/shared/types/browserViews';
import { trackOverlay } from '@/ui/foundation/kit/overlayGuard';
import { openUrlInWorkPanel } from '@/ui/foundation/panel/openInWorkPanel';
import { createWorkPanelStore, type WorkPanelStore } from '@/ui/foundation/panel/workPanelStore';
import { useWorkPanelStore, WorkPanelStoreContext } from '@/ui/foundation/panel/workPanelStores';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { BrowserPanel } from './BrowserPanel';

const SESSION = 'session';
const SITE = 'http://localhost:3000/';
const PREVIEW = buildVexelFileUrl(SESSION, 'site/a b.html');

let calls: ReturnType<typeof stubBridge>;
let store: WorkPanelStore;
/** The state of the view that the main process returns. */
let view: BrowserNavState;
let emit: (event: MainEvent) => void;
let see: (fraction: number) => void;

beforeEach(() => {
  view = { url: '', canGoBack: false, canGoForward: false };
  calls = stubBridge({
    browserGetNavState: () => view,
    fsReadFile: () => ({ content: '', size: 0, truncated: false }),
    htmlPreviewOpenExternally: () => Promise.reject(new Error('There is no browser.')),
  });
  const operations = globalThis.vexel;
  const onMessage = (listener: (event: MainEvent) => void) => {
    emit = (event) => act(() => listener(event));
    return () => {};
  };
  globalThis.vexel = new Proxy(operations, {
    get: (target, name) => (name === 'onMessage' ? onMessage : Reflect.get(target, name)),
  });
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(callback: (entries: { intersectionRatio: number }[]) => void) {
        see = (intersectionRatio) => callback([{ intersectionRatio }]);
      }
      observe = () => see(1);
      disconnect() {}
    },
  );
  store = createWorkPanelStore({ initiallyCollapsed: false });
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const ActiveTab = () => {
  const { instances, activeTabId } = useWorkPanelStore((state) => state.getTabs(SESSION));
  const tab = instances.find(({ id }) => id === activeTabId)!;
  return <BrowserPanel key={tab.id} sessionId={SESSION} cwd="/work" tab={tab} />;
};
/** Resolves once the panel knows the state of its view. */
const show = async () => {
  render(
    <QueryClientProvider client={new QueryClient()}>
      <WorkPanelStoreContext value={store}>
        <ActiveTab />
      </WorkPanelStoreContext>
    </QueryClientProvider>,
  );
  await act(async () => {});
};
const openTab = (url?: string) => {
  const id = store.getState().openTab(SESSION, 'browser')!;
  if (url) store.getState().setBrowserUrl(SESSION, id, url);
  return browserViewId(SESSION, id);
};
const tab = () => store.getState().getTabs(SESSION).instances[0]!;
const called = (name: string) => calls.filter((call) => call[0] === name).map(([, ...args]) => args);
const placing = () => calls.map(([name]) => name).filter((name) => /Show|Hide|Bounds/.test(name));
/** Has the focus until the page is visible. */
const place = () => document.querySelector('[data-takes-text="view"]');
const urlField = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Browser URL' });
const at = (url: string, viewId: string, more: Partial<BrowserNavState> = {}): MainEvent => ({
  type: 'browserNavState',
  sessionId: viewId,
  canGoBack: false,
  canGoForward: false,
  url,
  ...more,
});

it('loads the typed address, and does not change the field while the user is editing it', async () => {
  const viewId = openTab();
  await show();
  fireEvent.submit(urlField());
  fireEvent.change(urlField(), { target: { value: 'localhost:99999' } });
  fireEvent.submit(urlField());
  expect(called('browserLoadURL')).toEqual([]);

  act(() => urlField().focus());
  fireEvent.change(urlField(), { target: { value: 'localhost:3000' } });
  emit(at('http://elsewhere/', browserViewId(SESSION, 'browser-10')));
  emit(at('http://late/', viewId, { canGoBack: true }));
  expect(urlField().value).toBe('localhost:3000');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Back' }).disabled).toBe(false);
  fireEvent.submit(urlField());
  // The tab stores the address immediately, in case the user leaves it before the page has been loaded.
  expect([called('browserLoadURL'), tab().url]).toEqual([[['localhost:3000']], 'http://localhost:3000']);

  emit({ type: 'browserLoading', sessionId: viewId, isLoading: true });
  fireEvent.click(screen.getByRole('button', { name: 'Stop' }));
  emit(at(SITE, viewId, { title: 'The shop' }));
  emit({ type: 'browserLoading', sessionId: viewId, isLoading: false });
  expect([urlField().value, tab().url, tab().title]).toEqual([SITE, SITE, 'The shop']);
  screen.getByRole('button', { name: 'Reload' });

  // The page has navigated while the field had the focus.
  act(() => urlField().focus());
  emit(at(`${SITE}cart`, viewId));
  act(() => urlField().blur());
  expect([urlField().value, tab().title]).toEqual([`${SITE}cart`, '']);
});

it('keeps a name and password that the user types before the page is visible away from the prompt', async () => {
  render(<textarea defaultValue="Prompt" />);
  openTab();
  await show();
  screen.getByText('Prompt').focus();
  fireEvent.pointerDown(urlField());
  act(() => urlField().focus());
  fireEvent.change(urlField(), { target: { value: 'localhost:3000' } });
  fireEvent.submit(urlField());
  const focused = document.activeElement!;
  expect(focused).toBe(place());
  const press = (init: KeyboardEventInit) => fireEvent.keyDown(document.activeElement!, init);
  press({ key: 'a' });
  // The focus may only move back, for example to the address.
  expect([press({ key: 'Tab' }), press({ key: 'Tab', shiftKey: true })]).toEqual([false, true]);
  // Some users click the empty tab while they wait.
  fireEvent.pointerDown(focused);
  press({ key: 's' });
  expect([document.activeElement, focused.textContent]).toEqual([focused, 'localhost:3000']);
});

it('lets the page have the focus after a click on "Reload" or on a link to it, but not in the middle of a prompt', async () => {
  render(
    <div contentEditable suppressContentEditableWarning tabIndex={0}>
      Make the
    </div>,
  );
  const prompt = screen.getByText('Make the');
  openTab(SITE);
  await show();
  const focusedAfterReload = () => {
    prompt.focus();
    const reload = screen.getByRole('button', { name: 'Reload' });
    if (fireEvent.mouseDown(reload)) reload.focus();
    return document.activeElement;
  };
  expect(focusedAfterReload()).toBe(prompt);
  prompt.textContent = '';
  expect(focusedAfterReload()).toBe(place());

  prompt.focus();
  act(() => openUrlInWorkPanel(store.getState(), SESSION, `${SITE}cart`));
  await waitFor(() => expect(document.activeElement).toBe(place()));
  expect(urlField().value).toBe(`${SITE}cart`);
});

it('leaves the focus in the prompt after a click that closes a menu over the page', async () => {
  const viewId = openTab(SITE);
  await show();
  // Before there is a page, a click shows that the user waits for it.
  expect(fireEvent.mouseDown(place()!)).toBe(true);
  emit(at(SITE, viewId));
  expect(fireEvent.mouseDown(place()!)).toBe(false);
});

it('offers developer tools only once there is a page', async () => {
  const viewId = openTab();
  await show();
  fireEvent.keyDown(screen.getByRole('button', { name: 'Browser actions' }), { key: 'Enter' });
  const item = screen.getByRole('menuitem', { name: 'Open developer tools' });
  fireEvent.click(item);
  expect(called('browserOpenDevTools')).toEqual([]);
  emit(at(SITE, viewId));
  fireEvent.click(item);
  expect(called('browserOpenDevTools')).toHaveLength(1);
});

it.each<[string, BrowserNavState['url'], string[]]>([
  ["loads the tab's last page in a new view", '', [SITE]],
  ['keeps the page of an existing view', `${SITE}cart`, []],
])('%s', async (_, url, loaded) => {
  openTab(SITE);
  view = { ...view, url, title: 'The shop' };
  await show();
  expect(called('browserLoadURL').flat()).toEqual(loaded);
  expect([tab().url, tab().title]).toEqual([url || SITE, 'The shop']);
});

it('shows the view only if nothing covers it and its place is completely visible', async () => {
  openTab(SITE);
  view.url = SITE;
  await show();
  expect(placing().slice(-2)).toEqual(['browserShow', 'browserSetBounds']);
  const steps: [() => void, string[]][] = [
    [() => see(0.9), ['browserHide']],
    [() => see(0.5), []],
    [() => see(1), ['browserShow', 'browserSetBounds']],
    // The window has grown, and may cut off less of the view.
    [() => (vi.stubGlobal('innerHeight', 1), see(1)), ['browserSetBounds']],
  ];
  for (const [step, expected] of steps) {
    calls.length = 0;
    act(step);
    expect(placing()).toEqual(expected);
  }
  calls.length = 0;
  let overlay!: ReturnType<typeof trackOverlay>;
  act(() => void (overlay = trackOverlay()));
  expect(placing()).toEqual(['browserHide']);
  act(() => overlay.close());
  expect(placing().slice(1)).toEqual(['browserShow', 'browserSetBounds']);
  cleanup();
  expect(placing().at(-1)).toBe('browserHide');
});

it('reports a page that has crashed, and reloads one that crashed while another tab was active', async () => {
  const viewId = openTab(SITE);
  view = { ...view, url: SITE, isGone: true };
  await show();
  expect(called('browserReload')).toHaveLength(1);
  emit(at(SITE, viewId));
  expect([screen.queryByRole('alert'), placing().at(-1)]).toEqual([null, 'browserSetBounds']);
  emit(at(SITE, viewId, { isGone: true }));
  screen.getByRole('alert');
  expect([called('browserReload').length, placing().at(-1)]).toEqual([1, 'browserHide']);
});

it('previews a file until the view leaves it, and again when the file is reopened', async () => {
  const { openHtmlPreviewTab } = store.getState();
  openHtmlPreviewTab(SESSION, 'site/a b.html');
  await show();
  const viewId = browserViewId(SESSION, tab().id);
  expect(called('browserLoadURL')).toEqual([[PREVIEW]]);
  emit(at(`${PREVIEW}?x=1#top`, viewId));
  screen.getByTitle('site/a b.html?x=1#top');
  emit(at(buildVexelFileUrl(SESSION, 'site/b.html'), viewId));
  screen.getByTitle('site/a b.html');

  emit(at(SITE, viewId));
  expect(urlField().value).toBe(SITE);
  act(() => void openHtmlPreviewTab(SESSION, 'site/a b.html'));
  // This event is from the previous page, which is about to be replaced.
  emit(at(SITE, viewId, { title: 'The shop' }));
  screen.getByTitle('site/a b.html');
  expect(called('browserLoadURL')).toEqual([[PREVIEW], [PREVIEW]]);
});

it("shows a previewed file's source instead of the view, and says if no browser can open the file", async () => {
  store.getState().openHtmlPreviewTab(SESSION, 'site/a b.html');
  view.url = PREVIEW;
  await show();
  fireEvent.click(screen.getByRole('button', { name: 'Show source' }));
  expect(placing().at(-1)).toBe('browserHide');
  await waitFor(() => screen.getByText('This file has no readable text source.'));
  fireEvent.keyDown(screen.getByRole('button', { name: 'File actions' }), { key: 'Enter' });
  screen.getByText('Wrap lines');
  fireEvent.click(screen.getByText('Open in external browser'));
  expect(called('htmlPreviewOpenExternally')).toEqual([[SESSION, 'site/a b.html']]);
  const notice = expect.objectContaining({ title: 'Failed to open the browser.' });
  await waitFor(() => expect(toast.getToasts()).toContainEqual(notice));
  fireEvent.click(screen.getByRole('button', { name: 'Show browser' }));
  expect(placing().at(-1)).toBe('browserSetBounds');
});
