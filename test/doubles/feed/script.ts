// What the double of the update feed is told to do; see the README for each field.
import { existsSync, readFileSync } from 'node:fs';

export interface FileScript {
  status?: number;
  /** Only so many requests are treated this way; the next ones get the file. */
  times?: number;
  silent?: boolean;
  bytesPerSecond?: number;
  /** Stops after so many bytes: until the gate is open or, without one, for good. */
  stopAfter?: number;
  gate?: string;
}

/** By file name; "*" stands for all others. */
export type FeedScript = Record<string, FileScript>;

/** Read afresh each time, so that the running double can be steered by rewriting the file. */
export function readScript(): FeedScript {
  const file = process.env.VEXEL_FEED_SCRIPT;
  return file && existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as FeedScript) : {};
}
