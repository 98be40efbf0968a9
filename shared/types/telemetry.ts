// Data that the main process and the page exchange for crash reports, usage counts and bug reports.
import type { CssRectangle } from './browserViews';

export interface TelemetrySettings {
  /** Whether an address for crash reports is configured. */
  crashReports: boolean;
  /** Where usage counts are sent, or null without a token. Nothing is counted unless `capture` is true. */
  analytics: { token: string; host: string; capture: boolean } | null;
}

export interface LogFile {
  filename: string;
  /** Raw bytes, because a string of many megabytes would block the window during the transfer. */
  data: Uint8Array;
}

/** A screenshot of the window. Embedded views are captured separately, because they are not part of its page. */
export interface WindowCapture {
  /** The window's page, as a PNG data URL. */
  main: string;
  /** In CSS pixels. */
  contentSize: { width: number; height: number };
  /** At most one view, with its position in CSS pixels. */
  browserViews: { bounds: CssRectangle; dataUrl: string }[];
}
