// The page's only handle on the main process: `ipc.send(…)` gives the value or throws an error with a `code`.
import type { MainEvent } from '@/bridge/events';
import type { IpcResult, OneWayOperation, Operations, RequestOperation, VexelApi } from '@/bridge/operations';

declare global {
  var vexel: VexelApi;
}

type Ipc = Pick<Operations, OneWayOperation> & {
  [O in RequestOperation]: (...args: Parameters<Operations[O]>) => Promise<ReturnType<Operations[O]>>;
} & {
  onMessage(callback: (event: MainEvent) => void): () => void;
  getPathForFile(file: File): Promise<string>;
};

export interface IpcError extends Error {
  code: string;
}

/** Whether a failure came through the bridge; any other error has no `code`. */
export const isIpcError = (error: unknown): error is IpcError => error instanceof Error && 'code' in error;

/**
 * A failure as the console may tell it. What the console says can leave with crash reports, and the words of a failure
 * are the user's to read: they may quote a title or a prompt.
 */
export const withoutWords = (error: unknown): unknown => (isIpcError(error) ? error.code : error);

export function unwrapIpcResult<T>(result: IpcResult<T>): T {
  if (result.ok) return result.data;
  throw Object.assign(new Error(result.error.message), { code: result.error.code });
}

/** Reads go to the exposed object at the time of the call, so that tests can put their own in place. */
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
