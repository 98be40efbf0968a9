// What the two halves tell each other for crash reports, usage counts and bug reports.
import type { CssRectangle } from './browserViews';

export interface TelemetrySettings {
  /** There is an address that takes crash reports. */
  crashReports: boolean;
  /** Where usage counts go; null without a token. Nothing is counted unless `capture` is on. */
  analytics: { token: string; host: string; capture: boolean } | null;
}

export interface LogFile {
  filename: string;
  /** As it lies on the disk: a text of many megabytes would hold the window up on its way. */
  data: Uint8Array;
}

/** A picture of the window; the pages of embedded views lie beside it, since the window's page does not hold them. */
export interface WindowCapture {
  /** The page, as a PNG data URL. */
  main: string;
  /** In the page's own pixels. */
  contentSize: { width: number; height: number };
  /** At most one, with its place in the page's own pixels. */
  browserViews: { bounds: CssRectangle; dataUrl: string }[];
}
