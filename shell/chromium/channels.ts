// The named channels with which the page reaches the main process.
import type { Channels, ChannelSender, Unsubscribe } from '../contract';

type Handler = (sender: ChannelSender, payload: unknown) => unknown;

export class ChannelRegistry implements Channels {
  private readonly handlers = new Map<string, Handler>();
  private readonly listeners = new Map<string, Set<Handler>>();

  handle(channel: string, handler: Handler): void {
    this.handlers.set(channel, handler);
  }

  on(channel: string, listener: Handler): Unsubscribe {
    const all = this.listeners.get(channel) ?? new Set();
    this.listeners.set(channel, all.add(listener));
    return () => void all.delete(listener);
  }

  /** Returns the handler's result for a request, and `undefined` for a one-way message. */
  receive(channel: string, sender: ChannelSender, payload: unknown, isRequest: boolean): unknown {
    if (!isRequest) {
      for (const listener of [...(this.listeners.get(channel) ?? [])]) listener(sender, payload);
      return undefined;
    }
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`There is no handler for channel "${channel}".`);
    return handler(sender, payload);
  }
}
