// The system's own watch of a whole folder tree. Every watch of the application is begun and ended here.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { AsyncSubscription, BackendType, Options, SubscribeCallback } from '@parcel/watcher';
import { requireAnswer, silentDrivesIn } from '@/main/core/answeringFolder';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';

export type WatchSubscription = AsyncSubscription;
export type WatchCallback = SubscribeCallback;

export interface WatchOptions {
  backend: BackendType;
  /** Patterns of paths relative to the watched folder, or absolute folders. */
  ignore?: readonly string[];
}

export type Subscribe = (dir: string, callback: WatchCallback, options: WatchOptions) => Promise<WatchSubscription>;

export function backendForPlatform(platform: NodeJS.Platform): BackendType {
  if (platform === 'darwin') return 'fs-events';
  return platform === 'win32' ? 'windows' : 'inotify';
}

let lastCall: Promise<unknown> = Promise.resolve();

/**
 * One call after the other. Each holds one of the few threads that all file work shares, for seconds in a home folder,
 * and blocks the others meanwhile: several at once would leave no thread to read a file. Nor does the service bear that
 * a watch begins while its last one ends.
 */
function inTurn<T>(call: () => Promise<T>): Promise<T> {
  const result = lastCall.then(call);
  lastCall = result.catch(() => {});
  return result;
}

interface TreeWatch {
  begin(): Promise<WatchSubscription>;
  subscription: WatchSubscription;
  callback: WatchCallback;
}

const running = new Set<TreeWatch>();

/** The folder may be given by a link: its events come under the path that was given. */
export const subscribeToTree: Subscribe = async (dir, callback, { backend, ignore = [] }) => {
  // Not in turn: the others need not wait for that.
  await requireAnswer(dir);
  // The service itself refuses links.
  const tree = await fs.realpath(dir);
  const ignored = [...(await ignoresWithin(tree, ignore)), ...(await silentDrivesIn(tree))];
  return inTurn(async () => {
    const { subscribe } = await import('@parcel/watcher');
    const options: Options = { backend, ignore: ignored };
    const asGiven = (file: string) => (file.startsWith(tree) ? path.join(dir, file.slice(tree.length)) : file);
    const receive: WatchCallback = (error, events) =>
      callback(error, tree === dir ? events : events.map((event) => ({ ...event, path: asGiven(event.path) })));
    const begin = () => subscribe(tree, receive, options);
    const subscription = await begin().catch(async (error: unknown) => {
      if (errorMessage(error).includes('inotify_add_watch')) await restartService(options);
      throw error;
    });
    const watch: TreeWatch = { begin, callback, subscription };
    running.add(watch);
    return {
      unsubscribe: () =>
        inTurn(() => {
          running.delete(watch);
          return watch.subscription.unsubscribe().catch(() => restartService(options));
        }),
    };
  });
};

/**
 * What the service keeps of a watch that failed, only its own end takes away, and that comes when no watch is left: so
 * all of them end for a moment. Linux lets a user watch only so many folders, and a watch that failed at this limit
 * keeps all that it got, from every other program too. One that could not end, since a folder was moved out of its tree
 * and deleted elsewhere, leaves a list of folders behind that the next watch of the tree would take for true.
 */
async function restartService(options: Options): Promise<void> {
  const { subscribe } = await import('@parcel/watcher');
  for (const { subscription } of running) await subscription.unsubscribe().catch(() => {});
  // It only takes note that no watch is left when one ends well or cannot begin, as on a file.
  await subscribe(process.execPath, () => {}, options).catch(() => {});
  for (const watch of running) {
    try {
      watch.subscription = await watch.begin();
      watch.callback(null, []);
    } catch (failure) {
      watch.callback(new Error('The watch could not go on.', { cause: failure }), []);
    }
  }
}

/** A folder that holds the whole tree is not ignored: who watches inside it wants to know. */
async function ignoresWithin(tree: string, ignore: readonly string[]): Promise<string[]> {
  const real = await Promise.all(
    ignore.map((entry) => (path.isAbsolute(entry) ? fs.realpath(entry).catch(() => entry) : entry)),
  );
  return real.filter((entry) => !path.isAbsolute(entry) || entry.startsWith(path.join(tree, path.sep)));
}

const pendingUnsubscribes = new Set<Promise<void>>();

/** Settles when the watch has ended, however that went. */
export function unsubscribeQuietly(subscription: Promise<WatchSubscription> | undefined): Promise<void> {
  if (!subscription) return Promise.resolve();
  const ended = subscription
    .then((begun) => begun.unsubscribe())
    .catch(() => {})
    .finally(() => pendingUnsubscribes.delete(ended));
  pendingUnsubscribes.add(ended);
  return ended;
}

/** Waits until all watches that are ending have ended, but no longer than this. */
export async function drainPendingUnsubscribes(timeoutMs: number): Promise<void> {
  const pending = [...pendingUnsubscribes];
  if (pending.length === 0) return;
  await withDeadline(timeoutMs, Promise.all(pending), 'too late').catch(() =>
    createLogger('watchBackend').warn({ pending: pending.length }, 'watcher unsubscribe drain timed out'),
  );
}
