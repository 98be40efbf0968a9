// The page's half of the message channels. It runs before any other script of a document.
import { BINDING, INBOX, OWN_CHANNEL } from '../wire';
import { drawFileDialog } from './fileDialog';
import { guardInput } from './input';
import { drawMenu } from './menu';
import { showNotifications } from './notifications';
import { Port } from './port';
import { drawViews } from './views/views';

/** What the bridge script builds the page's global object on. */
export interface PageChannels {
  /** Sends a request; the promise gives the handler's value, or rejects when there is no handler or it threw. */
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  /** Sends a one-way message. */
  send(channel: string, payload?: unknown): void;
  /**
   * Receives what the main process pushes, in order. What came before the first subscription waits for it, and for all
   * others that are made in the same task: the parts of a page subscribe one after the other as it starts.
   */
  subscribe(channel: string, listener: (value: unknown) => void): () => void;
  /** The path on disk of a picked or dropped file; empty for a file made in memory. */
  pathForFile(file: File): Promise<string>;
}

/**
 * Takes the connection to the main process off the page's global object. Call it once, from the bridge script.
 * A document inside another one gets channels that refuse everything.
 */
export function createPageChannels(): PageChannels {
  const globals = globalThis as unknown as Record<string, unknown> & Record<symbol, unknown>;
  const binding = globals[BINDING] as ((message: string) => void) | undefined;
  delete globals[BINDING];
  const port = window === window.top && binding ? new Port(binding) : undefined;

  guardInput(port);
  if (port) {
    Object.defineProperty(globalThis, Symbol.for(INBOX), { value: port.inbox, configurable: true, enumerable: false });
    drawMenu(port);
    drawFileDialog(port);
    showNotifications(port);
    drawViews(port);
    port.send(`${OWN_CHANNEL}hello`);
  }

  const refuse = () => Promise.reject(new Error('This document has no connection to the application.'));
  return Object.freeze<PageChannels>({
    invoke: (channel, payload) => (port && !channel.startsWith(OWN_CHANNEL) ? port.invoke(channel, payload) : refuse()),
    send: (channel, payload) => {
      if (!channel.startsWith(OWN_CHANNEL)) port?.send(channel, payload);
    },
    subscribe: (channel, listener) => port?.subscribe(channel, listener) ?? (() => {}),
    pathForFile: (file) => port?.pathForFile(file) ?? refuse(),
  });
}
