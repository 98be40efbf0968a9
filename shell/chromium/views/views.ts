// The embedded views of the window: external pages that run in a separate browser and are drawn by the window.
import type { AppearanceName, AppWindow, Display, View, Views } from '../../contract';
import type { ChromiumWindow } from '../window';
import { ChromiumView, type ViewContext } from './view';
import { ViewAddresses } from './viewAddresses';
import { ViewClipboard } from './viewClipboard';
import { ViewBrowser } from './viewBrowser';

export interface ViewsContext extends Omit<ViewContext, 'addresses'> {
  program(): string;
  profileDir(): string;
  displays(): Display[];
  headless: boolean;
}

export class ChromiumViews implements Views {
  private readonly views = new Set<ChromiumView>();
  private readonly browser: ViewBrowser;
  private readonly context: ViewContext;
  private readonly clipboard: ViewClipboard;
  private appearance: AppearanceName = 'light';
  private lastId = 0;

  constructor(context: ViewsContext) {
    this.context = { ...context, addresses: new ViewAddresses(context.schemes) };
    this.browser = new ViewBrowser(
      () => ({
        program: context.program(),
        profileDir: context.profileDir(),
        headless: context.headless,
        scaleFactor: Math.max(1, ...context.displays().map(({ scaleFactor }) => scaleFactor)),
      }),
      this.context,
      () => {
        for (const view of this.views) view.onBrowserEnded();
      },
    );
    this.clipboard = new ViewClipboard(this.browser);
  }

  create(window: AppWindow): View {
    const view = new ChromiumView(++this.lastId, window as ChromiumWindow, this.browser, this.clipboard, this.context);
    view.setAppearance(this.appearance);
    this.views.add(view);
    view.onDestroyed = () => this.views.delete(view);
    return view;
  }

  setAppearance(appearance: AppearanceName): void {
    this.appearance = appearance;
    for (const view of this.views) view.setAppearance(appearance);
  }

  listProcesses() {
    return this.browser.listProcesses();
  }

  end(): Promise<void> {
    return this.browser.end();
  }
}
