// Embedded views without a browser. Tests raise their events and check what happened to them.
import type { Rectangle, View, ViewEvents, Views } from '@/shell/contract';
import { emits } from './fakeWindow';

export interface FakeView extends View {
  raise<Name extends keyof ViewEvents>(event: Name, details: ViewEvents[Name]): void;
  /** Changes the address that the view shows. */
  navigate(url: string): void;
  reloads: number;
  /** True for each time it was shown, false for each time it was hidden. */
  turns: boolean[];
}

export function fakeViews() {
  const created: FakeView[] = [];
  const views: Views = {
    create() {
      const view = fakeView(created.length + 1);
      created.push(view);
      return view;
    },
    setAppearance() {},
  };
  return { views, created };
}

function fakeView(pid: number): FakeView {
  let url = '';
  let bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  let isDestroyed = false;
  const { on, raise } = emits();
  const view = {
    reloads: 0,
    turns: [] as boolean[],
    on,
    raise,
    navigate(to: string) {
      url = to;
      raise('navigated', { url });
    },
    load: (to: string) => view.navigate(to),
    reload() {
      view.reloads += 1;
      view.navigate(url);
    },
    getUrl: () => url,
    getTitle: () => '',
    canGoBack: () => false,
    canGoForward: () => false,
    setBounds: (next: Rectangle) => (bounds = next),
    getBounds: () => bounds,
    show: () => view.turns.push(true),
    hide: () => view.turns.push(false),
    isShown: () => view.turns.at(-1) === true,
    capture: async () => Uint8Array.of(1),
    interceptKey: () => () => {},
    getPid: () => pid,
    isDestroyed: () => isDestroyed,
    destroy: () => (isDestroyed = true),
  };
  return view as unknown as FakeView;
}
