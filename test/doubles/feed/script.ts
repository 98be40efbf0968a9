// What the double of the update feed is told to do; see the README for each field.
import { readScriptFile } from '../frame';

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

export const readScript = (): FeedScript => readScriptFile(process.env.VEXEL_FEED_SCRIPT) as FeedScript;
