// The embedded browser views of the work panel, as the page and the main process describe them.

/** In CSS pixels of the window's page. */
export interface CssRectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface BrowserNavState {
  /** Empty if the view hasn't loaded anything yet. */
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
  /** Missing if the page has no title. */
  title?: string;
  /** The page has crashed or was never created. Reloading creates a new one. */
  isGone?: true;
}

/** The id of a browser tab's view. */
export const browserViewId = (sessionId: string, tabId: string): string => `${sessionId}:${tabId}`;
