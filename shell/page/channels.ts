// The page's half of the message channels. It runs before any other script of a document.

/** What the bridge script builds the page's global object on. */
export interface PageChannels {
  /** Sends a request; the promise gives the handler's value, or rejects when there is no handler or it threw. */
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  /** Sends a one-way message. */
  send(channel: string, payload?: unknown): void;
  /** Receives what the main process pushes, in order. What came before the first subscription is delivered to it. */
  subscribe(channel: string, listener: (value: unknown) => void): () => void;
  /** The path on disk of a picked or dropped file; empty for a file made in memory. */
  pathForFile(file: File): Promise<string>;
}

/** Takes the connection to the main process off the page's global object. Call it once, from the bridge script. */
export function createPageChannels(): PageChannels {
  throw new Error('not built yet');
}
