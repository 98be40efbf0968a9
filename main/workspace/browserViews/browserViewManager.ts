// The embedded views of all browser tabs. One is visible, and some stay alive in the background. If there are too many,
// the least recently used are closed.
import type { Emit } from '@/bridge/events';
import type { ResolveSessionRoot } from '@/main/core/schemes/sessionFileScheme';
import type { AppearanceName, AppWindow } from '@/shell/contract';
import { BrowserViewController, type ViewShell } from './browserViewController';
import { HtmlPreviewWatcher } from './htmlPreviewWatcher';

/** Each page runs in its own process. */
const MAX_VIEWS = 8;

export interface BrowserViewManagerDeps {
  shell: ViewShell;
  emit: Emit;
  resolveRoot: ResolveSessionRoot;
  maxViews?: number;
}

export class BrowserViewManager {
  /** Keyed by view id, least recently used first. */
  private readonly controllers = new Map<string, BrowserViewController>();
  private activeId: string | null = null;
  private win: AppWindow | null = null;
  private readonly watcher: HtmlPreviewWatcher;

  constructor(private readonly deps: BrowserViewManagerDeps) {
    this.watcher = new HtmlPreviewWatcher(deps.resolveRoot);
  }

  attach(win: AppWindow): void {
    this.win = win;
    // A view must not cover the window's page while it reloads. After the reload, the page shows the view again.
    win.page.on('navigated', () => this.active()?.hide());
    win.on('closed', () => this.detach());
  }

  private detach(): void {
    for (const id of [...this.controllers.keys()]) this.closeSession(id);
    this.win = null;
  }

  /** Returns the visible view. Calls can arrive before one is shown or after it was closed. */
  active(): BrowserViewController | undefined {
    return this.activeId === null ? undefined : this.controllers.get(this.activeId);
  }

  /** The page repeats this call whenever the view moves, so a call for the active view must do nothing. */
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

  /** Returns the view id, which begins with the session's id, for the page process of each view, even a hidden one. */
  getSessionTags(): Map<number, { session_id: string }> {
    return new Map(
      [...this.controllers].flatMap(([id, controller]) => {
        const pid = controller.getPid();
        return pid === undefined ? [] : [[pid, { session_id: id }]];
      }),
    );
  }
}
