// The settings of the update feed's double.
import { readScriptFile } from '../frame';

export interface FileScript {
  status?: number;
  /** Only this many requests are treated this way; the next ones get the file. */
  times?: number;
  silent?: boolean;
  bytesPerSecond?: number;
  /** Pauses after this many bytes until the gate is open. Without a gate, closes the connection there. */
  stopAfter?: number;
  gate?: string;
}

/** By file name. "*" applies to all others. */
export type FeedScript = Record<string, FileScript>;

export const readScript = (): FeedScript => readScriptFile(process.env.VEXEL_FEED_SCRIPT) as FeedScript;
