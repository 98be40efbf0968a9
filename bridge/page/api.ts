// Makes the object that the page calls: one function for each operation, the event subscription, and the disk
// path of a dropped file.
import { MAIN_EVENT_CHANNEL, type MainEvent } from '@/bridge/events';
import { type OperationName, PAYLOADS, type VexelApi } from '@/bridge/operations';
import type { PageChannels } from '@/shell/page/channels';

export function createVexelApi(channels: PageChannels): VexelApi {
  const operations = Object.entries(PAYLOADS).map(([name, payload]) => [
    name,
    (...args: unknown[]) =>
      channels.invoke(name as OperationName, (payload as (...args: unknown[]) => unknown)(...args)),
  ]);
  return Object.freeze({
    ...Object.fromEntries(operations),
    onMessage: (callback: (event: MainEvent) => void) =>
      channels.subscribe(MAIN_EVENT_CHANNEL, (event) => callback(event as MainEvent)),
    getPathForFile: async (file: File) => ({ ok: true, data: await channels.pathForFile(file) }),
  }) as VexelApi;
}
