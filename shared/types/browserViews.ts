// The embedded browser views of the work panel, as the page and the main process speak of them.

/** In the pixels of the window's page. */
export interface CssRectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface BrowserNavState {
  /** Empty for a view that has shown nothing yet. */
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
  /** Only where the page has one. */
  title?: string;
  /** Its page has died, or never came. Reloading begins anew. */
  isGone?: true;
}

/** Names the view of a browser tab. */
export const browserViewId = (sessionId: string, tabId: string): string => `${sessionId}:${tabId}`;
