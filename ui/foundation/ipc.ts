// The page's only access to the main process. `ipc.send(…)` returns the value or throws an error with a `code`.
import type { MainEvent } from '@/bridge/events';
import type { IpcResult, OneWayOperation, Operations, RequestOperation, VexelApi } from '@/bridge/operations';

declare global {
  var vexel: VexelApi;
}

type Ipc = Pick<VexelApi, OneWayOperation> & {
  [O in RequestOperation]: (...args: Parameters<Operations[O]>) => Promise<ReturnType<Operations[O]>>;
} & {
  startEvents(): void;
  onMessage(callback: (event: MainEvent) => void): () => void;
  getPathForFile(file: File): Promise<string>;
};

export function unwrapIpcResult<T>(result: IpcResult<T>): T {
  if (result.ok) return result.data;
  throw Object.assign(new Error(result.error.message), { code: result.error.code });
}

/** Looks up `globalThis.vexel` on every access, so that tests can replace it. */
export const ipcHandler: ProxyHandler<object> = {
  get(_target, name) {
    const api = globalThis.vexel as unknown as Record<PropertyKey, unknown>;
    const member = api[name];
    if (typeof member !== 'function') return member;
    return (...args: unknown[]) => {
      const reply: unknown = member.apply(api, args);
      return reply instanceof Promise ? reply.then((result) => unwrapIpcResult(result as IpcResult)) : reply;
    };
  },
};

export const ipc = new Proxy({}, ipcHandler) as Ipc;
