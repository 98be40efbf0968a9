// Creates the object `vexel` that the page calls. It has a function for each operation, the event subscription, and a
// function that returns the path of a dropped file.
import { MAIN_EVENT_CHANNEL, type MainEvent } from '@/bridge/events';
import { channelOf, ONE_WAY_OPERATIONS, type OperationName, PAYLOADS, type VexelApi } from '@/bridge/operations';
import type { PageChannels } from '@/shell/page/channels';

export function createVexelApi(channels: PageChannels): VexelApi {
  const oneWay: ReadonlySet<string> = new Set(ONE_WAY_OPERATIONS);
  const operations = Object.entries(PAYLOADS).map(([name, payload]) => {
    const channel = channelOf(name as OperationName);
    const payloadOf = payload as (...args: unknown[]) => unknown;
    return [
      name,
      oneWay.has(name)
        ? (...args: unknown[]) => channels.send(channel, payloadOf(...args))
        : (...args: unknown[]) => channels.invoke(channel, payloadOf(...args)),
    ];
  });
  let startEvents = () => {};
  const started = new Promise<void>((resolve) => (startEvents = resolve));
  return Object.freeze({
    ...Object.fromEntries(operations),
    startEvents,
    onMessage(callback: (event: MainEvent) => void) {
      let unsubscribe: (() => void) | undefined = () => {};
      void started.then(() => {
        unsubscribe &&= channels.subscribe(MAIN_EVENT_CHANNEL, (event) => callback(event as MainEvent));
      });
      return () => {
        unsubscribe?.();
        unsubscribe = undefined;
      };
    },
    getPathForFile: async (file: File) => ({ ok: true, data: await channels.pathForFile(file) }),
  }) as VexelApi;
}
