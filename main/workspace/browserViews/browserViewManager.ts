// The embedded browser views of all browser tabs: one is visible, a few stay alive behind it, and the least recently used
// give way.
import type { Emit } from '@/bridge/events';
import type { ResolveSessionRoot } from '@/main/core/schemes/sessionFileScheme';
import type { AppearanceName, AppWindow } from '@/shell/contract';
import { BrowserViewController, type ViewShell } from './browserViewController';
import { HtmlPreviewWatcher } from './htmlPreviewWatcher';

/** The page of each runs in a process of its own. */
const MAX_VIEWS = 8;

export interface BrowserViewManagerDeps {
  shell: ViewShell;
  emit: Emit;
  resolveRoot: ResolveSessionRoot;
  maxViews?: number;
}

export class BrowserViewManager {
  /** By the ids of their views, the least recently used first. */
  private readonly controllers = new Map<string, BrowserViewController>();
  private activeId: string | null = null;
  private win: AppWindow | null = null;
  private readonly watcher: HtmlPreviewWatcher;

  constructor(private readonly deps: BrowserViewManagerDeps) {
    this.watcher = new HtmlPreviewWatcher(deps.resolveRoot);
  }

  attach(win: AppWindow): void {
    this.win = win;
    // A view must not stay over a page that loads anew. That page shows it again, in its place.
    win.page.on('navigated', () => this.active()?.hide());
    win.on('closed', () => this.detach());
  }

  private detach(): void {
    for (const id of [...this.controllers.keys()]) this.closeSession(id);
    this.win = null;
  }

  /** The visible view's. A call may come before there is one, or after. */
  active(): BrowserViewController | undefined {
    return this.activeId === null ? undefined : this.controllers.get(this.activeId);
  }

  /** The page says this again with every change of the view's place: then nothing may happen. */
  setActiveSession(viewId: string): void {
    if (viewId === this.activeId) return;
    this.active()?.hide();
    this.activeId = viewId;
    this.ensure(viewId).show();
  }

  private ensure(viewId: string): BrowserViewController {
    const controller = this.controllers.get(viewId) ?? this.createController(viewId);
    this.controllers.delete(viewId);
    this.controllers.set(viewId, controller);
    this.evictIfNeeded();
    return controller;
  }

  private createController(viewId: string): BrowserViewController {
    const { emit, shell } = this.deps;
    const controller = new BrowserViewController((event) => emit({ ...event, sessionId: viewId }), {
      shell,
      watcher: this.watcher,
    });
    if (this.win) controller.attach(this.win);
    return controller;
  }

  private evictIfNeeded(): void {
    const { maxViews = MAX_VIEWS } = this.deps;
    for (const id of [...this.controllers.keys()]) {
      if (this.controllers.size <= maxViews) return;
      if (id !== this.activeId) this.closeSession(id);
    }
  }

  closeSession(viewId: string): void {
    this.controllers.get(viewId)?.detach();
    this.controllers.delete(viewId);
    if (viewId === this.activeId) this.activeId = null;
  }

  closeViewsForSession(sessionId: string): void {
    for (const id of [...this.controllers.keys()])
      if (id === sessionId || id.startsWith(`${sessionId}:`)) this.closeSession(id);
  }

  setAppearance(appearance: AppearanceName): void {
    this.deps.shell.views.setAppearance(appearance);
  }

  disposePreviewWatches(): void {
    this.watcher.disposeAll();
  }

  /** Whose page runs in which process: a hidden one holds memory, too. */
  getSessionTags(): Map<number, { session_id: string }> {
    return new Map(
      [...this.controllers].flatMap(([id, controller]) => {
        const pid = controller.getPid();
        return pid === undefined ? [] : [[pid, { session_id: id }]];
      }),
    );
  }
}
