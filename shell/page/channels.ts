// The page's side of the message channels. This runs before any other script of a document.
import { BINDING, INBOX, OWN_CHANNEL } from '../wire';
import { drawFileDialog } from './fileDialog';
import { guardInput } from './input';
import { reportLongScripts } from './longScripts';
import { drawMenu } from './menu';
import { showNotifications } from './notifications';
import { Port } from './port';
import { drawViews } from './views/views';

/** The functions from which the bridge script builds the page's global object. */
export interface PageChannels {
  /** Sends a request. Resolves with the handler's result; rejects if there is no handler or it has thrown. */
  invoke(channel: string, payload?: unknown): Promise<unknown>;
  send(channel: string, payload?: unknown): void;
  /**
   * Receives the values that the main process sends, in order. Values that arrived before the first subscription are
   * delivered to all listeners that subscribe in the same task, because the parts of a page subscribe one after the
   * other at startup.
   */
  subscribe(channel: string, listener: (value: unknown) => void): () => void;
  /** Returns the path of a selected or dropped file; empty for a file that was created in memory. */
  pathForFile(file: File): Promise<string>;
}

/**
 * Takes the connection to the main process and removes it from the page's global object. Call this once, from the
 * bridge script. In a document inside another one, the channels don't work.
 */
export function createPageChannels(): PageChannels {
  const globals = globalThis as unknown as Record<string, unknown> & Record<symbol, unknown>;
  const binding = globals[BINDING] as ((message: string) => void) | undefined;
  delete globals[BINDING];
  const port = window === window.top && binding ? new Port(binding) : undefined;

  // A content security policy doesn't restrict WebRTC, so a sandboxed document could use it to send data anywhere.
  for (const name of ['RTCPeerConnection', 'webkitRTCPeerConnection']) delete globals[name];

  guardInput(port);
  if (port) {
    Object.defineProperty(globalThis, Symbol.for(INBOX), { value: port.inbox, configurable: true, enumerable: false });
    drawMenu(port);
    drawFileDialog(port);
    showNotifications(port);
    drawViews(port);
    reportLongScripts(port);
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
